import { Call } from "@/common/contract/call";

/** The account's settings on this machine. Switches are 1 or 0. */
export type UserSettingFields = {
  readonly vlUin: string;
  readonly autoLogin: number;
  readonly storagePath: string;
  readonly inviteAndAuthNotify: number;
  readonly uploadFileUpdateNotify: number;
  readonly starFileUpdateNotify: number;
  readonly roomMemberUpdateNotify: number;
  readonly roomFileUpdateNotify: number;
  readonly showShortcutInFinder: number;
  readonly mainWindowWidth: number;
  readonly mainWindowHeight: number;
  readonly mainWindowX: number;
  readonly mainWindowY: number;
  readonly leftBarWidth: number;
  readonly checkedUpdateVersion: string;
  readonly hadShownNewGuidePage: number;
  readonly hasReadWhiteBoardAD: number;
  readonly tollanName: string;
  readonly tollanTag: string;
};

/** By these numbers pages name what they change. */
export const SettingKey = {
  InviteAndAuth: 2,
  UploadFile: 3,
  StarFile: 4,
  RoomMember: 5,
  RoomFile: 6,
  Shortcut: 7,
  AutoLaunch: 8,
  Storage: 9,
} as const;

/** Switches by the number of their key. */
export type SettingChange = { readonly [Key in (typeof SettingKey)[keyof typeof SettingKey]]?: boolean | number };

/** A refusal has a message for the member; a success the folder that the drive lies in, or would. */
export type StorageAnswer =
  | { readonly ret: 0; readonly nextStorageLocation: string }
  | { readonly ret: -1000 | -1001 | -1002 | -1003; readonly message: string };

export const UserSettingManager = {
  fetchUserSetting: new Call<(isLocal: boolean) => Promise<UserSettingFields>>(),
  fetchUserSettingByLocal: new Call<() => Promise<UserSettingFields>>(),
  updateUserSetting: new Call<(change: SettingChange) => Promise<void>>(),
  updateUserSettingByLocal: new Call<(values: Partial<UserSettingFields>) => Promise<UserSettingFields>>(),
  /** Moves the drive into a folder of its own below `folder`. Fails when the move does; then the drive is where it was. */
  updateStorageLocation: new Call<(folder: string, doMigrate?: boolean) => Promise<StorageAnswer>>(),
  getUserAttr: new Call<() => Promise<unknown>>(),
  autoLaunchEnabled: new Call<() => Promise<boolean>>(),
  setAutoLaunchEnable: new Call<(isOn: boolean) => Promise<void>>(),
};
