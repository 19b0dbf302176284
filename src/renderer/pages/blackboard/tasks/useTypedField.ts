import { effectScope, shallowRef, watch, type InjectionKey, type ShallowRef } from "vue";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { keptKeyOf, textKeeper } from "@/renderer/platform/textKeeper";
import { useForPage } from "@/renderer/platform/useForPage";

const logger = new Logger("renderer/blackboard/useTypedField");

/** What is typed in one field, and before it what has left the field and not arrived yet. */
export type TypedField<Leaving> = {
  readonly text: ShallowRef<string>;
  readonly leaving: ShallowRef<readonly Leaving[]>;
  /** Else those that leave wait for the member. */
  readonly isSending: ShallowRef<boolean>;
  /** Done when what was kept is there. */
  readonly isReady: Promise<void>;
  /** Done when it is kept as it is now. */
  readonly write: () => Promise<void>;
};
type Kept = { readonly text: string; readonly leaving: readonly unknown[] };

function createField(key: string): TypedField<unknown> {
  const text = shallowRef("");
  const leaving = shallowRef<readonly unknown[]>([]);
  const describe = (): string | undefined =>
    leaving.value.length > 0
      ? JSON.stringify({ text: text.value, leaving: leaving.value } satisfies Kept)
      : text.value || undefined;

  let isTyped = false;
  // No view ends it: what is sent after the member has left must not stand there again.
  effectScope(true).run(() =>
    watch(
      [text, leaving],
      () => {
        isTyped = true;
        textKeeper.keep(key, describe);
      },
      { flush: "sync" },
    ),
  );
  const isReady = textKeeper
    .read(key)
    .then((found) => {
      const kept = readKept(found);
      if (!isTyped) text.value = kept.text;
      if (kept.leaving.length > 0) leaving.value = [...kept.leaving, ...leaving.value];
    })
    .catch((error: unknown) => logger.error("a kept text can't be read:", error));

  const logFailure = (error: unknown): void => logger.error("a text is not kept:", error);
  return { text, leaving, isSending: shallowRef(false), isReady, write: () => textKeeper.write(key, describe).catch(logFailure) };
}

/** A text alone is kept as it is. */
function readKept(found = ""): Kept {
  try {
    const kept = JSON.parse(found) as Partial<Kept> | null;
    if (Array.isArray(kept?.leaving)) return kept as Kept;
  } catch {
    // it is a text
  }
  return { text: found, leaving: [] };
}

const fieldsKey: InjectionKey<Map<string, TypedField<unknown>>> = Symbol("typedFields");

/** A field of this name. What stands in it is there again after another task, a closed window or a crash. */
export function useTypedField<Leaving>(name: string): TypedField<Leaving> {
  const fields = useForPage(fieldsKey, () => new Map<string, TypedField<unknown>>());
  const found = fields.get(name) ?? createField(keptKeyOf("task", usePlatform().Logic.getCorpInfo(), name));
  fields.set(name, found);
  return found as TypedField<Leaving>;
}
