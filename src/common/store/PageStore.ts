import { computed, shallowReactive } from "vue";
import type { PageBridge } from "@/common/contract/pageBridge";
import { mergeSnapshot } from "@/common/store/mergeSnapshot";
import { pageModules, sharedModules, storeChannel, type PageModules, type SharedModules } from "@/common/store/modules";
import { Store, type ActionOf, type MutationOf, type PayloadOf, type StoreMessage } from "@/common/store/Store";

const sharedMutations: ReadonlySet<string> = new Set(
  Object.values(sharedModules).flatMap(({ mutations }) => Object.keys(mutations)),
);

/**
 * A page's copy of the state. It starts from the shell's; from then on changes of the shared modules go to the shell and come
 * from it. Create it while the page's script loads, before anything reads it.
 */
export class PageStore extends Store<PageModules> {
  constructor(
    private readonly bridge: Pick<PageBridge, "on" | "send">,
    readSnapshot: () => string,
  ) {
    super(pageModules, { watched: shallowReactive, computed });
    bridge.on(storeChannel.mutationToPages, (_event, change: StoreMessage) => this.apply(change));
    // Joined first, read after: a change that falls between the two is not missed.
    bridge.send(storeChannel.connect);
    const { state = {} } = JSON.parse(readSnapshot()) as { state?: Readonly<Partial<Record<keyof PageModules, never>>> };
    for (const key of Object.keys(state) as Array<keyof PageModules>)
      Object.assign(this.state[key], mergeSnapshot(this.state[key] as never, state[key]));
  }

  override commit<Name extends MutationOf<PageModules>>(type: Name, ...[payload]: PayloadOf<PageModules, Name>): void {
    const isShared = sharedMutations.has(type);
    this.apply({ type, payload }, () => isShared && this.bridge.send(storeChannel.mutationToShell, { type, payload }));
  }

  /** Has the shell run the mutation: it comes back from there. */
  dispatch<Name extends ActionOf<SharedModules>>(type: Name, ...[payload]: PayloadOf<SharedModules, Name>): void {
    this.bridge.send(storeChannel.actionToShell, { type, payload });
  }
}
