/*
 * Keeps an account's settings in one local row and exchanges the notification switches with the
 * server. Writes to the row go through a single queue, so that changes from pages, server and
 * switches don't overwrite each other. A second queue orders the switch requests; a fetch waits
 * for it and drops an answer that a newer switch has overtaken. Listeners are told after a switch
 * change has been stored and sent. For a new storage location the move runs first, and only then
 * is the path stored.
 */
import type { Undo } from "@/common/cleanup";
import type { Calls, ServiceOf } from "@/common/contract/calls";
import { SettingKey, type SettingChange, type StorageAnswer, type UserSettingFields } from "@/common/contract/userSettingManager";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import { machineFacts } from "@/common/machineFacts";
import {
  Vldiskacctcomm_MsgType as MsgType,
  Vldiskacctcomm_VlDiskCliType as CliType,
  Vorlix_UserSettingFunc,
} from "@/common/wire/account";
import type { AutoLaunch } from "@/node/module/AutoLaunch";
import { UserSetting, type UserSettingController } from "@/node/model/db_model/public_domain_model/UserSetting";
import { disk, Vorlix_UserSettingReq, type Vorlix_UserSettingRsp } from "@/node/model/logic_model/disk";
import { Vldiskacctcomm_MsgNotify, Vldiskacctcomm_UserSetting } from "@/node/model/logic_model/diskcomm";
import type { SignIn } from "@/node/service/login/SignIn";
import type { StorageMove } from "@/node/service/setting/StorageMove";

/**
 * Ties together the three names of a switch: its key in a change, its column in the row and its
 * message type for the server.
 */
type Switch = { readonly key: keyof SettingChange; readonly column: keyof UserSettingFields; readonly msgType: number };

/** In the order in which the server gets them. */
const notifySwitches: readonly Switch[] = [
  { key: SettingKey.InviteAndAuth, column: "inviteAndAuthNotify", msgType: MsgType.kInviteAndAuthMsg },
  { key: SettingKey.UploadFile, column: "uploadFileUpdateNotify", msgType: MsgType.kUploadFileUpdateMsg },
  { key: SettingKey.StarFile, column: "starFileUpdateNotify", msgType: MsgType.kStarFileUpdateMsg },
  { key: SettingKey.RoomMember, column: "roomMemberUpdateNotify", msgType: MsgType.kRoomMemberMsg },
  { key: SettingKey.RoomFile, column: "roomFileUpdateNotify", msgType: MsgType.kRoomFileMsg },
];

/** What is reported of a change. Of several the last one counts. */
const reportItems: ReadonlyArray<readonly [key: keyof SettingChange, item: string]> = [
  [SettingKey.AutoLaunch, "settings_auto_run_switch"],
  [SettingKey.Storage, "settings_modify_cache_location"],
  [SettingKey.InviteAndAuth, "settings_notification_space_switch"],
  [SettingKey.UploadFile, "settings_notification_owner_switch"],
  [SettingKey.RoomMember, "settings_notification_enterprise_switch"],
  [SettingKey.RoomFile, "settings_notification_synced_switch"],
  [SettingKey.Shortcut, "settings_quick_access_switch"],
];

/**
 * A platform that is not listed, such as linux, is sent as the common type.
 */
const clientTypes: Readonly<Record<string, number>> = { darwin: CliType.kCliTypeMac, win32: CliType.kCliTypeWin };

/** The stored settings after a change, as other services hear of them. */
type ChangedSetting = UserSetting & { readonly hasChangeShortcut: boolean };

type Needs = {
  readonly signIn: SignIn;
  readonly settings: UserSettingController;
  readonly autoLaunch: AutoLaunch;
  readonly storageMove: StorageMove;
  readonly report: Calls["ReportManager.oss"];
};

/** The account's settings on this machine. The server keeps its notification switches too, for the other machines. */
export class UserSettingManager implements ServiceOf<"UserSettingManager"> {
  private readonly log = new Logger("node/service/UserSettingManager");
  private readonly events = new Events<{ Update: (setting: ChangedSetting) => void }>();
  /**
   * The end of the queue of row changes. It never rejects, so one failed write does not block
   * those behind it.
   */
  private lastTurn: Promise<unknown> = Promise.resolve();
  /** Ends when the server knows of every switch that the member has set. */
  private lastSwitching: Promise<unknown> = Promise.resolve();

