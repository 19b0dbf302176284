import { Call, impatient } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

/** A `pageSize` of 0 gives all that was found. */
type Page = {
  readonly offset?: number;
  readonly pageSize?: number;
  /** Only what the preview window can show. */
  readonly isFromPreview?: boolean;
};
type ByName = { readonly text: string };
/** By who made them. */
type ByMember = { readonly vid: string };
/** Empty ids stand for the whole company. */
type Place = { readonly roomId?: string; readonly folderId?: string; readonly filterLettrioSpace?: boolean };

export type FileSearch = ByName & Place & Page;
export type FoundFiles = { readonly totalCount: number; readonly pageData: readonly FileRow[] };
/** The store answers, with `isLocal` or without. */
type Search<Query> = Call<(search: Query, isLocal?: boolean) => Promise<FoundFiles>>;

export const SearchFileListFetcher = {
  searchFilesByFilename: new Call(impatient) as Search<FileSearch>,
  searchFilesByCreateVid: new Call() as Search<ByMember & Place & Page>,
  // Among what the member has used.
  searchForRecentFileItemByText: new Call() as Search<ByName & Page>,
  searchForRecentFileItemByCreatorVid: new Call() as Search<ByMember & Page>,
};
