import { defineAsyncComponent, type Component } from "vue";
import HomeTopFile from "@/renderer/pages/lettrio/home/HomeTopFile.vue";
import DocumentMenu from "@/renderer/pages/lettrio/menu/DocumentMenu.vue";

type PartName =
  // ---- the window
  | "ForceUpdateDialog"
  | "ShortcutDialog"
  /** Brings files of this machine in: exposes `ImportHandle`, emits "imported" with the documents' ids. */
  | "DocumentImport"
  // ---- lists of documents
  /** The menu of the chosen ones, with their places of `useDrivePlaces`: exposes `FileContextMenuHandle`. With `from` "homeTopFile" it is that of pinned ones. */
  | "DocumentMenu"
  /** The pinned ones, above the list, with a menu of their own. */
  | "PinnedFiles";

/** The places for all of them stand; one that has no component here draws nothing, nor does what would open it. */
export const parts: Readonly<Partial<Record<PartName, Component>>> = {
  DocumentMenu, // here from the start: the first right click must not find nothing
  PinnedFiles: HomeTopFile, // it would push the list down
  ForceUpdateDialog: defineAsyncComponent(() => import("@/renderer/update/ForceUpdateDialog.vue")),
  DocumentImport: defineAsyncComponent(() => import("@/renderer/pages/lettrio/import/DocumentImport.vue")),
  ShortcutDialog: defineAsyncComponent(() => import("@/renderer/guides/ShortcutDialog.vue")),
};

export type ImportHandle = { readonly importFileToLettrio: () => void };

/** All of it may be absent: then it is an empty document in the usual folder. */
export type NewDocumentOptions = {
  readonly tplId?: string;
  readonly tplName?: string;
  readonly spaceId?: string;
  readonly folderId?: string;
  readonly isCustomTpl?: boolean;
  /** Where the template was chosen. */
  readonly tplFrom?: string;
  /** 1 the maker's, 2 the company's, 3 the member's own. */
  readonly tplLevel?: number;
};

/** Makes a document of a `LettrioTplType` and opens it. What goes wrong, the member is told there. */
export type CreateLettrioFile = (kind: number, options?: NewDocumentOptions) => Promise<void>;
