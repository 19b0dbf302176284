/*
 * Asks the drive server for rights, changes them there, and copies what it answers into the
 * member's file rows. Requests go out through `ask`, which adds the identity; `keep` then writes
 * the rights to the rows, where a local question or a failed one finds them later. The one state
 * held here is the last save, so that a change sent before the answer to the one before it can
 * wait for that and build on it.
 */
import type { Calls, ServiceOf } from "@/common/contract/calls";
import type { FileAuth, FileAuthSetting, FileOrDocument, FileRole, SavedFileAuth } from "@/common/contract/fileAuthManager";
import type { ShareAuth } from "@/common/contract/rights";
import { Logger } from "@/common/logsink";
import { Vorlix_FileAuthFunc as Func } from "@/common/wire/fileServices";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes } from "@/common/wire/spaces";
import type { PlainColumn } from "@/node/model/db_model/user_domain_model/FileItem";
import { disk, Vorlix_FileAuthReq, type Vorlix_FileAuthRsp } from "@/node/model/logic_model/disk";
import { Vldiskfilecomm_ShareAuthInfo, Vldiskfilecomm_UserRoleInfo } from "@/node/model/logic_model/diskcomm";
import type { SignIn } from "@/node/service/login/SignIn";
import { HttpError } from "@/node/service/rest/HttpError";

/**
 * The server takes files and documents under different fields, so just one of the two is ever set.
 */
const idOf = ({ id, isNormalFile }: FileOrDocument) => (isNormalFile ? { file_id: id } : { doc_id: id });

/** Who may do what with a file, folder or online document. The server decides; the rows keep its last word for the pages. */
export class FileAuthManager implements ServiceOf<"FileAuthManager"> {
  private readonly log = new Logger("node/service/FileAuthManager");

  /** What this machine has saved last. */
  private lastSave?: { readonly id: string; readonly madeFrom: number; readonly saved: Promise<SavedFileAuth> };

  constructor(private readonly signIn: SignIn) {}

  async getFileAuth(of: FileOrDocument): Promise<FileAuth> {
    const { auth, can_modify_share_auth, can_get_share_url, from_external_corp } = await this.ask(Func.kGetFileAuth, idOf(of));
    return { auth, can_modify_share_auth, can_get_share_url, from_external_corp };
  }

  async getFileRoleInfo(fileIds: readonly string[], { isLocal = false } = {}): Promise<readonly FileRole[]> {
    // No ids, no request.
    if (fileIds.length === 0) return [];
    if (isLocal) {
      const rows = await this.signIn.tables.files.getFileItemByRemoteFileIds(fileIds);
      // A row without stored rights is left out, so the answer may be shorter than the list of
      // ids, or empty.
      return rows.flatMap(({ file_id, role_info: role }) => (role ? { file_id, role_info_simple_json: role } : []));
    }
    const { role_list: roles } = await this.ask(Func.kGetFileRoleInfo, { file_ids: fileIds });
    // Awaited before the answer goes out, so a local question asked after it finds these rights.
    await this.keep(new Map(roles.map(({ file_id, role_info }) => [file_id, { role_info }])));
    return roles.map(({ file_id, role_info }) => ({ file_id, role_info_simple_json: role_info }));
  }

  async getFileAuthSetting(of: FileOrDocument): Promise<FileAuthSetting> {
    const { auth, from_share_space, share_auth, role_info, space_info } = await this.ask(Func.kGetFileAuthSetting, idOf(of));
    // Rows are found by file id, and a document comes with its document id, so its rights are not
    // stored.
    if (of.isNormalFile) await this.keep(new Map([[of.id, { share_auth, role_info }]]));
    return { auth, from_share_space, share_auth, role_info, space_info } as FileAuthSetting;
  }

