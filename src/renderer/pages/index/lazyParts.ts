import { defineAsyncComponent, type Component } from "vue";

type PartName =
  // ---- the window
  | "Guide"
  | "ForceUpdateDialog"
  | "ShortcutDialog"
  // ---- left bar
  | "CreateSpaceDialog"
  | "LeftBarSpaceRightMenu"
  | "LeftBarMoreMenu"
  | "SyncRecordDialog"
  // ---- the page of a space
  | "FileOperationCard"
  | "FileToolbarMember"
  | "SpaceAnnouncement"
  | "LeftBarSpaceMoreMenu"
  | "FileContextMenu";

/**
 * What the window loads when it is first needed: `defineAsyncComponent(() => import("…"))` each. The places for all of them
 * stand; one that has no component here draws nothing, nor does what would open it.
 */
export const lazyParts: Readonly<Partial<Record<PartName, Component>>> = {
  Guide: defineAsyncComponent(() => import("@/renderer/guides/Guide.vue")),
  ForceUpdateDialog: defineAsyncComponent(() => import("@/renderer/update/ForceUpdateDialog.vue")),
  ShortcutDialog: defineAsyncComponent(() => import("@/renderer/guides/ShortcutDialog.vue")),
  LeftBarMoreMenu: defineAsyncComponent(() => import("@/renderer/pages/index/leftBar/LeftBarMoreMenu.vue")),
  LeftBarSpaceMoreMenu: defineAsyncComponent(() => import("@/renderer/pages/index/leftBar/LeftBarSpaceMoreMenu.vue")),
  LeftBarSpaceRightMenu: defineAsyncComponent(() => import("@/renderer/pages/index/leftBar/LeftBarSpaceRightMenu.vue")),
  FileToolbarMember: defineAsyncComponent(() => import("@/renderer/pages/index/space/FileToolbarMember.vue")),
  SpaceAnnouncement: defineAsyncComponent(() => import("@/renderer/pages/index/announce/SpaceAnnouncement.vue")),
  CreateSpaceDialog: defineAsyncComponent(() => import("@/renderer/spaces/CreateSpaceDialog.vue")),
  FileOperationCard: defineAsyncComponent(() => import("@/renderer/transfers/FileOperationCard.vue")),
  FileContextMenu: defineAsyncComponent(() => import("@/renderer/files/operations/FileContextMenu.vue")),
  SyncRecordDialog: defineAsyncComponent(() => import("@/renderer/transfers/TransmissionAssistant.vue")),
};
