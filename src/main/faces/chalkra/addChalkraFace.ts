/*
 * Connects boards to the shell: their windows, the links and commands meant for them, and their
 * notices. One window controller is made first and shared by the command controller, the notices,
 * the debug menu and the table that is returned. Commands come through the dispatcher and are
 * filtered by protocol where the action can carry any link.
 */
import { DispatcherType } from "@/common/dispatcher/DispatcherType";
import { Logger } from "@/common/logsink";
import type { SchemeUrl } from "@/common/schemeUrl";
import { onMemberLeft } from "@/main/account/onMemberLeft";
import { ChalkraSchemaProtocolController } from "@/main/faces/chalkra/ChalkraSchemaProtocolController";
import { ChalkraWindowController } from "@/main/faces/chalkra/ChalkraWindowController";
import { startBoardNotices } from "@/main/faces/chalkra/startBoardNotices";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";

/** Gives boards their windows and commands. Answers what pages may call of them by name. */
export function addChalkraFace(shell: Shell) {
  const log = new Logger("addChalkraFace");
  const windows = new ChalkraWindowController(shell);
  // Joins the faces that commonWindows deals with.
  shell.commonWindows.addFace(windows);
  // What they show belongs to the member who leaves.
  onMemberLeft(shell, () => void windows.closeAllWindows().then(() => windows.removePictures()));
  followBoardCommands(shell, new ChalkraSchemaProtocolController(shell, windows));
  startBoardNotices(shell, windows);
  const open = (): void => {
    windows.openMainWindow().catch((error: unknown) => log.error("boards don't open", error));
  };
  shell.debug.addItems(() => [{ label: "打开dez", click: open }]);
  // satisfies checks the key against the table of modules yet keeps the exact type for the caller.
  return { ChalkraWindowController: windows } satisfies Partial<ShellModuleTable>;
}

/** Lets boards obey what is meant for them, whoever gives the command. */
function followBoardCommands(shell: Shell, commands: ChalkraSchemaProtocolController): void {
  // The protocol is compared with its colon.
  const isBoardLink = ({ protocol }: SchemeUrl): boolean => protocol === "chalkra:";
  shell.dispatcher.register(({ action, data }) => {
    switch (action) {
      case DispatcherType.MAIN_RUNNINGSCHEMAE:
      case DispatcherType.MAIN_LAUNCHSCHEMA:
        // Both scheme actions also bring links of other protocols, which are passed over here.
        if (!isBoardLink(data.schemeUrl)) return;
        commands.openURL(data.schemeUrl);
        // openURL doesn't wait for the window, so the login window gets its flag right away, even
        // for a path that was refused.
        return shell.loginWindow.dynamicSetAppInfo(undefined, { blackboardFlag: true });
      case DispatcherType.MAIN_CHALKRA_OPENURL:
        // This action is for boards alone, so the protocol isn't checked.
        return commands.openURL(data.url);
      case DispatcherType.MAIN_CHALKRA_OPENMAIN:
        return commands.openMain(data.params);
    }
  });
}
