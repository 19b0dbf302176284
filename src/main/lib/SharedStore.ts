import { sharedModules, storeChannel, type PageModules, type SharedModules } from "@/common/store/modules";
import { Store, type ActionOf, type MutationOf, type PayloadOf, type StoreMessage } from "@/common/store/Store";
import type { Channels, Page, Published, Sender } from "@/desktop/types";

const sharedActions: ReadonlySet<string> = new Set(Object.values(sharedModules).flatMap(({ actions }) => actions));

/** The master copy of the state that windows share. Create it before the first page loads: pages read it while they start. */
export class SharedStore extends Store<SharedModules> {
  private readonly joined = new Map<number, Page>();
  private hasChanged = false;

  constructor(channels: Channels, published: Published) {
    super(sharedModules);
    published.setFunction("getStatesyncStore", () => (this.hasChanged ? JSON.stringify({ state: this.state }) : "{}"));
    channels.on(storeChannel.connect, (from) => this.join(from));
    channels.on(storeChannel.mutationToShell, ({ page }, change: StoreMessage) => this.spread(change, page.id));
    channels.on(storeChannel.actionToShell, (_from, change: StoreMessage) => {
      if (sharedActions.has(change.type)) this.spread(change);
    });
  }

  /** Reaches every page, also with what only pages hold. */
  override commit<Name extends MutationOf<PageModules>>(type: Name, ...[payload]: PayloadOf<PageModules, Name>): void {
    this.spread({ type, payload });
  }

  /** What pages ask the shell to do is for the shell itself a commit. */
  dispatch<Name extends ActionOf<SharedModules>>(type: Name, ...payload: PayloadOf<PageModules, Name>): void {
    this.commit(type, ...payload);
  }

  /** The page that has made the change knows it already. */
  private spread(change: StoreMessage, madeBy?: number): void {
    this.apply(change, () => {
      this.hasChanged = true;
      for (const [id, page] of this.joined) if (id !== madeBy) page.send(storeChannel.mutationToPages, change);
    });
  }

  private join({ page }: Sender): void {
    if (this.joined.has(page.id)) return;
    this.joined.set(page.id, page);
    page.on("destroyed", () => this.joined.delete(page.id));
  }
}
