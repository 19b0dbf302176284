import { watch } from "vue";

/** After a breakdown not everybody comes back in the same second. */
const pauseMs = (): number => 10_000 + Math.random() * 10_000;

/** Nobody tells when a server that answers with failures is well again: it is asked now and then, while something is missing. */
export function useRetries(hasFailed: () => boolean, retry: () => unknown): void {
  watch(
    hasFailed,
    (isMissing, _before, onCleanup) => {
      if (!isMissing) return;
      const timer = setInterval(retry, pauseMs());
      onCleanup(() => clearInterval(timer));
    },
    { immediate: true },
  );
}
