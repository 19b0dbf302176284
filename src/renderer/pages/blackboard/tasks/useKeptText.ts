import { onScopeDispose, shallowRef, watch, type ShallowRef } from "vue";
import { keptTexts } from "@/renderer/platform/keptTexts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/blackboard/useKeptText");
const delayMs = 1_000;

/** What is being typed. It stands there again after another task, a closed window or a crash; an emptied one is forgotten. */
export function useKeptText(name: string): ShallowRef<string> {
  const { corpid, vid } = usePlatform().Logic.getCorpInfo();
  const key = ["task", corpid, vid, name].join("/");
  const text = shallowRef("");
  const logFailure = (error: unknown): void => logger.error("a text is not kept:", error);

  let timer: ReturnType<typeof setTimeout> | undefined;
  function write(): void {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    (text.value ? keptTexts.write(key, text.value) : keptTexts.remove(key)).catch(logFailure);
  }
  let isTyped = false;
  const stop = watch(
    text,
    (typed) => {
      isTyped = true;
      timer ??= setTimeout(write, delayMs);
      if (!typed) write(); // it was sent: nobody should find it again
    },
    { flush: "sync" },
  );
  keptTexts
    .read(key)
    .then((kept) => {
      if (kept && !isTyped) text.value = kept;
    })
    .catch(logFailure);

  window.addEventListener("pagehide", write);
  onScopeDispose(() => {
    stop();
    write();
    window.removeEventListener("pagehide", write);
  });
  return text;
}
