import { Call, change, impatient, lasting } from "@/common/contract/call";
import type { MemberList, RoleInfo, ShareAuth } from "@/common/contract/rights";

/** A file or folder by its id; an online document by its own when `isNormalFile` is false. */
export type FileOrDocument = { readonly id: string; readonly isNormalFile: boolean };

/** The member's right and what follows from it. */
export type FileAuth = {
  readonly auth: number;
  readonly can_modify_share_auth: boolean;
  readonly can_get_share_url: boolean;
  readonly from_external_corp: boolean;
};

export type FileRole = { readonly file_id: string; readonly role_info_simple_json: RoleInfo };

export type FileAuthSetting = {
  readonly auth: number;
  /** The member reaches it without being in its space. */
  readonly from_share_space: boolean;
  readonly share_auth?: ShareAuth;
  readonly role_info?: RoleInfo;
  readonly space_info?: {
    readonly space_id: string;
    readonly name: string;
    readonly type: number;
    readonly create_corp_id: string;
    readonly auth_list?: MemberList;
  };
};

export type SavedFileAuth = {
  readonly body: {
    readonly share_auth?: ShareAuth;
    /** Left out, because they are in the space already. */
    readonly conflict_auth_list: { readonly items: ReadonlyArray<{ readonly type: number; readonly id: string }> };
    readonly notify_add_member: boolean;
  };
};

export const FileAuthManager = {
  getFileAuth: new Call<(of: FileOrDocument) => Promise<FileAuth>>(),
  /** `isLocal`: what is stored already. Files that are closed to the member, or unknown, are left out. */
  getFileRoleInfo: new Call<
    (fileIds: readonly string[], options?: { readonly isLocal?: boolean }) => Promise<readonly FileRole[]>
  >(lasting),
  getFileAuthSetting: new Call<(of: FileOrDocument) => Promise<FileAuthSetting>>({ ...impatient, ...lasting }),
  /**
   * `setting` is the permission dialog's JSON text, `lastMtime` the one of the `share_auth` that it was made from: when
   * somebody else has saved since, it fails with -9055. `follows`: the page ends before it hears of its last save, which was
   * made from the same state and which this one contains.
   */
  setFileAuth: new Call<
    (
      change: FileOrDocument & { readonly setting: string; readonly lastMtime: number; readonly follows?: boolean },
    ) => Promise<SavedFileAuth>
  >(change),
  /** Answers somebody's request for a right; 255 rejects it. */
  approveNotifyCardFileAuth: new Call<(answer: { readonly taskid: string; readonly auth: number }) => Promise<void>>(change),
};
