import { MSG_FILE, PREVIEW_FILE } from "@/common/constants/fileItem";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SseMessage } from "@/common/contract/sseMessages";
import { StringUtils } from "@/node/lib/StringUtils";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { HttpError } from "@/node/service/rest/HttpError";

type Rows = readonly FileItem[];

/** What pages and the preview window hear of changed files. */
export class FileNews {
  constructor(private readonly broadcast: (message: SseMessage) => void) {}

  added(rows: Rows): void {
    this.broadcast({ type: MSG_FILE.FILE_ADD, data: rows });
    this.preview(PREVIEW_FILE.FILE_ADD, rows);
  }

  /** They have left their folder. The preview window is told once it is known where they are. */
  left(fileIds: readonly string[]): void {
    this.broadcast({ type: MSG_FILE.FILE_DELETE, data: fileIds });
  }

  gone(rows: Rows): void {
    this.preview(PREVIEW_FILE.FILE_DELETE, rows);
  }

  renamed(row: FileItem): void {
    this.preview(PREVIEW_FILE.FILE_UPDATE, [row]);
  }

  folderAdded(folder: FileItem): void {
    this.broadcast({ type: MSG_FILE.DIRECTORY_ADD, data: { fileItems: [folder], isCreateByUpload: false } });
  }

  notDeleted(error: unknown, fileItems: Rows): void {
    this.broadcast({ type: SSE_TYPE.FILE_DELETE_ERROR, data: { err: describe(error), fileItems } });
  }

  /** Nothing when the failure was not the server's. */
  notDone(type: "FILE_COPY_ERROR" | "FILE_MOVE_ERROR", error: unknown, fileIdList: readonly string[]): void {
    if (error instanceof HttpError) this.broadcast({ type: SSE_TYPE[type], data: { err: describe(error), fileIdList } });
  }

  private preview(type: (typeof PREVIEW_FILE)[keyof typeof PREVIEW_FILE], rows: Rows): void {
    const shown = rows.filter(({ file_type }) => StringUtils.isNotFilterType(file_type));
    if (shown.length > 0) this.broadcast({ type, data: shown });
  }
}

/** Nothing else of the request leaves this process. */
function describe(error: unknown): object {
  const { ret, code, message, url } = error as HttpError;
  return { ret, code, message, url };
}
