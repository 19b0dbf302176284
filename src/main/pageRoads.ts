import { shellModuleKinds, type ShellModule, type ShellModules } from "@/common/contract/shellModules";
import { MsgType } from "@/common/ipc/MsgType";
import { log, type LogLine } from "@/common/logsink";
import type { Channels, Published } from "@/desktop/types";
import type { BaseController } from "@/main/lib/BaseController";

export type PublishedModules = { readonly [Key in keyof ShellModules]: ShellModule<Key> };

/** Everything that own pages read of the shell by name. */
export function publishToPages(
  published: Published,
  base: BaseController,
  httpIpcToken: number,
  modules: PublishedModules,
): void {
  published.set("httpIpcToken", httpIpcToken);
  published.set("launchAfterLoginPage", false);
  published.set("mainWindowShownTime", 0);
  published.setObject("BaseController", base, { getConfig: "call", getNodeServerState: "call" });
  for (const [key, members] of Object.entries(shellModuleKinds))
    published.setObject(`mainProcessModule.${key}`, modules[key as keyof ShellModules], members);
}

/** What pages send to the shell as a whole. */
export function listenToPages(channels: Channels, isStandalone: () => Promise<boolean>): void {
  channels.on(MsgType.MSG_LOGSINK, (_from, { level, msg }: LogLine) => log(level, ...msg));
  channels.handle(MsgType.MSG_APP_ISSTANDALONGLOGIN, () => isStandalone());
}
