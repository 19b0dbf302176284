import type { ShallowRef } from "vue";
import type { PathSegment } from "@/common/contract/fileManager";
import type { FolderTarget, UIFileItem } from "@/common/contract/uiFileItem";

/** How the way there is remembered. */
export type EnterOptions = {
  readonly isPushNewState?: boolean;
  readonly isReplaceState?: boolean;
  readonly isFromBreadcrumb?: boolean;
};

/** The folder that a page shows. Both ids are "" before the first one is entered. */
export type Directory = { readonly id: string; readonly topId: string };

export type FolderView = {
  readonly directory: Readonly<ShallowRef<Directory>>;
  /** The rows that have been read, in their order. Equal rows stay the same objects from one list to the next. */
  readonly children: Readonly<ShallowRef<readonly UIFileItem[]>>;
  /** The way to the folder, the space first. */
  readonly breadCrumbResult: Readonly<ShallowRef<readonly PathSegment[]>>;
  /** The first rows of the folder have not come yet. */
  readonly loading: Readonly<ShallowRef<boolean>>;
  /** There is nothing to show until the server has answered. */
  readonly showLoading: Readonly<ShallowRef<boolean>>;
  readonly hasMore: Readonly<ShallowRef<boolean>>;
  /** 0, or why the server's list could not be had: the rows are then those of an earlier visit. */
  readonly failure: Readonly<ShallowRef<number>>;

  /** Ends with the server's answer; the stored rows show before. */
  readonly viewDirectory: (target: FolderTarget, options?: EnterOptions) => Promise<void>;
  /** The folder on view, or the one that the member is on the way to. */
  readonly viewAgain: () => Promise<void>;
  /** Reads the first rows of a folder that the member is about to open. */
  readonly expectDirectory: (target: FolderTarget) => void;
  /** The stored rows again, as far as they are needed, in the present order. */
  readonly readAgain: () => Promise<void>;
  /** The same once the store has what the server has. */
  readonly askServerAgain: () => Promise<void>;
  readonly readNextPage: () => Promise<void>;
  /** All rows of the folder: whoever acts on "all" must not act on those alone that happen to be read. */
  readonly readAll: () => Promise<void>;
  /** What the page knows before the store does: a progress, a new name. `undefined` takes the row away. */
  readonly changeRows: (change: (row: UIFileItem) => UIFileItem | undefined) => void;
  readonly addRows: (rows: readonly UIFileItem[]) => void;
};
