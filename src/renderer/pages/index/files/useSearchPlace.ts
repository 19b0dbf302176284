/*
 * Finds the name to show for the place of a search and keeps it up to date as the request changes.
 * The folder's name comes from the server and goes first. The space's name, from the store or
 * fixed for the recent files, steps in when there is no folder or its name can't be had.
 */
import { shallowRef, watch, type ShallowRef } from "vue";
import { navItemId } from "@/renderer/items/DriveConstants";
import type { SearchRequest } from "@/renderer/files/gathered/useFileSearch";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** What the folder or space is called where the search began; "" when it began nowhere. */
export function useSearchPlace(request: () => SearchRequest): Readonly<ShallowRef<string>> {
  const { Api } = usePlatform();
  const { folder } = useStore().state;
  const logger = new Logger("useSearchPlace");
  const currentFolderName = shallowRef("");

  async function findFolderName(folderId: string): Promise<string> {
    if (!folderId) return "";
    // Failure ends in "", like a missing name, so the caller falls back to the space without a
    // case of its own.
    try {
      return (await Api.getFileInfoByFileId(folderId))?.name ?? "";
    } catch (error) {
      logger.warn("the folder of a search is not known", error);
      return "";
    }
  }

  watch(
    [() => request().roomId, () => request().folderId],
    async ([roomId, folderId], _before, onCleanup) => {
      // Set up before the wait: if the request changes meanwhile, the late name of the old folder
      // is dropped and doesn't overwrite the new one.
      let isOnView = true;
      onCleanup(() => (isOnView = false));
      const spaceName = roomId === navItemId.recent ? "最近浏览" : folder.spaceList.find(({ id }) => id === roomId)?.name;
      const name = (await findFolderName(folderId)) || spaceName || "";
      if (isOnView) currentFolderName.value = name;
    },
    { immediate: true },
  );
  return currentFolderName;
}
