/*
 * Connects the shell's shared store with page stores through an in-memory desktop. A page's commit
 * goes over a channel to the shell, which applies it and sends it to the other joined pages;
 * settled lets these messages arrive before the states are compared. The page stores are kept by
 * page id, so that open can return the one its window created while loading.
 */
import { expect, test } from "vitest";
import { createPageStore, type PageState } from "@/common/store/pageStore";
import type { Store } from "vuex";
import { createMemoryDesktop } from "@/desktop/memory";
import { SharedStore } from "@/main/sharedStore";

function start() {
  const stores = new Map<number, Store<PageState>>();
  const desktop = createMemoryDesktop({
    pages: {
      load({ id, bridge }) {
        stores.set(
          id,
          createPageStore(bridge, () => (bridge.getGlobal("getStatesyncStore") as () => string)()),
        );
      },
    },
  });
  // Comes before any window is opened, because a page store reads getStatesyncStore, which this
  // constructor publishes.
  const shell = new SharedStore(desktop.channels, desktop.published);
  const open = async (): Promise<Store<PageState>> => {
    const window = desktop.windows.create({});
    await window.page.load("http://nimbra.localhost/index.html");
    return stores.get(window.page.id) as Store<PageState>;
  };
  return { desktop, shell, open };
}

test("a change travels from its page to the shell and every other page, later ones included", async () => {
  const { desktop, shell, open } = start();
  const [first, second] = [await open(), await open()];
  first.commit("account_update", { nickname: "Lin" });
  await desktop.settled();
  expect([shell.state.account.nickname, second.state.account.nickname]).toEqual(["Lin", "Lin"]);
  // This page missed the broadcast, so the nickname can reach it only through the published
  // snapshot.
  const third = await open();
  expect(third.state.account).toMatchObject({ nickname: "Lin", corps: [] });
  // A commit by the shell itself carries no winId, so no page is left out.
  shell.commit("status_update", { onLine: false });
  await desktop.settled();
  expect([first, second, third].map((store) => store.state.status.onLine)).toEqual([false, false, false]);
});

test("what the shell does not keep stays in its page; an action runs in the shell and comes back", async () => {
  const { desktop, shell, open } = start();
  const [first, second] = [await open(), await open()];
  first.commit("folder_setCurSpaceId", { curSpaceId: "7" });
  // Dropped as well, since the shell shares no such mutation; the first page therefore keeps its
  // "7".
  shell.commit("folder_clear");
  // Unlike a page's mutation, an action is not marked with the page's winId, so its result is also
  // sent to the page that asked.
  await first.dispatch("account_update", { uin: 5 });
  await desktop.settled();
  expect([first.state.folder.curSpaceId, second.state.folder.curSpaceId]).toEqual(["7", ""]);
  expect([first.state.account.uin, second.state.account.uin]).toEqual([5, 5]);
});

test("a page that reloads hears each change once, a closed one nothing", async () => {
  const { desktop, shell, open } = start();
  await open();
  const [window] = desktop.windows.all();
  window?.page.reload();
  await desktop.settled();
  // Fetched before the window is destroyed, as its record of sent messages is read afterwards.
  const page = window && desktop.pageOf(window);
  shell.commit("account_update", { sex: 1 });
  window?.destroy();
  shell.commit("account_update", { sex: 2 });
  // The exact list proves both halves: sex 1 arrives once although the page connected twice, and
  // sex 2 is missing because destruction removed the page from the joined ones.
  expect(page?.sent.map(({ args }) => args)).toEqual([[{ type: "account_update", payload: { sex: 1 } }]]);
});
