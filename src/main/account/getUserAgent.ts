import { appUserAgent, getLangUserAgent, getLoginTypeAgent } from "@/common/app";
import { Logger } from "@/common/logsink";
import type { StandAlone } from "@/common/standAlone";
import type { Session } from "@/desktop/types";
import type { AppConnectionManager } from "@/main/halyx/AppConnectionManager";

const log = new Logger("getUserAgent");

/** How the program names itself to the pages of servers: by browser, version, language and kind of sign-in. */
export async function getUserAgent(
  session: Pick<Session, "userAgent">,
  halyx: Pick<AppConnectionManager, "halyx_getHalyxLangConfig">,
  mode: StandAlone,
): Promise<string> {
  const language = await halyx.halyx_getHalyxLangConfig().then(getLangUserAgent, (error: unknown) => {
    log.error("the language is not known", error);
    return "";
  });
  const [browser = ""] = (await session.userAgent()).split(` ${appUserAgent}`, 1); // the session may bear the whole name already
  return [browser, appUserAgent, language, await getLoginTypeAgent(mode)].join(" ");
}
