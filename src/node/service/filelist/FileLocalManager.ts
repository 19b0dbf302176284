/*
 * Reads the stored entries of one folder in a chosen order and direction. Six ready-made functions
 * each fix a sort type and go through one general method, which runs the query, repairs missing
 * sort names on the way and reports how long one paged query took. The ready-made ones pass no
 * part, so they never cause that report.
 */
import { FILELIST_SORTTYPE as SortType } from "@/common/constants/fileItem";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { ListedFile } from "@/node/model/db_model/user_domain_model/FileItem";
import type { ListPart } from "@/node/model/db_model/user_domain_model/FileItemQueries";

/** The entries of one folder as they are stored, in one of the six orders of a file list. */
export class FileLocalManager implements ServiceOf<"FileLocalManager"> {
  /**
   * `inOrder` reads `this` only when the returned function is called, so these fields don't need
   * `files` to be set yet.
   */
  readonly listFilesByParentIdOrderByFileName = this.inOrder(SortType.NAME);
  readonly listFilesByParentIdOrderByFileSize = this.inOrder(SortType.SIZE);
  readonly listFilesByParentIdOrderByModifyTime = this.inOrder(SortType.MTIME);
  readonly listFilesByParentIdOrderByCreateTime = this.inOrder(SortType.CREATETIME);
  readonly listFilesByParentIdOrderByCreaterName = this.inOrder(SortType.UPDATER);
  readonly listFilesByParentIdOrderByOpenTime = this.inOrder(SortType.OPENTIME);
  private readonly log = new Logger("node/service/FileLocalManager");
  private hasReportedSpeed = false;

  constructor(private readonly files: UserTables["files"]) {}

  async listFileByParentIdOrderByMutipleCondition(
    folderId: string,
    sortType: number,
    isAscending: boolean,
    part: ListPart = {},
  ): Promise<ListedFile[]> {
    const startedAt = performance.now();
    const list = () => this.files.listFileByParentIdInOrder(folderId, sortType, isAscending, part);
    let rows = await list();
    // One row with a name but no sort name is enough to update the folder and read it once more.
    // There is no third read, even if such rows remain.
    if (sortType === SortType.NAME && rows.some(({ newSortedFilename, name }) => newSortedFilename === "" && name !== "")) {
      this.log.info("update sorted filename for old data");
      await this.files.updateSortedFilenameByDirId(folderId);
      rows = await list();
    }
    // Once per instance, and the time includes the update and second read if they were needed.
    if (part.pageSize && !this.hasReportedSpeed) {
      this.hasReportedSpeed = true;
      lumiq.onEvent("sqlite_speed_query", { usedTime: performance.now() - startedAt, fileCount: rows.length });
    }
    this.log.debug("entries of a folder", folderId, rows.length);
    return rows;
  }

  private inOrder(sortType: number) {
    return (folderId: string, isAscending: boolean): Promise<ListedFile[]> =>
      this.listFileByParentIdOrderByMutipleCondition(folderId, sortType, isAscending);
  }
}
