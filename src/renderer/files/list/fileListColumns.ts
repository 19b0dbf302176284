/*
 * Holds the table of columns that a list can show beside the name, and picks from it those that a
 * page has switched on. The flags only choose: the columns come out in the order of the table,
 * whatever the order of the flags.
 */
import type { FileListColumns } from "@/renderer/files/list/FileListProps";

export type FileListColumn = {
  readonly key: keyof FileListColumns;
  /** To be translated. */
  readonly title: string;
  /** By what a click on the title sorts. */
  readonly sortKey?: string;
  /** Its place in the row, which has the width. */
  readonly place: "status" | "time" | "by" | "space" | "size";
};

/**
 * Several columns may share a sort key or a place: `modifyTime` and `expireTime` both sort by
 * `ModifyTime` and stand in "time".
 */
const columns: readonly FileListColumn[] = [
  { key: "status", title: "状态", place: "status" },
  { key: "owner", title: "创建者", sortKey: "CreaterName", place: "by" },
  { key: "modifyTime", title: "最近更新", sortKey: "ModifyTime", place: "time" },
  { key: "expireTime", title: "过期时间", sortKey: "ModifyTime", place: "time" },
  { key: "openTime", title: "最近浏览", sortKey: "open_time", place: "time" },
  { key: "deleteTime", title: "删除时间", sortKey: "ModifyTime", place: "time" },
  { key: "updator", title: "更新者", sortKey: "CreaterName", place: "by" },
  { key: "deleter", title: "删除者", sortKey: "CreaterName", place: "by" },
  { key: "space", title: "空间", sortKey: "space", place: "space" },
  { key: "size", title: "大小", sortKey: "FileSize", place: "size" },
];

export const usualColumns: FileListColumns = { status: true, modifyTime: true, updator: true, size: true };

/**
 * A flag that is left out counts like `false`, so an empty map gives no columns.
 */
export const listColumns = (shown: FileListColumns): readonly FileListColumn[] => columns.filter(({ key }) => shown[key]);
