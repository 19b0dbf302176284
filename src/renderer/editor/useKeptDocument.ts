import { onScopeDispose } from "vue";
import type { DocumentRecord } from "@/renderer/editor/storedDocument";
import { Logger } from "@/renderer/platform/Logger";
import { keptTexts } from "@/renderer/platform/keptTexts";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/editor");
const delayMs = 1_000;

type Kept = {
  readonly written: DocumentRecord;
  /** What it was made of. */
  readonly base: Partial<DocumentRecord>;
};

/** Keeps what is being written until it is saved or given up, whatever becomes of the window. */
export function useKeptDocument(keptAs: () => string | undefined) {
  const { Logic } = usePlatform();
  const keyOf = (name: string): string => {
    const { corpid, vid } = Logic.getCorpInfo();
    return ["document", corpid, vid, name].join("/");
  };

  let timer: ReturnType<typeof setTimeout> | undefined;
  let write = (): void => {};
  function writeNow(): void {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    write();
  }
  const listeners = new AbortController();
  // What a page writes while it ends is sometimes lost, and the next click may be the one that closes the window.
  for (const moment of ["pointerdown", "blur", "pagehide"])
    window.addEventListener(moment, writeNow, { capture: true, signal: listeners.signal });
  onScopeDispose(() => {
    writeNow();
    listeners.abort();
  });

  return {
    async read(): Promise<Kept | undefined> {
      const name = keptAs();
      if (name === undefined) return undefined;
      const text = await keptTexts.read(keyOf(name));
      return text === undefined ? undefined : (JSON.parse(text) as Kept);
    },
    /** Before another text takes the place of this one. */
    writeNow,
    /** Within a second. `describe` is called then. */
    keep(describe: () => Kept): void {
      const name = keptAs();
      if (name === undefined) return;
      const key = keyOf(name); // the text belongs there also when another one is on view by then
      write = () =>
        void keptTexts
          .write(key, JSON.stringify(describe()))
          .catch((error: unknown) => logger.error("a text is not kept", error));
      timer ??= setTimeout(writeNow, delayMs);
    },
    forget(): void {
      const name = keptAs();
      clearTimeout(timer);
      timer = undefined;
      if (name !== undefined) keptTexts.remove(keyOf(name)).catch((error: unknown) => logger.error("a kept text stays", error));
    },
  };
}
