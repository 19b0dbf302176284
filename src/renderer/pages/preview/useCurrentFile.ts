import { computed, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import { formatFile } from "@/renderer/items/formatFile";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The file on view. The main window, Halyx and this window change it. */
export function useCurrentFile() {
  const { Logic, invoke } = usePlatform();
  const store = useStore();
  const { file: preview } = store.state;
  const logger = new Logger("renderer/preview/useCurrentFile");

  /** Halyx names a file by less than a list does: of such a one nothing shows until its record is there. */
  const file = computed(() =>
    preview.curPreviewFile.fileItemId === undefined ? undefined : (preview.curPreviewFile as UIFileItem),
  );
  /** For which one the member has opened the window, or come back to it. */
  const openedFor = shallowRef("");
  const isGone = shallowRef(false);
  let ownStep: string | undefined;
  watch(
    () => preview.curPreviewFile.id ?? "",
    (id) => {
      if (id !== ownStep) openedFor.value = id;
      isGone.value = false;
    },
    { immediate: true, flush: "sync" },
  );
  function show(next: UIFileItem | undefined): void {
    ownStep = next?.id;
    store.commit("file_updatePreviewCurFile", { curPreviewFile: next ?? {} });
  }

  /** 0, or why the record could not be had. */
  const recordFailure = shallowRef(0);
  async function readRecord(): Promise<void> {
    const { id } = preview.curPreviewFile;
    const isMeant = (): boolean => preview.curPreviewFile.id === id;
    recordFailure.value = 0;
    if (!id || file.value) return;
    try {
      const row = await invoke("FileListFetcher.updateFileInfoFromServer", id);
      if (!isMeant() || row === undefined) return;
      if (row) show(formatFile(row, { corpId: Logic.getCorpInfo().corpid }));
      else isGone.value = true;
    } catch (error) {
      logger.error("the file is not known:", error);
      if (!isMeant()) return;
      const { code = -1 } = error as { readonly code?: number };
      isGone.value = code === DriveResult.noSuchFile;
      recordFailure.value = code;
    }
  }
  watch(() => [preview.curPreviewFile.id, file.value === undefined], readRecord, { immediate: true });

  return { file, show, openedFor, isGone, recordFailure, readRecord };
}
