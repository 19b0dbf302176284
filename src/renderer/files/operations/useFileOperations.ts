import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useEditFiles } from "@/renderer/files/operations/useEditFiles";
import { useFileOperation } from "@/renderer/files/operations/useFileOperation";
import { useOpenFiles } from "@/renderer/files/operations/useOpenFiles";
import { useUploads } from "@/renderer/files/operations/useUploads";
import type { PageContext } from "@/renderer/files/pageContext";

export type OperationsHost = {
  readonly page: PageContext;
  readonly offer: (members: Partial<PageContext>) => void;
  /** Of the list on view. */
  readonly changeRows: FolderView["changeRows"];
  /** The results of a search in all spaces: a folder is opened at its place. */
  readonly isGlobalSearch?: () => boolean;
};

/** Offers to a page of files all that can be done with them. */
export function useFileOperations({ page, offer, changeRows, isGlobalSearch = () => false }: OperationsHost): void {
  offer(useOpenFiles(page, isGlobalSearch));
  offer(useUploads(page));
  offer(useEditFiles(page, changeRows).members);
  offer(useFileOperation(page));
}
