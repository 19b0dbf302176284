import type { UIFileItem } from "@/common/contract/uiFileItem";

export type FileListViewType = "list" | "grid";

/** Which columns a list has; the name is always there. */
export type FileListColumns = Partial<
  Readonly<
    Record<
      "status" | "modifyTime" | "expireTime" | "openTime" | "deleteTime" | "owner" | "updator" | "deleter" | "space" | "size",
      boolean
    >
  >
>;

export type FileListProps = {
  /** Known by their `fileItemId`. A changed row is a new object in a new list. */
  readonly list: readonly UIFileItem[];
  /** What is listed. The list comes back to where the member has left it. */
  readonly listId: string;
  readonly viewType?: FileListViewType;
  readonly fileListshowRowMap?: FileListColumns;
  /** A key of the sort orders, and "up" or "down". */
  readonly sortKey?: string;
  readonly sortType?: string;
  readonly sortDisabled?: boolean;
  /** Results from many folders: each row says where it lies. */
  readonly searchFlag?: boolean;
  /** Marked in the names. */
  readonly searchKey?: string;
  readonly hasMore?: boolean;
  readonly isDraggable?: boolean;
  /** By `fileItemId`: the folder that would take what is dragged, and the row whose name stands in the slot "rename". */
  readonly dropTargetId?: number;
  readonly renamingId?: number;
  /** Where the keyboard stands, by `fileItemId`. */
  readonly cursorId?: number;
};

export type FileListEvents = {
  /** Less than a page is left below the screen. */
  nearEnd: [];
  sort: [sortKey: string];
  /** By a double click. */
  open: [file: UIFileItem];
  /** By a second click on the name. */
  rename: [file: UIFileItem];
  /** By the right button. */
  menu: [event: MouseEvent, file: UIFileItem];
};

/** What a page has above the rows takes the place of the usual titles. */
export type FileListSlots = {
  rename?: (row: { readonly file: UIFileItem }) => unknown;
  /** Scrolls away. */
  extra?: () => unknown;
  /** Stay, one below the other. */
  fileTop?: () => unknown;
  header?: () => unknown;
  /** In the place of rows, while there are none. */
  blank?: () => unknown;
};

/** Lengths in pixels, from the upper left corner of all that scrolls. */
export type RowPlace = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

/** What a list offers to its page. */
export type FileListHandle = {
  /** Whose rows are drawn. */
  readonly listId: string;
  /** The element that scrolls. */
  readonly element: HTMLElement | null;
  readonly getSrcollAreaData: () => {
    readonly viewType: FileListViewType;
    readonly isGrid: boolean;
    readonly columns: number;
  };
  /** The file under the pointer or finger of an event. */
  readonly fileAt: (event: Pick<Event, "target">) => UIFileItem | undefined;
  /** Also of rows that are not drawn. */
  readonly placeOf: (index: number) => RowPlace;
  /** Whether the row of `cursorId` had its ring when the last key went down: only then can the key have meant it. */
  readonly isCursorSeen: () => boolean;
  readonly scrollToFile: (fileItemId: number) => void;
  /** How many rows reach from the first one to the last on the screen. */
  readonly countToScreenEnd: () => number;
};
