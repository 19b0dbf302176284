import { onScopeDispose, shallowRef, triggerRef } from "vue";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

type Change<Key, Value> = (records: Map<Key, Value>) => void;

/** Thousands of records may change many times a second. */
const gatherMs = 100;

/**
 * What the local service has, kept in step by its events. `read` asks for all of it, at the start and whenever the service has
 * started anew; events that come meanwhile are applied to the answer.
 */
export function useLiveRecords<Key, Value>(read: () => Promise<readonly Value[] | undefined>, keyOf: (value: Value) => Key) {
  const records = shallowRef(new Map<Key, Value>());
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  let waiting: Array<Change<Key, Value>> = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  function change(act: Change<Key, Value>): void {
    if (state.value === "loading") waiting.push(act);
    else act(records.value);
    timer ??= setTimeout(() => {
      timer = undefined;
      triggerRef(records);
    }, gatherMs);
  }

  let newest = 0;
  async function load(): Promise<void> {
    const thisOne = ++newest;
    state.value = "loading";
    const answer = await read().catch(() => undefined); // logged by the client
    if (thisOne !== newest) return;
    const loaded = answer ? new Map(answer.map((value) => [keyOf(value), value])) : records.value;
    for (const act of waiting) act(loaded);
    waiting = [];
    records.value = loaded;
    state.value = answer ? "ready" : "failed";
  }
  useShellEvent(usePlatform().EventsCenter.nodeSvrRestart, () => void load());
  void load();

  return {
    records,
    state,
    load,
    put: (values: readonly Value[]) => change((all) => values.forEach((value) => all.set(keyOf(value), value))),
    remove: (keys: readonly Key[]) => change((all) => keys.forEach((key) => all.delete(key))),
  };
}
