import { keptTexts } from "@/renderer/platform/keptTexts";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/platform/textKeeper");
/** Whoever writes without a pause loses no more than that. */
const delayMs = 1_000;

/** What has changed since it was written last, by its key. Nothing to describe is nothing to keep. */
const changed = new Map<string, () => string | undefined>();
let timer: ReturnType<typeof setTimeout> | undefined;
let isListening = false;

async function write(key: string, describe: () => string | undefined): Promise<void> {
  changed.delete(key);
  const text = describe();
  await (text === undefined ? keptTexts.remove(key) : keptTexts.write(key, text));
}

function writeNow(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const [key, describe] of changed)
    write(key, describe).catch((error: unknown) => logger.error("a text is not kept:", error));
}

// What a page writes while it ends is sometimes lost, and the next click may be the one that closes the window.
function listen(): void {
  if (isListening) return;
  isListening = true;
  for (const moment of ["pointerdown", "blur", "visibilitychange", "pagehide"]) addEventListener(moment, writeNow, true);
}

/** Keeps what the member is writing until it is sent, saved or given up, whatever becomes of the window. */
export const textKeeper = {
  read(key: string): Promise<string | undefined> {
    writeNow();
    return keptTexts.read(key);
  },
  /** Within a second. `describe` is called then: whoever can't answer any more calls `writeNow` before. */
  keep(key: string, describe: () => string | undefined): void {
    listen();
    changed.set(key, describe);
    timer ??= setTimeout(writeNow, delayMs);
  },
  writeNow,
  /** At once. Done when it is kept. */
  write,
  forget: (key: string): void =>
    void write(key, () => undefined).catch((error: unknown) => logger.error("a kept text stays:", error)),
};

/** `kind` names what it is, `name` what it belongs to. */
export const keptKeyOf = (
  kind: string,
  { corpid, vid }: { readonly corpid: string; readonly vid: string },
  name: string,
): string => [kind, corpid, vid, name].join("/");
