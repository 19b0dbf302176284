import { onScopeDispose } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

const settledMs = 1_000;

/** Remembers what the drive's windows copy and drag, for as long as this window lives: the editor may open later. */
export function useCopiedItems(): void {
  const { EventsCenter, Logic } = usePlatform();
  const { store } = useBoardWindow();
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  useShellEvent(EventsCenter.updateDragMoveFileInfos, (_event, files) => {
    store.commit("setFileInfosFromNimbra", files === "" ? [] : (JSON.parse(files) as readonly UIFileItem[]));
    store.commit("setClipboardFromNimbra", "");
    clearTimeout(timer);
    // They say so before the clipboard has it.
    timer = setTimeout(async () => {
      const digest = await Logic.getClipborad()
        .digest()
        .catch(() => ""); // whoever pastes is told
      store.commit("setClipboardFromNimbra", digest);
    }, settledMs);
  });
}
