/*
 * Keeps a local list of recently used files in step with the server's. Server lists pass through
 * `ListedFiles`, which stores the file rows, and then become entries that point to those rows by
 * local id. Answers are read from these entries whether or not the server was asked, so both ways
 * give the same form. A use is entered here before it is reported, while a deletion goes to the
 * server first.
 */
import type { ServiceOf } from "@/common/contract/calls";
import { Vldiskfilecomm_OpType } from "@/common/wire/files";
import { Vorlix_MyFilesFunc as Func } from "@/common/wire/fileServices";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { disk, Vorlix_MyFilesReq, type Vorlix_MyFilesRsp } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ListedFiles } from "@/node/service/recent/ListedFiles";
import { StringUtils } from "@/node/lib/StringUtils";

/** Nobody looks further back. */
const mostRecentFiles = 500;

/** What the member has used last, over all spaces. */
export class RecentFileManager implements ServiceOf<"RecentFileManager"> {
  private readonly tables: Pick<UserTables, "files" | "recentFiles">;

  constructor(
    private readonly signIn: SignIn,
    private readonly listedFiles: ListedFiles,
  ) {
    this.tables = signIn.tables;
  }

  /**
   * A failed fetch rejects the call; it does not fall back to the stored list. With `from` as
   * "preview" the file types that `isNotFilterType` refuses are left out.
   */
  async getRecentFiles(corpId: string, isLocal: boolean, from = ""): Promise<readonly FileItem[]> {
    if (!isLocal) await this.fetchRecentFiles(corpId);
    const recent = await this.readRecentFiles(corpId);
    return from === "preview" ? recent.filter(({ file_type }) => StringUtils.isNotFilterType(file_type)) : recent;
  }

  async deleteRecentFileItem(fileIds: OneOrMore<string>): Promise<void> {
    const ids = toList(fileIds);
    // If the server refuses, the entries here stay, and both sides still agree.
    await this.ask(Func.kDeleteRecentFiles, { file_ids: ids });
    const { files, recentFiles } = this.tables;
    const rows = await files.getFileItemByRemoteFileIds(ids);
    await recentFiles.deleteByFileItemId(rows.map(keyOf));
  }

  /** Here at once, so that the list is right before the server has heard of it. */
  async recordOperation(fileId: string, operation: number, storeId = ""): Promise<void> {
    const row = await this.tables.files.getFileItemByRemoteFileId(fileId);
    // A file without a row here has nothing to enter, but the report below is still sent.
    if (row) {
      const now = Math.floor(Date.now() / 1000);
      Object.assign(row, { oper_type: operation, oper_time: now });
      // Other operations leave `open_time` as it was; the update below then writes the old value
      // back.
      if (operation === Vldiskfilecomm_OpType.kOpOpen) row.open_time = now;
      await this.tables.files.updateColumns(row, ["oper_type", "oper_time", "open_time"]);
      // Just this file's entries are removed before the new one is added, so repeated use does not
      // pile them up.
      await this.replaceEntries(row.corpId, [row], () => this.tables.recentFiles.deleteByFileItemId(keyOf(row)));
    }
    await this.ask(Func.kReportOperation, { file_id: fileId, oper_type: operation, store_id: storeId });
  }

  recordFileOpenOpToRecent(fileId: string): Promise<void> {
    return this.recordOperation(fileId, Vldiskfilecomm_OpType.kOpOpen);
  }

  private async fetchRecentFiles(corpId: string): Promise<void> {
    const { files } = await this.ask(Func.kGetRecentFiles, { corp_id: corpId, limit: mostRecentFiles });
    // The rows have to be stored before the entries are built, since an entry refers to its file
    // by the row's local id.
    const rows = await this.listedFiles.keep(files, corpId);
    // Clears the whole company's list, so files that the server no longer names disappear as well.
    await this.replaceEntries(corpId, rows, () => this.tables.recentFiles.deleteByCorpId(corpId));
  }

  private async readRecentFiles(corpId: string): Promise<FileItem[]> {
    const { files, recentFiles } = this.tables;
    const entries = new Map<number, RecentFileItem>();
    for (const entry of await recentFiles.getRecentFileItemByCorpId(corpId)) {
      if (!entries.has(entry.fileItemId)) entries.set(entry.fileItemId, entry); // the newest of a file comes first
    }
    const rows = await files.getFileItemByLocalIds([...entries.keys()]);
    for (const row of rows) {
      // The rows were asked for by the keys of `entries`, so each has its entry and the cast
      // holds.
      const { operateType: recentOperateType, modifyTime: recentOperateTime } = entries.get(keyOf(row)) as RecentFileItem;
      Object.assign(row, { isRecentFile: true, recentOperateType, recentOperateTime });
    }
    // Files that are no longer live are hidden from the answer; their entries are not deleted
    // here.
    const shown = rows.filter(isLive.holds);
    // Latest first: times 10, 30, 20 come out as 30, 20, 10.
    return shown.sort((one, other) => other.recentOperateTime - one.recentOperateTime);
  }

  private async replaceEntries(corpId: string, rows: readonly FileItem[], deleteOld: () => Promise<void>): Promise<void> {
    const store = await this.tables.recentFiles.getSqliteHelper();
    // Removal and insertion belong together: if adding fails, the old list is still there.
    await store.runInTransaction(async () => {
      await deleteOld();
      await this.tables.recentFiles.addRecentFileItems(rows.map((row) => RecentFileItem.setup(corpId, row)));
    });
  }

  private ask(func: number, fields: Partial<Vorlix_MyFilesReq>): Promise<Vorlix_MyFilesRsp> {
    const { rest, identity } = this.signIn;
    return disk.myfiles(rest, new Vorlix_MyFilesReq({ func, ...identity, ...fields }));
  }
}

/**
 * Stands for the row in the entries table. A row that was never saved gives 0.
 */
const keyOf = ({ local_id = 0 }: FileItem): number => local_id;
