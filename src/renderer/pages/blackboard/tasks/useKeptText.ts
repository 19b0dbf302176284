import { shallowRef, watch, type ShallowRef } from "vue";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { keptKeyOf, textKeeper } from "@/renderer/platform/textKeeper";

const logger = new Logger("renderer/blackboard/useKeptText");

/** What is being typed. It stands there again after another task, a closed window or a crash; an emptied one is forgotten. */
export function useKeptText(name: string): ShallowRef<string> {
  const key = keptKeyOf("task", usePlatform().Logic.getCorpInfo(), name);
  const text = shallowRef("");
  let isTyped = false;
  watch(
    text,
    (typed) => {
      isTyped = true;
      if (typed) textKeeper.keep(key, () => typed);
      else textKeeper.forget(key); // it was sent: nobody should find it again
    },
    { flush: "sync" },
  );
  textKeeper
    .read(key)
    .then((kept) => {
      if (kept && !isTyped) text.value = kept;
    })
    .catch((error: unknown) => logger.error("a kept text can't be read:", error));
  return text;
}
