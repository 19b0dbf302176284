/*
 * Holds the choices for the list of documents and what each one means in practice: a test for the
 * kind, a sort key for the order, a space for the creator. The tables are data for the view, while
 * `DocumentFilters` is the state that picks from them.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { isAllLettrioDoc, isAllLettrioExcel } from "@/renderer/items/fileItemRules";
import { SORT_KEYS, type FileOrder } from "@/renderer/items/sortKeys";

type Choice<Key> = {
  readonly key: Key;
  readonly value: string;
  /** Stands above the column while it is chosen. */
  readonly shownAs: string;
};

export const kinds: ReadonlyArray<Choice<"all" | "doc" | "excel">> = [
  { key: "all", value: "全部", shownAs: "名称" },
  { key: "doc", value: "仅文档", shownAs: "仅文档" },
  { key: "excel", value: "仅表格", shownAs: "仅表格" },
];
export const orders: ReadonlyArray<Choice<"open" | "update">> = [
  { key: "open", value: "按最近浏览排序", shownAs: "最近浏览" },
  { key: "update", value: "按最近更新排序", shownAs: "最近更新" },
];
/** Each is a space of the server. */
export const creators: ReadonlyArray<Choice<number>> = [
  { key: SpaceType.spaceDocOpen, value: "不限创建者", shownAs: "创建者" },
  { key: SpaceType.spaceDocCreate, value: "仅我创建的", shownAs: "仅我创建的" },
];

/** What the list of documents shows, and how. */
export type DocumentFilters = {
  /**
   * The unions come from the type arguments of the tables above. A new key there makes the
   * compiler ask for an entry in `tests` or `fileOrders`.
   */
  readonly kind: (typeof kinds)[number]["key"];
  readonly order: (typeof orders)[number]["key"];
  /**
   * A `SpaceType` value, as in the keys of `creators`, not a position in that array.
   */
  readonly tabIndex: number;
};
export const firstFilters: DocumentFilters = { kind: "all", order: "open", tabIndex: SpaceType.spaceDocOpen };

export const fileOrders: Readonly<Record<DocumentFilters["order"], FileOrder>> = {
  open: { sortKey: SORT_KEYS.OPENTIME, sortType: "down" },
  update: { sortKey: SORT_KEYS.MODIFYTIME, sortType: "down" },
};

const tests: Readonly<Record<DocumentFilters["kind"], (file: UIFileItem) => boolean>> = {
  all: () => true,
  doc: isAllLettrioDoc,
  excel: isAllLettrioExcel,
};
/**
 * Returns the test itself, ready to be handed to `filter`.
 */
export const isOfKind = (kind: DocumentFilters["kind"]): ((file: UIFileItem) => boolean) => tests[kind];
