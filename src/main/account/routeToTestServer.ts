/*
 * Leads requests to a test server by cookies at the drive's origin, and reads such cookies back.
 * The old ones go first, so a return without the debug flag or with "clearTollan" leaves none of
 * the four names set.
 */
import { createHash } from "node:crypto";
import { DebugHost } from "@/common/DebugHost";
import type { Preference } from "@/common/node/Preference";
import type { Cookies } from "@/desktop/types";

const names = ["tol_lan_proxy", "tol_lan_id", "tollan_passToken", "tol_lan_tag"] as const;
const lifeMs = 365 * 86_400_000;

export const driveOrigin = (): string => `${DebugHost.getHTTPProtoCol()}//${DebugHost.getHost()}`;

/** Sets the cookies that lead a developer's requests to the test server of his choice, else to that of the build. */
export async function routeToTestServer(cookies: Cookies, preference: Preference): Promise<void> {
  const url = driveOrigin();
  for (const name of names) await cookies.remove(url, name);
  if (!DebugHost.getDebugConfigFlag() || process.argv.includes("--disable-tollan")) return;

  const chosen = await preference.get<string>("tollanName");
  if (chosen === "clearTollan") return;
  // A chosen name never mixes with the build's tag, even when its own is missing.
  const tag = chosen ? await preference.get<string>("tollanTag") : DebugHost.getDockerTag();
  const values = {
    tol_lan_proxy: chosen || DebugHost.getDockerName(),
    tollan_passToken: createHash("md5").update(`${DebugHost.getHost()}tollan`).digest("hex"),
    tol_lan_tag: tag,
  };
  const expiresMs = Date.now() + lifeMs;
  // The default catches undefined and the ?? catches null: a missing tag becomes an empty cookie.
  for (const [name, value = ""] of Object.entries(values)) await cookies.set({ url, name, value: value ?? "", expiresMs });
}

/** Developers' cookies, which lead requests to a test server. */
export async function readRoutingCookies(cookies: Cookies): Promise<ReadonlyArray<{ name: string; value: string }>> {
  const all = await cookies.get({});
  // The pattern may match anywhere in a name, so more than the four names above can pass.
  return all.filter(({ name }) => /tol_lan_|tollan_/.test(name)).map(({ name, value }) => ({ name, value }));
}
