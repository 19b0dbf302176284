import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FilesActions, FilesCommands } from "@/renderer/files/filesPage";

/** What the documents' window lends to the picker: there members put the drive in order while they choose. */
export type PinMode = {
  readonly actions: Pick<FilesActions, "checkFileLockedMixinOperation" | "deleteMixinOperation" | "modifyMixinOperation">;
  /** For those entries of a row's menu that the picker has no part in. */
  readonly fileOperationClick: FilesCommands["fileOperationClick"];
  /** Takes a document that was dropped on a folder or space. Answers whether it lies there now. */
  readonly dialogHandleDrop: (file: UIFileItem, folder: Pick<UIFileItem, "id" | "topId" | "name">) => Promise<boolean>;
};
