import { appUserAgent, getLangUserAgent, getLoginTypeAgent } from "@/common/app";
import { Logger } from "@/common/logsink";
import type { StandAlone } from "@/common/standAlone";
import type { InvokeShell } from "@/node/lib/invoke";

const log = new Logger("node/service/createUserAgent");

/** What requests say of their sender. The language is asked for once: the servers only count by it. */
export function createUserAgent(invokeShell: InvokeShell, mode: StandAlone): () => Promise<string> {
  let language: string | undefined;
  return async () => {
    try {
      language ??= getLangUserAgent(await invokeShell("mainService.halyx_getHalyxLangConfig", [], true));
      return `${appUserAgent}${language} ${await getLoginTypeAgent(mode)}`;
    } catch (error) {
      log.error("requests go without a user agent:", error);
      return "";
    }
  };
}
