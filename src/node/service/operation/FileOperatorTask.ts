/*
 * Stands for one copy, cut, move or deletion that the server carries out. The constructor settles
 * what the card shows of the entries, and run then leads the status from pending through action to
 * success or failure around the given call. Whoever listens hears of each step through the status
 * setter, and the result or error still goes to the caller.
 */
import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { Logger } from "@/common/logsink";
import { wasHeard } from "@/common/node/exchange";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { FileOperationTask } from "@/node/service/operation/FileOperationTask";

type Kind = {
  readonly type: number;
  readonly running: string;
  readonly done: string;
  /** So many entries, or so many folders among them, are many. */
  readonly large: { readonly entries: number; readonly folders: number };
};

const large = { entries: 20, folders: 1 };

export const operatorKinds = {
  copy: { type: OPERATE_TYPE.COPY, running: "正在复制", done: "复制成功", large },
  cut: { type: OPERATE_TYPE.CUT, running: "正在剪切", done: "剪切成功", large },
  move: { type: OPERATE_TYPE.MOVE, running: "正在移动", done: "移动成功", large },
  delete: { type: OPERATE_TYPE.DELETE, running: "正在删除", done: "删除成功", large: { entries: 200, folders: 10 } },
} satisfies Readonly<Record<string, Kind>>;

/** The entries of an operation, as far as its card shows them. */
type Chosen = { readonly count: number; readonly folderCount: number; readonly first: FileItem | null | undefined };

/** What the server does with entries that it has already. */
export class FileOperatorTask extends FileOperationTask {
  private readonly log = new Logger("node/service/FileOperatorTask");
  private readonly showProgress: boolean;
  private errorCode?: number;

  constructor(
    private readonly kind: Kind,
    { count, folderCount, first }: Chosen,
  ) {
    super(kind.type);
    this.fileCount = count;
    this.fileName = first?.name ?? "";
    this.fileType = first?.file_type ?? 0;
    // Either limit is enough. Fifty entries with three folders show progress for a copy (50 >=
    // 20), but not for a deletion (50 < 200 and 3 < 10).
    this.showProgress = count >= kind.large.entries || folderCount >= kind.large.folders;
  }

  get operateTitle(): string {
    // A failed operation keeps the running title; the status tells the difference.
    return this.status === OPERATION_STATUS.SUCCESS ? this.kind.done : this.kind.running;
  }

  /** Ends as the action does. */
  async run<Result>(action: () => Promise<Result>): Promise<Result> {
    this.status = OPERATION_STATUS.ACTION;
    try {
      const result = await action();
      this.status = OPERATION_STATUS.SUCCESS;
      return result;
    } catch (error) {
      this.log.error(`${this.kind.running} fail`, error);
      // The server has perhaps done all of it.
      if (wasHeard(error)) this.errorCode = ErrorCode.OutcomeUnknown;
      // Set after the error code, because the setter calls onStatusUpdate at once and a listener
      // may read both.
      this.status = OPERATION_STATUS.FAIL;
      throw error;
    }
  }

  override toJSON(): OperationRecord {
    return { ...super.toJSON(), showProgress: this.showProgress, errorCode: this.errorCode };
  }
}
