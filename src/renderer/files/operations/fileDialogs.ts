import { defineAsyncComponent, type Component } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FilesPage } from "@/renderer/files/filesPage";

/** What the dialog of a key is given. It emits "close". */
export type FileDialogProps = {
  /** Those that the key was called with, whatever is chosen since. */
  readonly files: readonly UIFileItem[];
  readonly page: FilesPage;
};

type DialogName =
  /** Where the files are to go. */
  | "move"
  | "viewDetail"
  | "showHistory"
  | "fileHub"
  /** Who has fetched a file by its link. */
  | "createShareLink";

/** Loaded when they are first needed: `defineAsyncComponent(() => import("…"))` each. */
export const fileDialogs: Readonly<Partial<Record<DialogName, Component>>> = {
  move: defineAsyncComponent(() => import("@/renderer/files/picker/FileMoveOrCopyDialog.vue")),
  viewDetail: defineAsyncComponent(() => import("@/renderer/files/dialogs/FileDetail.vue")),
  showHistory: defineAsyncComponent(() => import("@/renderer/files/dialogs/FileHistoryDialog.vue")),
  fileHub: defineAsyncComponent(() => import("@/renderer/files/dialogs/FileHubDialog.vue")),
  createShareLink: defineAsyncComponent(() => import("@/renderer/files/dialogs/ShareCreateLink.vue")),
};
