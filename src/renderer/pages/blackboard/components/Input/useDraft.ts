import { onScopeDispose, watch } from "vue";
import { readLocalStorage, writeLocalStorage } from "@/renderer/pages/blackboard/components/Input/drafts";
import type { EditorData } from "@/renderer/pages/blackboard/components/Input/inputProps";
import { Logger } from "@/renderer/platform/Logger";

/** The board, or the post below which it stands. "" keeps nothing. */
type DraftPlace = { readonly id: string; readonly isReply: boolean };
type Draft = DraftPlace & { readonly data: EditorData };

/** Whoever writes without a pause loses no more than that. */
const keepMs = 1_000;
const logger = new Logger("renderer/pages/blackboard/useDraft");

/** Keeps what is being written, and brings it back: after a change of place, after closing the window, after a crash. */
export function useDraft(place: () => DraftPlace, vid: () => string, show: (data: EditorData) => void) {
  let pending: Draft | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function write(): void {
    clearTimeout(timer);
    timer = undefined;
    if (!pending) return;
    const { id, isReply, data } = pending;
    pending = undefined;
    writeLocalStorage(id, data, vid(), isReply).catch((error: unknown) => logger.error("a draft is not kept", error));
  }

  watch(
    [() => place().id, () => place().isReply], // each by itself: a pair would be a new one whenever the board's record is
    async ([id, isReply], _before, onCleanup) => {
      write(); // of the place that was left
      let isHere = true;
      onCleanup(() => (isHere = false));
      const data = id ? await readLocalStorage(id, vid(), isReply) : undefined;
      if (data && isHere) show(data);
    },
    { immediate: true },
  );

  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener("visibilitychange", () => document.hidden && write(), { signal });
  window.addEventListener("pagehide", write, { signal });
  onScopeDispose(() => {
    listeners.abort();
    write();
  });

  return {
    keep(data: EditorData): void {
      pending = { ...place(), data };
      timer ??= setTimeout(write, keepMs);
    },
  };
}