  constructor(private readonly needs: Needs) {}

  onUpdate(listener: (setting: ChangedSetting) => void): Undo {
    return this.events.on("Update", listener);
  }

  /**
   * A failing server is only logged: the caller then gets the row as it was read at the beginning.
   */
  async fetchUserSetting(isLocal: boolean): Promise<UserSetting> {
    // An empty change reads the row behind the changes already queued, and makes it if there is
    // none.
    const stored = await this.change({});
    if (isLocal) return stored;
    // Kept so that the same promise can be waited for here and compared after the answer.
    const { lastSwitching } = this;
    try {
      // Asking earlier could bring back the values from before a switch that is still on its way.
      await lastSwitching;
      const { setting } = await this.ask(Vorlix_UserSettingFunc.kGetUserSetting);
      // A disabled kRoomFileMsg becomes ["roomFileUpdateNotify", 0]. Message types without a
      // column here are dropped.
      const told = setting.message_notify.flatMap(({ msg_type, enable_notify }) => {
        const found = notifySwitches.find(({ msgType }) => msgType === msg_type);
        return found ? [[found.column, Number(enable_notify)]] : [];
      });
      // A different promise means that a switch was set while the server was answering. Its answer
      // may be out of date, so the row is returned without being overwritten.
      const isOlder = lastSwitching !== this.lastSwitching;
      return await this.change(isOlder ? {} : (Object.fromEntries(told) as Partial<UserSetting>));
    } catch (error) {
      this.log.error("fetch User Setting error", error);
      return stored;
    }
  }

  fetchUserSettingByLocal(): Promise<UserSetting> {
    return this.fetchUserSetting(true);
  }

  /**
   * Not async on purpose of order: the queue's end is replaced before this returns, so two calls
   * in a row are sent in that order and a fetch can notice the newer one.
   */
  updateUserSetting(change: SettingChange): Promise<void> {
    const switching = this.setSwitches(change, this.lastSwitching);
    this.lastSwitching = switching.catch(() => {});
    return switching;
  }

  async updateUserSettingByLocal(values: Partial<UserSettingFields>): Promise<UserSetting> {
    // A fresh row serves as the list of known columns. Without id and vlUin in it, the caller
    // can't turn the row into that of another account.
    const { id: _id, vlUin: _vlUin, ...known } = new UserSetting();
    // Unknown names, undefined and null are skipped, while 0, false and an empty string are
    // stored.
    const given = Object.entries(values).filter(([name, value]) => name in known && value !== undefined && value !== null);
    return await this.change(Object.fromEntries(given) as Partial<UserSetting>);
  }

  /**
   * A refusal comes back as an answer with its ret, but a failing move rejects. The path is stored
   * only after the move has ended, so in both cases the row keeps the old one.
   */
  async updateStorageLocation(folder: string, doMigrate = true): Promise<StorageAnswer> {
    const answer = await this.needs.storageMove.check(folder);
    if (answer.ret !== 0 || !doMigrate) return answer;
    await this.needs.storageMove.run(answer.nextStorageLocation);
    await this.change({ storagePath: answer.nextStorageLocation });
    this.ossReport({ [SettingKey.Storage]: true });
    return answer;
  }

  /** Empty while the account has no settings. */
  async fetchMainWindowSizeAndPosition(): Promise<{ width?: number; height?: number; x?: number; y?: number }> {
    const { signIn, settings } = this.needs;
    // Read directly and not through the queue, which would make a row for an account that has
    // none.
    const stored = await settings.getUserSettingByUin(signIn.vlUin);
    if (!stored) return {};
    const { mainWindowWidth: width, mainWindowHeight: height, mainWindowX: x, mainWindowY: y } = stored;
    return { width, height, x, y };
  }

  async getUserAttr(): Promise<Vorlix_UserSettingRsp | undefined> {
    try {
      return await this.ask(Vorlix_UserSettingFunc.kGetUserAttr);
    } catch (error) {
      this.log.error("getUserAttr error", error);
      return undefined;
    }
  }

  autoLaunchEnabled(): Promise<boolean> {
    return this.needs.autoLaunch.enabled();
  }

