import type { PublicUser } from "@/common/contract/account";

/** A company in which the account is a member. */
export type CorpItem = {
  readonly corpid: string;
  readonly name: string;
  readonly vid: string;
  readonly logo: string;
  readonly acct_type: number;
  readonly is_personal_corp: boolean;
};

/** What else is known of the company: rights, capacities, and how the member left its windows. */
export type CorpSetting = CorpItem & {
  readonly isAppOpen: boolean;
  readonly enableCreateRoom: boolean;
  readonly hasAppPermit: boolean;
  /** Bytes, as this and the other capacities. */
  readonly selfCapacity: string;
  readonly selfMaxCapacity: string;
  readonly corpCapacity: string;
  readonly corpMaxCapacity: string;
  readonly restCapacityAll: string;
  readonly restCapacityFree: string;
  readonly restCapacityVip: string;
  readonly userTotalCapacity: string;
  readonly userCapacityUnlimited: boolean;
  readonly acctType: number;
  readonly isVip: boolean;
  readonly vipExpired: boolean;
  readonly docDefaultPath: string;
  readonly filehubPath: string;
  /** Seconds. */
  readonly filehubExpireTime: number;
  readonly focusRoomId: string;
  readonly recentTabViewType: string;
  readonly extendSpaceListStatus: boolean;
  /** Milliseconds since the epoch. */
  readonly loginTime: number;
};

export type CorpList = {
  readonly targetUser: PublicUser | null;
  readonly targetCorpList: ReadonlyArray<{ readonly corpid: string; readonly corpInfo: CorpItem }>;
  readonly currentCorpId: string;
};

/** What the server says of the account and its companies. */
export type CorpBrief = {
  readonly account?: { readonly uin: string; readonly nickname: string; readonly avatar: string };
  readonly corp_list: readonly CorpItem[];
};

export type CorpPermission = {
  readonly isAppOpen?: boolean;
  readonly enableCreateRoom?: boolean;
  readonly hasAppPermit?: boolean;
};

/** A file that will be deleted when its time in the file hub is over; the names are the server's. */
export type ExpiringFile = { readonly file_id: string; readonly file_type: number; readonly name: string };

export type CorpManagerCalls = {
  /** `isLocal`: what is known already; else the server is asked, and its failure gives the local answer. */
  "CorpManager.getCorpList": (isLocal: boolean) => Promise<CorpList>;
  /** Also before a company is chosen. */
  "CorpManager.getCorpListFromCGI": (corpid?: string) => Promise<CorpBrief>;
  /** Of the current company. An empty record, or nothing after the server was asked, while the company is not known. */
  "CorpManager.getCorpSetting": (isLocal: boolean) => Promise<CorpSetting | Record<string, never> | undefined>;
  "CorpManager.getLocalCorpInfoByCorpId": () => Promise<CorpSetting | undefined>;
  "CorpManager.updateCorpPermissionInfo": (corpId: string, permission?: CorpPermission) => Promise<CorpSetting>;
  "CorpManager.updateCorpLoginTime": (corpId: string) => Promise<CorpSetting | undefined>;
  "CorpManager.setCorpIdIntoCookie": (corpId: string) => Promise<void>;
  // How the member left the windows of the current company.
  "CorpManager.updateRecentTabViewType": (viewType: string) => Promise<void>;
  "CorpManager.updateDocDefaultPath": (path: string) => Promise<void>;
  "CorpManager.updateExtendSpaceListStatus": (isExtended: boolean) => Promise<void>;
  "CorpManager.updateCurFocusRoom": (spaceId: string) => Promise<void>;
  // The file hub: a folder whose files are deleted after so many seconds.
  "CorpManager.updateFilehubTime": (seconds: number) => Promise<void>;
  "CorpManager.getFilehubExpiredFile": (seconds: number) => Promise<{ readonly filehub_expire_files: readonly ExpiringFile[] }>;
  "CorpManager.updateFilehubPathByLocal": (folderId: string) => Promise<void>;
};

export const corpManagerCallable: Readonly<Record<keyof CorpManagerCalls, true>> = {
  "CorpManager.getCorpList": true,
  "CorpManager.getCorpListFromCGI": true,
  "CorpManager.getCorpSetting": true,
  "CorpManager.getLocalCorpInfoByCorpId": true,
  "CorpManager.updateCorpPermissionInfo": true,
  "CorpManager.updateCorpLoginTime": true,
  "CorpManager.setCorpIdIntoCookie": true,
  "CorpManager.updateRecentTabViewType": true,
  "CorpManager.updateDocDefaultPath": true,
  "CorpManager.updateExtendSpaceListStatus": true,
  "CorpManager.updateCurFocusRoom": true,
  "CorpManager.updateFilehubTime": true,
  "CorpManager.getFilehubExpiredFile": true,
  "CorpManager.updateFilehubPathByLocal": true,
};
