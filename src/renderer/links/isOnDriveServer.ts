import type { Platform } from "@/renderer/platform/platform";

/**
 * Whether the address is below one of those by which members reach the company's drive server. While nobody can tell, it is not:
 * what the server's own pages get is for no other.
 */
export async function isOnDriveServer({ invoke, Api }: Pick<Platform, "invoke" | "Api">, address: URL): Promise<boolean> {
  const server = await invoke("RestManager.getAdminServerConfigBashUrl").catch(() => undefined); // logged by the client
  if (originOf(server) === address.origin) return true;
  const config = (await Api.halyx_getHalyxAdminServerConfig().catch(() => undefined)) || undefined; // likewise
  if (!config) return false;
  const protocol = config.nimbra_enable_ssl ? "https" : "http";
  return [
    [config.remote_address, config.remote_port],
    [config.local_address, config.local_port],
  ].some(([host, port]) => host && port && originOf(`${protocol}://${host}:${port}`) === address.origin);
}

const originOf = (address = ""): string | undefined => (URL.canParse(address) ? new URL(address).origin : undefined);
