import { Call, impatient } from "@/common/contract/call";
import type { FileRow } from "@/common/contract/fileRow";

/** Empty ids stand for the whole company. A `pageSize` of 0 gives all that was found. */
export type FileSearch = {
  readonly text: string;
  readonly roomId?: string;
  readonly folderId?: string;
  readonly offset?: number;
  readonly pageSize?: number;
  readonly filterLettrioSpace?: boolean;
  /** Only what the preview window can show. */
  readonly isFromPreview?: boolean;
};

export const SearchFileListFetcher = {
  searchFilesByFilename: new Call<
    (search: FileSearch, isLocal?: boolean) => Promise<{ readonly totalCount: number; readonly pageData: readonly FileRow[] }>
  >(impatient),
};
