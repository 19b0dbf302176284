import { watch } from "vue";
import type { Directory } from "@/renderer/files/folder/FolderView";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { nextPicture } from "@/renderer/platform/nextPicture";
import { useStore } from "@/renderer/platform/useStore";

/** Keeps in the store which folder is on view and what the member may do there: at once as it is known, then as the server has it. */
export function useFolderRights(directory: () => Directory, hasFailed: () => boolean): void {
  const store = useStore();
  const { mxAuth_getDirectoryAllowOperation } = useFileAuth();

  watch(
    // At its top a folder has the rights of its space, which may come later. What a server in trouble did not tell is asked again.
    [directory, () => store.getters.folder_curSpace.roleInfo, hasFailed] as const,
    async ([{ id, topId: spaceId }], _before, onCleanup) => {
      if (!id) return;
      let isOnView = true;
      onCleanup(() => (isOnView = false));
      await nextPicture();
      if (!isOnView) return;
      for (const isLocal of [true, false]) {
        const allowOperationsInCurDirectory = await mxAuth_getDirectoryAllowOperation({ directoryId: id, isLocal });
        if (!isOnView) return;
        const attrs = { focusParentId: id, allowOperationsInCurDirectory };
        store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId, attrs } });
      }
    },
    { immediate: true },
  );
}