  async setAutoLaunchEnable(isOn: boolean): Promise<void> {
    // If this fails, the call rejects and no change is reported.
    await (isOn ? this.needs.autoLaunch.enable() : this.needs.autoLaunch.disable());
    this.ossReport({ [SettingKey.AutoLaunch]: isOn });
  }

  private async setSwitches(change: SettingChange, lastSwitching: Promise<unknown>): Promise<void> {
    const { signIn, settings } = this.needs;
    // Returns without an error to the caller; nothing is stored, sent or announced.
    if (!(await settings.getUserSettingByUin(signIn.vlUin))) {
      this.log.error("updateUserSetting fail: the account has no settings yet");
      return;
    }
    // The shortcut is stored like the others, but it has no message type and stays on this
    // machine.
    const columns = [...notifySwitches, { key: SettingKey.Shortcut, column: "showShortcutInFinder" }]
      .filter(({ key }) => Object.hasOwn(change, key))
      .map(({ key, column }) => [column, Number(change[key])]);
    // Stored before waiting for earlier requests, so that the pages see the switch at once,
    // however slow the server is.
    const stored = await this.change(Object.fromEntries(columns) as Partial<UserSetting>);
    await lastSwitching;
    try {
      // Sends the state of all the notification switches, not just those in the change.
      await this.ask(Vorlix_UserSettingFunc.kSetUserSetting, this.describe(stored));
      this.ossReport(change);
    } catch (error) {
      this.log.error("updateUserSetting error", error);
    }
    const hasChangeShortcut = Object.hasOwn(change, SettingKey.Shortcut);
    // Reached after a failed request too, since the local row has changed in any case.
    this.events.emit("Update", Object.assign(stored, { hasChangeShortcut }));
  }

  private ossReport(change: SettingChange): void {
    // With both RoomFile and Shortcut in a change, Shortcut is reported, being later in the list.
    // StarFile has no item, so alone it reports nothing.
    const [key, item] = reportItems.findLast(([name]) => Object.hasOwn(change, name)) ?? [];
    if (key === undefined || item === undefined) return;
    // A switch gives, for example, "settings_quick_access_switch/off"; a new location has no on or
    // off.
    const itemname = key === SettingKey.Storage ? item : `${item}/${change[key] ? "on" : "off"}`;
    this.needs.report({ itemname, CropID: this.needs.signIn.corpId }, { biz: "settings" });
  }

  /**
   * Writes the values into the account's row, which is made with the first call, and answers the row. One change after the
   * other, each on the row as it is by then: windows, server and switches all change it.
   */
  private change(values: Partial<UserSetting>): Promise<UserSetting> {
    const { signIn, settings } = this.needs;
    // Taken when the change is asked for, not when its turn comes, so a waiting change stays with
    // its account.
    const { vlUin } = signIn;
    const turn = this.lastTurn.then(async () => {
      const stored = await settings.getUserSettingByUin(vlUin);
      const setting = stored ?? UserSetting.init({ vlUin, rootDirectory: signIn.driveRoot });
      Object.assign(setting, values);
      // A plain read of an existing row writes nothing.
      if (!stored || Object.keys(values).length > 0) await settings.save(setting);
      return setting;
    });
    this.lastTurn = turn.catch(() => {});
    return turn;
  }

  private describe(stored: UserSetting): Vldiskacctcomm_UserSetting {
    // The path sent is the drive's present root, not the storagePath of the row. The columns hold
    // 0 or 1 and are turned back into booleans.
    return new Vldiskacctcomm_UserSetting({
      storage_path: this.needs.signIn.driveRoot,
      message_notify: notifySwitches.map(
        ({ column, msgType }) => new Vldiskacctcomm_MsgNotify({ msg_type: msgType, enable_notify: Boolean(stored[column]) }),
      ),
    });
  }

  private ask(func: number, setting?: Vldiskacctcomm_UserSetting): Promise<Vorlix_UserSettingRsp> {
    const cli = clientTypes[machineFacts().platform] ?? CliType.kCliTypeComm;
    return disk.usersetting(this.needs.signIn.rest, new Vorlix_UserSettingReq({ func, cli, setting }));
  }
}
