/*
 * Connects one sign-in with the plug-in service: the drive is served, and changes in the sign-in's
 * tables flow to the plug-in. File changes pass through FileStateNews, while spaces and companies
 * are pushed directly. Each subscription yields its own undo, and all of them run when the sign-in
 * ends, so nothing of it reaches the next one's plug-in.
 */
import { PathParser } from "@/node/service/sync/PathParser";
import type { SignIn } from "@/node/service/login/SignIn";
import { FileStateNews } from "@/node/service/plugin/FileStateNews";
import { PluginDrive, type PluginDriveParts } from "@/node/service/plugin/PluginDrive";
import type { PluginService } from "@/node/service/plugin/PluginService";
import type { UserSettingManager } from "@/node/service/setting/UserSettingManager";
import type { ShellManager } from "@/node/service/shell/ShellManager";

type Parts = Omit<PluginDriveParts, "parser" | "signIn"> & {
  readonly userSettings: Pick<UserSettingManager, "onUpdate">;
  readonly shell: Pick<ShellManager, "openFile">;
};

/** Shows the drive of this sign-in to the file explorer's plug-in until it ends, with every change of state. */
export function servePlugin(plugIn: PluginService, signIn: SignIn, { userSettings, shell, ...parts }: Parts): void {
  // The root is passed as a function, so the parser can ask for the current one.
  const parser = new PathParser(signIn.tables, () => parts.disk.getDriveRoot());
  const drive = new PluginDrive({ ...parts, signIn, parser });
  const { states, files } = signIn.tables;
  const news = new FileStateNews(files, plugIn);
  const undos = [
    plugIn.serve(drive),
    states.on("FILES", (localIds) => news.add(localIds)),
    states.on("SPACE", (space) => plugIn.doPushWithRoomItem(space)),
    states.on("COMPANY", (company) => plugIn.doPushWithCorpItem(company)),
    userSettings.onUpdate(({ hasChangeShortcut, showShortcutInFinder }) => {
      // The callback also hears of other settings, which don't concern the plug-in.
      if (!hasChangeShortcut) return;
      void plugIn.doPushWithAccountInfo();
      // Opens the drive folder on macOS only, and only when the shortcut is wanted.
      if (process.platform === "darwin" && showShortcutInFinder) shell.openFile(drive.root);
    }),
  ];
  signIn.onEnd(() => undos.forEach((undo) => undo()));
}
