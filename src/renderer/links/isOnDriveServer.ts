import type { Platform } from "@/renderer/platform/platform";

/**
 * The addresses by which members reach the company's drive server, as far as they are known: what its own pages get is for no
 * other.
 */
export async function readDriveOrigins({ invoke, Api }: Pick<Platform, "invoke" | "Api">): Promise<ReadonlySet<string>> {
  const [server, answer] = await Promise.all([
    invoke("RestManager.getAdminServerConfigBashUrl").catch(() => undefined), // logged by the client
    Api.halyx_getHalyxAdminServerConfig().catch(() => undefined), // likewise
  ]);
  const config = answer || undefined;
  const protocol = config?.nimbra_enable_ssl ? "https" : "http";
  const others = [
    [config?.remote_address, config?.remote_port],
    [config?.local_address, config?.local_port],
  ].map(([host, port]) => (host && port ? `${protocol}://${host}:${port}` : undefined));
  return new Set([server, ...others].flatMap((address) => (address && URL.canParse(address) ? [new URL(address).origin] : [])));
}

/** Whether the address is below one of them. While nobody can tell, it is not. */
export const isOnDriveServer = async (platform: Pick<Platform, "invoke" | "Api">, address: URL): Promise<boolean> =>
  (await readDriveOrigins(platform)).has(address.origin);
