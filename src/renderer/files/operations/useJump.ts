/*
 * Leads the member to a file found elsewhere, such as in a search. If its folder is already on
 * view, the folder is shown again with the file selected; otherwise the router opens the right
 * page and the focused space follows.
 */
import { useRouter } from "vue-router";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { LettrioSpaceTypeMap, navItemId } from "@/renderer/items/DriveConstants";
import type { FilesPage, FilesView } from "@/renderer/files/filesPage";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type FilePlace = Pick<UIFileItem, "id" | "parentId" | "topId">;

/** Shows a file where it lies. */
export function useJump(
  { getDataSource, searchClear }: Pick<FilesView, "getDataSource" | "searchClear">,
  folder: FilesPage["folder"],
) {
  const { Api } = usePlatform();
  const store = useStore();
  const router = useRouter();

  function focusSpace(focusRoomId: string): void {
    Api.updateCurFocusRoom({ focusRoomId }).catch(() => {}); // logged by the client
    // Committed without waiting for the server, so the focus changes here even if the request
    // fails.
    store.commit("account_updateFocusRoomId", { focusRoomId });
  }

  return {
    jumpToFilePos({ id, parentId, topId }: FilePlace): void {
      searchClear?.();
      if (folder && getDataSource().folderId === parentId) {
        void folder.viewDirectory({ topId, id: parentId, selectedFileId: id });
        return;
      }
      const space = store.state.folder.spaceList.find((one) => one.id === topId);
      // Spaces of documents have no page of their own: their files stand among the recent ones.
      const isOfDocuments = space !== undefined && LettrioSpaceTypeMap.includes(space.type);
      const entry = isOfDocuments ? navItemId.recent : topId;
      // The changing rand makes each jump a new address; the router would otherwise ignore a
      // second jump to the same file as a duplicate navigation.
      const query = { from: "search", rand: Date.now(), folderid: parentId, fileId: id };
      void router.push({ name: isOfDocuments ? "recent" : "all", params: { corpid: "1", id: entry }, query });
      if (entry) focusSpace(entry);
    },
  };
}
