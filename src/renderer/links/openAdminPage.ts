import type { Platform } from "@/renderer/platform/platform";

/** Signs the member in there. The token goes to the address at once, and into no log: whoever reads it is the member. */
export async function openAdminPage({ Api, Logic }: Pick<Platform, "Api" | "Logic">, address: URL): Promise<void> {
  const { st: token } = (await Api.getAdminLoginToken(Logic.getCorpInfo()).catch(() => undefined)) ?? {}; // logged by the client
  const signedIn = new URL(address);
  if (token) signedIn.searchParams.set("token", token);
  await Logic.openUnseen(signedIn.href, address.href);
}