  async setFileAuth({
    setting,
    lastMtime: madeFrom,
    follows,
    ...of
  }: Parameters<Calls["FileAuthManager.setFileAuth"]>[0]): Promise<SavedFileAuth> {
    const { lastSave: last } = this;
    // All three must hold: the page says that it goes on from its own change, the last save was
    // for the same file, and both were made from the same mtime. Otherwise the change goes out
    // with its own mtime, and the server judges whether that is too old.
    const isNext = follows && last?.id === of.id && last.madeFrom === madeFrom;
    // If the save before fails, this one fails with the same error and is never sent, as it was
    // built on that change.
    const saved = isNext
      ? last.saved.then(({ body }) => this.save(of, setting, body.share_auth?.mtime ?? madeFrom))
      : this.save(of, setting, madeFrom);
    // Set before anything is awaited, so a call right after this one sees it. `madeFrom` stays the
    // page's number, which lets a chain grow: with three changes from mtime 5, the first may give
    // 6, the second then saves from 6 and gives 7, and the third saves from 7.
    this.lastSave = { id: of.id, madeFrom, saved };
    return saved;
  }

  private async save(of: FileOrDocument, setting: string, lastMtime: number): Promise<SavedFileAuth> {
    const saved = await this.ask(Func.kSetFileAuth, { ...idOf(of), setting, mtime: lastMtime });
    const { share_auth, conflict_auth_list, notify_add_member } = saved;
    // Only the share rights: the answer to a save is not used for the role, so the stored role
    // stays.
    if (of.isNormalFile) await this.keep(new Map([[of.id, { share_auth }]]));
    return { body: { share_auth: share_auth as ShareAuth | undefined, conflict_auth_list, notify_add_member } };
  }

  async approveNotifyCardFileAuth({ taskid, auth }: { readonly taskid: string; readonly auth: number }): Promise<void> {
    await this.ask(Func.kApproveFileAuth, { task_id: taskid, auth });
  }

  /**
   * Whether the member may put files into the folder. While the server can't be reached, its last word counts; without one it fails, as
   * it does for a folder that is gone: what is to go there may soon have another one.
   */
  async isUploadableFolder(fileId: string): Promise<boolean> {
    // When nothing is stored either, the first error goes on, so the caller learns why the server
    // gave no answer.
    const roles = await this.getFileRoleInfo([fileId]).catch(async (error: unknown) => {
      const stored = await this.getFileRoleInfo([fileId], { isLocal: true });
      if (stored.length === 0) throw error;
      this.log.warn("isUploadableFolder, the stored rights count:", fileId, error);
      return stored;
    });
    const [answer] = roles;
    // Only an answer from the server gets here empty, since an empty store has thrown above.
    // Stored rights are not asked then: the server has spoken.
    if (!answer) throw new HttpError("the folder is gone", { ret: DriveResult.noSuchFile, url: "disk/fileauth" });
    return answer.role_info_simple_json.allow_operations.includes(OperationCodes.kOperation_SpaceUploadObj);
  }

  /**
   * `fields` come last and would win over an identity field of the same name.
   */
  private ask(func: number, fields: Partial<Vorlix_FileAuthReq>): Promise<Vorlix_FileAuthRsp> {
    const { rest, identity } = this.signIn;
    return disk.fileauth(rest, new Vorlix_FileAuthReq({ func, ...identity, ...fields }));
  }

  /** With each row, so that the next page has something to show at once. */
  private async keep(
    rights: ReadonlyMap<
      string,
      { readonly share_auth?: Vldiskfilecomm_ShareAuthInfo; readonly role_info?: Vldiskfilecomm_UserRoleInfo }
    >,
  ): Promise<void> {
    // Ids without a row are passed over; no row is made for them.
    const rows = await this.signIn.tables.files.getFileItemByRemoteFileIds([...rights.keys()]);
    // Only what was asked for: another answer may bring the rest at the same time.
    const columns = new Set<PlainColumn>();
    for (const row of rows) {
      const { share_auth, role_info } = rights.get(row.file_id) ?? {};
      // Made into text by the class's own method, as plain JSON.stringify throws on a bigint.
      if (share_auth) row.share_auth_raw_json = Vldiskfilecomm_ShareAuthInfo.bigIntSafeJsonStringify(share_auth);
      if (share_auth) columns.add("share_auth_raw_json");
      if (role_info) row.role_info_raw_json = Vldiskfilecomm_UserRoleInfo.bigIntSafeJsonStringify(role_info);
      if (role_info) columns.add("role_info_raw_json");
    }
    // An answer without rights leaves the rows untouched. Otherwise only the columns gathered
    // above are written, for all the rows at once.
    if (columns.size > 0) await this.signIn.tables.files.updateColumns(rows, [...columns]);
  }
}
