import { defineAsyncComponent, type Component } from "vue";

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
