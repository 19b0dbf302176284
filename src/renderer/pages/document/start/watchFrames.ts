const runMs = 1_000;
const pauseMs = 60_000;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Logs once a minute how many frames the document draws in a second: only here does it show that one stutters. */
export function watchFrames(log: (...parts: unknown[]) => void): void {
  clearTimeout(timer);
  const startedAt = performance.now();
  let frames = 0;
  const count = (): void => {
    const elapsedMs = performance.now() - startedAt;
    if (elapsedMs <= runMs) {
      frames += 1;
      requestAnimationFrame(count);
      return;
    }
    log("checkCarton", frames, Math.round(elapsedMs), document.visibilityState);
    timer = setTimeout(() => watchFrames(log), pauseMs);
  };
  requestAnimationFrame(count);
}
