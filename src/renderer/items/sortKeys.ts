import { FILELIST_SORTTYPE } from "@/common/constants/fileItem";

// How pages name the order of a file list, and what they send for it.
const SORT_TYPES = { ASCENDING: "up", DESCENDING: "down" } as const;
export type SortType = (typeof SORT_TYPES)[keyof typeof SORT_TYPES];
const SORT_TYPES_KV: Readonly<Record<SortType, boolean>> = { up: true, down: false };

export const SORT_KEYS = {
  NAME: "FileName",
  MODIFYTIME: "ModifyTime",
  CREATETIME: "CreateTime",
  SIZE: "FileSize",
  TYPE: "type",
  CREATORNAME: "CreaterName",
  OPENTIME: "open_time",
} as const;
type SortKey = (typeof SORT_KEYS)[keyof typeof SORT_KEYS];

/** The service knows no order by type. */
export const SORT_KEYS_KV = {
  FileName: FILELIST_SORTTYPE.NAME,
  FileSize: FILELIST_SORTTYPE.SIZE,
  ModifyTime: FILELIST_SORTTYPE.MTIME,
  CreaterName: FILELIST_SORTTYPE.UPDATER,
  open_time: FILELIST_SORTTYPE.OPENTIME,
  CreateTime: FILELIST_SORTTYPE.CREATETIME,
} as const satisfies Partial<Record<SortKey, number>>;

export type FileOrder = { readonly sortKey: keyof typeof SORT_KEYS_KV; readonly sortType: SortType };

/** As a space keeps it: "ModifyTime|down". What is missing or unknown is by name. */
export function readFileOrder(text = ""): FileOrder {
  const [key = "", type] = text.split("|");
  const sortKey = key in SORT_KEYS_KV ? (key as FileOrder["sortKey"]) : "FileName";
  return { sortKey, sortType: type === "down" ? "down" : "up" };
}

/** People look for the newest and the largest. */
const fromTheTop: readonly string[] = [SORT_KEYS.MODIFYTIME, SORT_KEYS.SIZE];

/** After a click on the head of a column: the same one once more is the other way round. */
export function sortTypeAfter(order: { readonly sortKey: string; readonly sortType: SortType }, clicked: string): SortType {
  if (clicked === order.sortKey) return order.sortType === "up" ? "down" : "up";
  return fromTheTop.includes(clicked) ? "down" : "up";
}

/** For the service. */
export const orderNumbers = ({ sortKey, sortType }: FileOrder) => ({
  sortType: SORT_KEYS_KV[sortKey],
  ascOrDesc: SORT_TYPES_KV[sortType],
});
