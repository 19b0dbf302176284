/*
 * Builds the services for account, companies and settings out of parts that the caller has made,
 * and returns them under the names of the service contract. Some helpers, such as the user
 * settings store and the auto-launch switch, are created here on the way. The user settings
 * manager comes first, because the window manager is given the same instance. Nothing is awaited,
 * so the whole set is there as soon as the call returns.
 */
import { type } from "node:os";
import type { Preference } from "@/common/node/Preference";
import type { Proxy } from "@/common/node/Proxy";
import { Registry } from "@/common/node/registry";
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { InvokeShell } from "@/node/lib/invoke";
import type { ProxySettingController } from "@/node/model/db_model/public_domain_model/ProxySetting";
import { UserSettingController } from "@/node/model/db_model/public_domain_model/UserSetting";
import type { CorpItemController } from "@/node/model/db_model/user_domain_model/CorpItemController";
import { AutoLaunch } from "@/node/module/AutoLaunch";
import type { Services } from "@/node/service";
import { ActiveHalyxManager } from "@/node/service/account/ActiveHalyxManager";
import { AdminManger } from "@/node/service/account/AdminManger";
import { FormManager } from "@/node/service/account/FormManager";
import { MessageManager } from "@/node/service/account/MessageManager";
import { ProxySettingManager } from "@/node/service/account/ProxySettingManager";
import { TollanManager } from "@/node/service/account/TollanManager";
import { ConfigManager } from "@/node/service/config/ConfigManager";
import { CorpManager } from "@/node/service/corp/CorpManager";
import { WindowManager } from "@/node/service/lifecycler/WindowManager";
import type { FileUtils } from "@/node/service/fs/FileUtils";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import type { RestManager } from "@/node/service/rest/RestManager";
import { StorageMove } from "@/node/service/setting/StorageMove";
import { UserSettingManager } from "@/node/service/setting/UserSettingManager";
import type { ShellManager } from "@/node/service/shell/ShellManager";
import type { SseManager } from "@/node/service/sse/SseManager";
import type { PathRecord } from "@/node/shellapp";

/**
 * CorpManager receives this object whole, so preference and corps are needed although the function
 * below does not unpack them.
 */
type Parts = {
  readonly paths: PathRecord;
  readonly preference: Preference;
  readonly invokeShell: InvokeShell;
  readonly rest: RestManager;
  readonly account: LoginAccount;
  readonly corps: CorpItemController;
  /**
   * Still a promise: the database may be opening while the services are built, and whoever uses it
   * has to await it.
   */
  readonly publicStore: Promise<SQLiteHelper>;
  readonly proxySettings: ProxySettingController;
  readonly proxy: Proxy;
  readonly sseManager: SseManager;
  readonly shell: ShellManager;
  readonly disk: FileUtils;
  /**
   * Typed by the report service's own member, so a change of that contract shows up here at
   * compile time.
   */
  readonly report: Services["ReportManager"]["oss"];
};

/**
 * Picking from Services ties each name to its contract: leaving one out of the returned object, or
 * giving it another shape, fails the type check.
 */
type AccountServices = Pick<
  Services,
  | "loginAccount"
  | "CorpManager"
  | "ActiveHalyxManager"
  | "AdminManger"
  | "FormManager"
  | "TollanManager"
  | "MessageManager"
  | "ProxySettingManager"
  | "UserSettingManager"
  | "ConfigManager"
  | "windowManager"
>;

/** What the signed-in member asks about the account, its companies and its settings. */
export function createAccountServices(parts: Parts): AccountServices {
  const { paths, invokeShell, rest, account, publicStore, proxySettings, proxy, sseManager, shell, disk, report } = parts;
  // Kept in a constant because two places below need this one instance. The type() passed to
  // AutoLaunch is Node's name of the system, such as "Windows_NT" or "Linux", not the "win32"
  // style of process.platform.
  const userSettings = new UserSettingManager({
    rest,
    account,
    settings: new UserSettingController(publicStore),
    autoLaunch: new AutoLaunch(paths.exe, new Registry(paths.userData), type()),
    storageMove: new StorageMove(account, sseManager, disk),
    report,
  });
  // Apart from loginAccount, which is the object passed in, each call makes new services. State
  // they hold begins afresh with them, such as the last message lists or the proxy's first read,
  // so callers should share one set.
  return {
    loginAccount: account,
    CorpManager: new CorpManager(parts),
    ActiveHalyxManager: new ActiveHalyxManager(rest),
    AdminManger: new AdminManger(rest, account, shell),
    FormManager: new FormManager(rest, account),
    TollanManager: new TollanManager(rest),
    MessageManager: new MessageManager(rest, account),
    ProxySettingManager: new ProxySettingManager(proxySettings, proxy, invokeShell),
    UserSettingManager: userSettings,
    ConfigManager: new ConfigManager(rest, account, invokeShell),
    windowManager: new WindowManager(rest, account, userSettings),
  };
}
