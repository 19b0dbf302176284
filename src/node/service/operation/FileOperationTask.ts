import { OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";

/** A long operation on files, as its card shows it. */
export abstract class FileOperationTask {
  readonly id = Math.floor(Math.random() * Number.MAX_SAFE_INTEGER);
  // Of the file that stands for all.
  fileName = "";
  fileType = 0;
  fileCount = 0;
  /** Hears of each change. */
  onStatusUpdate: () => void = () => {};
  #status: number = OPERATION_STATUS.PENDING;

  constructor(readonly type: number) {}

  abstract get operateTitle(): string;

  get status(): number {
    return this.#status;
  }

  set status(status: number) {
    this.#status = status;
    this.onStatusUpdate();
  }

  toJSON(): OperationRecord {
    const { type: operateType, operateTitle, fileType, fileName, fileCount, id, status: fileStatus } = this;
    const fileTitle = displayContent(fileName, fileCount);
    return { id, operateType, operateTitle, fileStatus, fileType, fileName, fileCount, fileTitle };
  }

  /** Its success says more than that: the card stays until the member closes it. */
  get isToBeRead(): boolean {
    return false;
  }

  /** It has been taken out of the list. */
  distroy(): void {}
}

export const displayContent = (name: string, count: number): string => (count === 1 ? name : `${name} 等 ${count} 个文件`);
