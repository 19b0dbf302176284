import { createStore, type Store } from "vuex";
import type { PageBridge } from "@/common/contract/pageBridge";
import { mergeSnapshot } from "@/common/store/mergeSnapshot";
import { folder, type FolderState } from "@/common/store/modules/folder";
import {
  sharedActions,
  sharedModules,
  sharedMutations,
  storeChannel,
  type SharedState,
  type StoreMessage,
} from "@/common/store/sharedModules";

export type PageState = SharedState & { folder: FolderState };

/**
 * A page's copy of the state. It starts from the shell's snapshot; from then on changes of the shared modules go to the
 * shell and come from it, and actions run there alone. Create it while the page's script loads, before anything reads it.
 */
export function createPageStore(bridge: Pick<PageBridge, "on" | "send">, readSnapshot: () => string): Store<PageState> {
  const store = createStore<PageState>({ modules: { ...sharedModules, folder } });
  const applyHere = store.commit;
  bridge.on(storeChannel.mutationToPages, (_event, { type, payload }: StoreMessage) => {
    if (sharedMutations.has(type)) applyHere(type, payload);
  });
  // Joined first, read after: a change that falls between the two is not missed.
  bridge.send(storeChannel.connect);
  const { state: snapshot } = JSON.parse(readSnapshot()) as { state?: never };
  if (snapshot) store.replaceState(mergeSnapshot(store.state as never, snapshot) as never);

  store.commit = (type: string | { type: string }, payload?: unknown) => {
    const change = typeof type === "string" ? { type, payload } : { type: type.type, payload: type };
    applyHere(change.type, change.payload);
    if (sharedMutations.has(change.type)) bridge.send(storeChannel.mutationToShell, change);
  };
  store.dispatch = (type: string | { type: string }, payload?: unknown) => {
    const request = typeof type === "string" ? { type, payload } : { type: type.type, payload: type };
    if (sharedActions.has(request.type)) bridge.send(storeChannel.actionToShell, request);
    return Promise.resolve();
  };
  return store;
}
