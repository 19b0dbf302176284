import { shellModuleKinds, type ShellModule, type ShellModules } from "@/common/contract/shellModules";
import { MsgType } from "@/common/ipc/MsgType";
import { log, type LogLine } from "@/common/logsink";
import { CommonWindowController } from "@/main/common/controller/WindowController/CommonWindowController";
import type { Shell } from "@/main/shell";

/** Everything that own pages read of the shell by name. */
export function publishToPages(shell: Shell, httpIpcToken: number): void {
  const { desktop, driveWindows } = shell;
  const modules: { readonly [Key in keyof ShellModules]: ShellModule<Key> } = {
    LoginWindowController: shell.loginWindow,
    CommonWindowController: new CommonWindowController(desktop.windows, [driveWindows]),
    appConnectionManager: shell.halyx,
    loginAccount: shell.account,
  };
  const { published } = desktop;
  published.set("httpIpcToken", httpIpcToken);
  published.setObject("BaseController", shell.base, { getConfig: "call", getNodeServerState: "call" });
  for (const [key, members] of Object.entries(shellModuleKinds))
    published.setObject(`mainProcessModule.${key}`, modules[key as keyof ShellModules], members);
}

/** What pages send to the shell as a whole. */
export function listenToPages({ desktop: { channels }, mode }: Shell): void {
  channels.on(MsgType.MSG_LOGSINK, (_from, { level, msg }: LogLine) => log(level, ...msg));
  channels.handle(MsgType.MSG_APP_ISSTANDALONGLOGIN, () => mode.checkIsStandalongLogin());
  channels.handle(MsgType.MSG_APP_PAGEUSE, ({ page }) => page.readUse());
}
