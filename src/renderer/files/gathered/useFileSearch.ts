import { onScopeDispose, shallowRef } from "vue";
import type { FileSearch, FoundFiles } from "@/common/contract/searchFileListFetcher";
import type { Directory } from "@/renderer/files/folder/FolderView";
import { FOLDER_ID } from "@/renderer/items/folderIds";
import { useGatheredRows } from "@/renderer/files/gathered/useGatheredRows";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { navItemId } from "@/renderer/items/DriveConstants";

/** What is looked for: a text, or what one colleague has uploaded. The place is where the search began. */
export type SearchRequest = Readonly<Record<"keyword" | "contactVid" | "roomId" | "folderId", string>> &
  Pick<FileSearch, "filterLettrioSpace">;

const searchPageSize = 50;
const unknownFailure = -1;

/** Finds files in all spaces or in the place where the search began, page by page. `isFromPreview`: those that a preview can go through. */
export function useFileSearch(request: () => SearchRequest, isFromPreview = false) {
  const { Api, invoke, Sse } = usePlatform();
  const { reportOperation } = useFileReports();
  const logger = new Logger("useFileSearch");

  const searchGlobal = shallowRef(true);
  const directory = shallowRef<Directory>({ id: FOLDER_ID.SEARCH, topId: "" });
  const showLoading = shallowRef(true);
  const hasMore = shallowRef(false);
  /** 0, or why nothing could be looked for. */
  const failure = shallowRef(0);
  /** Until all spaces were listed, there may be more than was found. */
  const isComplete = shallowRef(true);
  /** Answers to an earlier search, or to one that was left, count for nothing. */
  let newest = 0;
  let readingOn: Promise<void> | undefined;
  const rows = useGatheredRows(readAgain);

  function ask(offset: number, pageSize: number): Promise<FoundFiles | undefined> {
    const { keyword: text, contactVid: vid, roomId, folderId, filterLettrioSpace } = request();
    const page = { offset, pageSize, isFromPreview };
    const isRecent = !searchGlobal.value && roomId === navItemId.recent;
    if (isRecent)
      return vid
        ? Api.getSearchForRecentFileItemByCreatorVid({ vid, ...page })
        : Api.getSearchForRecentFileItem({ text, ...page });
    const place = searchGlobal.value ? {} : { roomId, folderId, filterLettrioSpace };
    return vid ? Api.getsearchListByCreatorVid({ vid, ...place, ...page }) : Api.getsearchListByKey({ text, ...place, ...page });
  }

  async function read(turn: number, offset: number, pageSize: number): Promise<void> {
    try {
      const found = await ask(offset, pageSize);
      if (turn !== newest || !found) return; // ended by a newer one
      if (offset === 0) rows.show(found.pageData);
      else rows.append(found.pageData);
      hasMore.value = found.pageData.length >= pageSize;
      failure.value = 0;
    } catch (error) {
      logger.error("searchInDisk err:", error);
      if (turn === newest) failure.value = (error as { readonly code?: number }).code ?? unknownFailure;
    }
    if (turn === newest) showLoading.value = false;
  }

  async function searchInDisk(): Promise<void> {
    const turn = ++newest;
    rows.clear();
    failure.value = 0;
    hasMore.value = false;
    showLoading.value = request().keyword !== "" || request().contactVid !== "";
    directory.value = { id: searchGlobal.value ? FOLDER_ID.SEARCH : FOLDER_ID.PARTIAL_SEACH, topId: "" };
    if (!showLoading.value) return;
    if (!isFromPreview) reportOperation(searchGlobal.value ? "global_search" : "native_search");
    await read(turn, 0, searchPageSize);
    const hasAll = await invoke("FileListFetcher.hasListedAll").catch(() => false); // logged by the client
    if (turn === newest) isComplete.value = hasAll === true;
  }
  onScopeDispose(
    Sse.on("all_listed", () => {
      if (isComplete.value) return;
      isComplete.value = true;
      void readAgain();
    }),
  );

  /** As far as the member has read. */
  async function readAgain(): Promise<void> {
    const pages = Math.max(Math.ceil(rows.children.value.length / searchPageSize), 1);
    await read(++newest, 0, pages * searchPageSize);
  }

  return {
    ...rows,
    directory,
    searchGlobal,
    showLoading,
    hasMore,
    failure,
    isComplete,
    searchInDisk,
    async toggleSearchArea(isGlobal = !searchGlobal.value): Promise<void> {
      if (isGlobal === searchGlobal.value) return;
      searchGlobal.value = isGlobal;
      await searchInDisk();
    },
    /** Whoever asks while one is on its way gets that. */
    readNextPage: async (): Promise<void> => {
      if (!hasMore.value) return;
      readingOn ??= read(newest, rows.children.value.length, searchPageSize).finally(() => (readingOn = undefined));
      await readingOn;
    },
    async readAll(): Promise<void> {
      const turn = newest;
      while (hasMore.value && failure.value === 0 && turn === newest) await read(turn, rows.children.value.length, 1000);
    },
  };
}
