/*
 * Finds the path of a file and the chain of folders above it, from the stored rows first and from
 * the server only when these don't suffice. Both lookups read the table again after a fetch, since
 * the fetched path reaches them through the rows. Errors are logged and become null or an empty
 * list.
 */
import type { PathSegment } from "@/common/contract/fileManager";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";

/** Where files are, also those whose folders no list has brought yet. Never fails. */
export class FilePlaces {
  private readonly log = new Logger("node/service/FilePlaces");

  constructor(
    private readonly files: UserTables["files"],
    private readonly paths: Pick<PathBuilder, "buildForFileItemFromRoot">,
    private readonly request: Pick<FileListRequest, "fetchPath">,
  ) {}

  async queryRelativePathByFileId(fileId: string): Promise<FileItem | null> {
    try {
      const row = await this.files.getFileItemByRemoteFileId(fileId);
      if (!row) {
        this.log.warn("queryRelativePathByFileId, no row of file", fileId);
        return null;
      }
      if (row.relativePath === "") await this.paths.buildForFileItemFromRoot(row);
      // Looks at the same row object again: a path counts as built only if the builder has set it
      // there.
      if (row.relativePath !== "") return row;
      await this.request.fetchPath(fileId);
      // Awaited here, so that a failing read still ends in the catch below.
      return await this.files.getFileItemByRemoteFileId(fileId);
    } catch (error) {
      this.log.error("queryRelativePathByFileId", fileId, error);
      return null;
    }
  }

  async getAllParentSegments(folderId: string): Promise<readonly PathSegment[]> {
    if (!folderId) return [];
    try {
      const known = await this.files.getAllParentSegments(folderId);
      if (known?.length) return known;
      // Links lead into folders that no list has brought yet.
      if (!(await this.queryRelativePathByFileId(folderId))) await this.request.fetchPath(folderId);
      return (await this.files.getAllParentSegments(folderId)) ?? [];
    } catch (error) {
      this.log.error("getAllParentSegments", folderId, error);
      return [];
    }
  }
}
