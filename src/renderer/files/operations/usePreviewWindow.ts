/*
 * Puts a file and its surroundings into the store and then opens the preview window. The caller
 * supplies the surroundings as a function, and their type decides which branch of the focus view
 * is filled and whether search terms go along. The store has to be written first, so that the
 * window finds its context there.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { firstFocusView, type FocusView } from "@/common/store/modules/folder";
import type { FilesView } from "@/renderer/files/filesPage";
import type { SearchRequest } from "@/renderer/files/gathered/useFileSearch";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** What lies around a file that is opened: the preview goes through it. */
export type Surroundings =
  | {
      readonly type: "normalSpace";
      /** As a space keeps it. */
      readonly order: string;
    }
  | { readonly type: "recent" }
  | { readonly type: "search"; readonly isGlobal: boolean; readonly request: SearchRequest };

/**
 * Used outside a search, so that the terms of an earlier one are overwritten and do not linger in
 * the context.
 */
const noSearch: SearchRequest = { keyword: "", contactVid: "", roomId: "", folderId: "" };
const size = { width: 1080, height: 800, minWidth: 990, minHeight: 640 };

/** Shows files of the list on view in the window for them. */
export function usePreviewWindow({ getDataSource }: Pick<FilesView, "getDataSource">, surroundings: () => Surroundings) {
  const { Logic } = usePlatform();
  const store = useStore();
  const logger = new Logger("usePreviewWindow");

  function focusViewOf({ id: previewFileId }: UIFileItem, around: Surroundings): FocusView {
    const { roomId: curSpaceId, folderId: previewParentId } = getDataSource();
    const { type } = around;
    // The spread supplies the parts for the other types, and only the one that fits is replaced.
    if (type === "recent") return { ...firstFocusView, type, recent: { previewFileId } };
    if (type === "search")
      return { ...firstFocusView, type, search: { previewFileId, preivewFocusColumn: around.isGlobal ? "global" : "space" } };
    return {
      ...firstFocusView,
      type,
      normalSpace: { curSpaceId, curSpaceSortType: around.order, previewParentId, previewFileId },
    };
  }

  return function showPreview(file: UIFileItem): void {
    // Asked at the moment of opening and just once, so type, focus view and search terms describe
    // the same state.
    const around = surroundings();
    const { keyword, contactVid, roomId, folderId } = around.type === "search" ? around.request : noSearch;
    store.commit("file_updatePreviewContext", {
      curPreviewType: around.type,
      curPreviewFrom: "nimbra",
      curPreviewFile: file,
      curFocusView: focusViewOf(file, around),
      globalSearchKeyword: keyword,
      searchContactVid: contactVid,
      searchRoomId: roomId,
      searchFolderId: folderId,
    });
    // Nobody waits for the window: the function returns at once, and a failure shows up in the log
    // only.
    Logic.openWindow("preview.html", size).catch((error: unknown) => logger.error("the preview could not be opened", error));
  };
}
