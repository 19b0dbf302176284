import { Call, change, lasting } from "@/common/contract/call";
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
  readonly account?: {
    readonly uin: string;
    readonly nickname: string;
    readonly avatar: string;
    /** "" while no phone is bound to the account. */
    readonly mobile: string;
  };
  readonly corp_list: readonly CorpItem[];
};

export type CorpPermission = {
  readonly isAppOpen?: boolean;
  readonly enableCreateRoom?: boolean;
  readonly hasAppPermit?: boolean;
};

/** A file that will be deleted when its time in the file hub is over; the names are the server's. */
type ExpiringFile = { readonly file_id: string; readonly file_type: number; readonly name: string };

export const CorpManager = {
  /** `isLocal`: what is known already; else the server is asked, and its failure gives the local answer. */
  getCorpList: new Call<(isLocal: boolean) => Promise<CorpList>>(lasting),
  /** Also before a company is chosen. */
  getCorpListFromCGI: new Call<(corpid?: string) => Promise<CorpBrief>>(),
  /** Of the current company. An empty record, or nothing after the server was asked, while the company is not known. */
  getCorpSetting: new Call<(isLocal: boolean) => Promise<CorpSetting | Record<string, never> | undefined>>(lasting),
  getLocalCorpInfoByCorpId: new Call<() => Promise<CorpSetting | undefined>>(),
  updateCorpPermissionInfo: new Call<(corpId: string, permission?: CorpPermission) => Promise<CorpSetting>>(),
  updateCorpLoginTime: new Call<(corpId: string) => Promise<CorpSetting | undefined>>(),
  setCorpIdIntoCookie: new Call<(corpId: string) => Promise<void>>(),
  // How the member left the windows of the current company.
  updateRecentTabViewType: new Call<(viewType: string) => Promise<void>>(change),
  updateDocDefaultPath: new Call<(path: string) => Promise<void>>(),
  updateExtendSpaceListStatus: new Call<(isExtended: boolean) => Promise<void>>(),
  updateCurFocusRoom: new Call<(spaceId: string) => Promise<void>>(change),
  // The file hub: a folder whose files are deleted after so many seconds.
  updateFilehubTime: new Call<(seconds: number) => Promise<void>>(change),
  getFilehubExpiredFile: new Call<(seconds: number) => Promise<{ readonly filehub_expire_files: readonly ExpiringFile[] }>>(
    lasting,
  ),
  updateFilehubPathByLocal: new Call<(folderId: string) => Promise<void>>(),
};
