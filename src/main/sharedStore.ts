import { createStore, type Store } from "vuex";
import {
  sharedActions,
  sharedModules,
  sharedMutations,
  storeChannel,
  type SharedState,
  type StoreMessage,
} from "@/common/store/sharedModules";
import type { Channels, Page, Published, Sender } from "@/desktop/types";

/** The master copy of the state that windows share. Create it before the first page loads: pages read it while they start. */
export class SharedStore {
  private readonly store: Store<SharedState> = createStore<SharedState>({ modules: sharedModules });
  private readonly joined = new Map<number, Page>();
  private hasChanged = false;

  constructor(channels: Channels, published: Published) {
    published.setFunction("getStatesyncStore", () => (this.hasChanged ? JSON.stringify({ state: this.store.state }) : "{}"));
    this.store.subscribe((change) => {
      this.hasChanged = true;
      this.broadcast(change);
    });
    channels.on(storeChannel.connect, (from) => this.join(from));
    channels.on(storeChannel.mutationToShell, (from, { type, payload = {} }: StoreMessage) => {
      // The mark keeps the change from going back to the page that made it.
      if (typeof payload === "object" && payload !== null) Object.assign(payload, { winId: from.page.id });
      this.commit(type, payload);
    });
    channels.on(storeChannel.actionToShell, (_from, { type, payload }: StoreMessage) => {
      if (sharedActions.has(type)) void this.store.dispatch(type, payload);
    });
  }

  get state(): SharedState {
    return this.store.state;
  }

  /** Unknown names are dropped: pages have modules of their own. */
  commit(type: string, payload?: unknown): void {
    if (sharedMutations.has(type)) this.store.commit(type, payload);
  }

  private join({ page }: Sender): void {
    if (this.joined.has(page.id)) return;
    this.joined.set(page.id, page);
    page.on("destroyed", () => this.joined.delete(page.id));
  }

  private broadcast(change: StoreMessage): void {
    const { winId } = (change.payload ?? {}) as { winId?: number };
    for (const [id, page] of this.joined) if (id !== winId) page.send(storeChannel.mutationToPages, change);
  }
}
