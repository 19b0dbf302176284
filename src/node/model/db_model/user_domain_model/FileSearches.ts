import type { SqlValue, SQLiteHelper } from "@quorvane/nm-db";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { subtreeOf } from "@/node/model/db_model/user_domain_model/FileItemQueries";
import { TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import { fileTable } from "@/node/model/db_model/user_domain_model/tables";
import { typesWithoutPreview } from "@/node/lib/StringUtils";

/** What a file has to meet, with the values for its marks. Indexes on "+column" are not looked for: see `File_search`. */
export type Condition = readonly [text: string, ...values: SqlValue[]];
/** A `pageSize` of 0 is all of it. */
export type Page = { readonly offset?: number; readonly pageSize?: number };
export type Found = { readonly totalCount: number; readonly pageData: FileItem[] };

const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;

/** As "/" escapes it for LIKE. */
export const escapePattern = (text: string): string => text.replace(/[/%_]/g, "/$&");

/** Some systems write "é" as one sign, others as a letter with an accent. */
export const hasInName = (text: string): Condition => {
  const forms = [...new Set([text, text.normalize("NFC"), text.normalize("NFD")])];
  const condition = forms.map(() => "name like ? escape '/'").join(" or ");
  return [`(${condition})`, ...forms.map((form) => `%${escapePattern(form)}%`)];
};
export const isCreatedBy = (vid: string): Condition => ["creater_vid=?", vid];
export const isOfCompany = (corpId: string): Condition => ["corpId=?", corpId];
export const isInSpace = (spaceId: string): Condition => ["+space_id=?", spaceId];
export const isOutsideSpace = (spaceId: string): Condition => ["space_id<>?", spaceId];
export const isBelow = (folder: FileItem): Condition => ["relativeIds>? and relativeIds<?", ...subtreeOf(folder)];
export const isPreviewable: Condition = [`file_type not in (${[...typesWithoutPreview].join(",")})`];

/** An online document has an entry in one of these spaces and one wherever members have put it: the first counts only while it is alone. */
export const isNoSecondEntry = (documentSpaces: readonly string[]): Condition => {
  const isAlone =
    "doc_id<>'' and not exists(select 1 from File o where o.doc_id<>'' and o.doc_id=File.doc_id and o.local_id<>File.local_id)";
  const isElsewhere = `space_id not in (${documentSpaces.map(() => "?").join(",")})`;
  return [`(${isElsewhere} or file_type in (${kEntryDir},${kEntryFile}) or ${isAlone})`, ...documentSpaces];
};

/** Finds files over all folders. */
export class FileSearches extends TableController<FileItem> {
  constructor(store: () => Promise<SQLiteHelper>) {
    super(store, fileTable);
  }

  /** What the member has used since then, in seconds, comes first; then what was changed last. */
  findFiles(conditions: readonly Condition[], usedSince: number, page: Page): Promise<Found> {
    const usedAt = "(select max(modifyTime) from RecentFileItem where fileItemId=File.local_id and modifyTime>?)";
    return this.findPage(conditions, [`${usedAt} desc, mtime desc, local_id`, usedSince], page);
  }

  /** Among what the member has used. */
  findUsedFiles(conditions: readonly Condition[], page: Page): Promise<Found> {
    return this.findPage([["local_id in (select fileItemId from RecentFileItem)"], ...conditions], ["local_id"], page);
  }

  private async findPage(
    conditions: readonly Condition[],
    [order, ...orderValues]: Condition,
    { offset = 0, pageSize = 0 }: Page,
  ): Promise<Found> {
    const condition = [isLive, ...conditions.map(([text]) => text)].join(" and ");
    const values = conditions.flatMap(([, ...own]) => own);
    const part = pageSize > 0 ? [pageSize, Math.max(offset, 0)] : [-1, 0];
    // The page is found in an index; only its own rows are read.
    const keys = `select local_id from File where ${condition} order by ${order} limit ? offset ?`;
    const [totalCount, pageData] = await Promise.all([
      this.count(condition, values),
      this.find(`local_id in (${keys}) order by ${order}`, [...values, ...orderValues, ...part, ...orderValues]),
    ]);
    return { totalCount, pageData };
  }
}
