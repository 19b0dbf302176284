/*
 * Builds the services through which a signed-in member deals with the account, its companies and
 * its settings, and returns them under the names by which they are called. They share one sign-in,
 * so they belong to it and are built anew for the next one. Before that, the remains of an earlier
 * move of the storage folder are dealt with in the background.
 */
import { type } from "node:os";
import { Registry } from "@/common/node/registry";
import { AutoLaunch } from "@/node/module/AutoLaunch";
import type { ServiceHost } from "@/node/service/ServiceHost";
import { ActiveHalyxManager } from "@/node/service/account/ActiveHalyxManager";
import { AdminManger } from "@/node/service/account/AdminManger";
import { FormManager } from "@/node/service/account/FormManager";
import { MessageManager } from "@/node/service/account/MessageManager";
import { ConfigManager } from "@/node/service/config/ConfigManager";
import { CorpManager } from "@/node/service/corp/CorpManager";
import type { Stores } from "@/node/service/createStores";
import { WindowManager } from "@/node/service/lifecycler/WindowManager";
import type { SignIn } from "@/node/service/login/SignIn";
import type { Reports } from "@/node/service/createReports";
import { StorageMove, type StorageMoveNeeds } from "@/node/service/setting/StorageMove";
import { UserSettingManager } from "@/node/service/setting/UserSettingManager";
import type { ShellManager } from "@/node/service/shell/ShellManager";

/**
 * The parts that the storage move needs are passed on to it as a whole; the rest is picked from
 * the stores, the reports and the shell.
 */
type Parts = StorageMoveNeeds & Pick<Stores, "userSettings"> & Pick<Reports, "report"> & { readonly shell: ShellManager };

/** What the signed-in member asks about the account, its companies and its settings. */
export function createAccountServices(signIn: SignIn, { paths, preference, invokeShell }: ServiceHost, parts: Parts) {
  const { userSettings: settings, shell, report } = parts;
  // Built before the settings manager, which works with this same instance.
  const storageMove = new StorageMove(signIn, parts, { invokeShell, preference });
  void storageMove.clearOldPlaces(); // the last run may have ended in the middle of it
  // Neither call is awaited, so the services are handed out at once, possibly while old places are
  // still being cleared.
  void storageMove.tellOfCutOff();
  // Kept in a variable because two services need it: it is one of those returned, and the window
  // manager reads the same instance. The store it works on goes by `settings` here, to keep the
  // two apart.
  const userSettings = new UserSettingManager({
    signIn,
    settings,
    autoLaunch: new AutoLaunch(paths.exe, new Registry(paths.userData), type()),
    storageMove,
    report,
  });
  return {
    CorpManager: new CorpManager({ signIn, preference, invokeShell }),
    ActiveHalyxManager: new ActiveHalyxManager(signIn),
    AdminManger: new AdminManger(signIn, shell),
    FormManager: new FormManager(signIn),
    MessageManager: new MessageManager(signIn),
    UserSettingManager: userSettings,
    ConfigManager: new ConfigManager(signIn, invokeShell),
    windowManager: new WindowManager(signIn, userSettings),
  };
}
