import { expect, test } from "vitest";
import { PageStore } from "@/common/store/PageStore";
import { createMemoryDesktop } from "@/desktop/memory";
import { SharedStore } from "@/main/lib/SharedStore";

function start() {
  const stores = new Map<number, PageStore>();
  const desktop = createMemoryDesktop({
    pages: {
      load({ id, bridge }) {
        stores.set(id, new PageStore(bridge, bridge.getGlobal("getStatesyncStore") as () => string));
      },
    },
  });
  const shell = new SharedStore(desktop.channels, desktop.published);
  const open = async (): Promise<PageStore> => {
    const window = desktop.windows.create({});
    await window.page.load("http://nimbra.localhost/index.html");
    return stores.get(window.page.id) as PageStore;
  };
  return { desktop, shell, open };
}

test("a change travels from its page to the shell and every other page, later ones included", async () => {
  const { desktop, shell, open } = start();
  const [first, second] = [await open(), await open()];
  first.commit("account_update", { nickname: "Lin" });
  await desktop.settled();
  expect([shell.state.account, second.state.account]).toEqual([first.state.account, first.state.account]);
  const third = await open();
  expect(third.state.account).toMatchObject({ nickname: "Lin", corps: [] });
  shell.commit("status_update", { onLine: false });
  await desktop.settled();
  expect([first, second, third].map((store) => store.state.status.onLine)).toEqual([false, false, false]);
});

test("a page's own state stays in it, unless the shell changes that of all; an action runs in the shell and comes back", async () => {
  const { desktop, shell, open } = start();
  const [first, second] = [await open(), await open()];
  first.commit("folder_setCurSpaceId", { curSpaceId: "7" });
  first.dispatch("account_update", { uin: 5 });
  expect(first.state.account.uin).toBe(0);
  await desktop.settled();
  expect([first.state.folder.curSpaceId, second.state.folder.curSpaceId]).toEqual(["7", ""]);
  expect([first.state.account.uin, second.state.account.uin]).toEqual([5, 5]);
  shell.commit("folder_clear");
  await desktop.settled();
  expect(first.state.folder.curSpaceId).toBe("");
});

test("the next member finds nothing of the last one's, and the program as it was set", async () => {
  const { desktop, shell, open } = start();
  const page = await open();
  const fresh = JSON.stringify(page.state);
  page.commit("account_update", { nickname: "Lin", isVip: true });
  page.commit("updateAnnounce", { text: "secret" });
  page.commit("updateGlobalConfig", { suffixNameList: [".exe"] });
  page.commit("contact_getIsAdmin", { admin: true });
  page.commit("drag_updateFileList", []);
  page.commit("file_updatePreviewCurFile", { curPreviewFile: { id: "7" } });
  page.commit("form_setSyncKeys", ["key"]);
  page.commit("status_updateUnackFocusSpaceId", { focusRoomId: "7" });
  page.commit("updateAliasNameMap", { 22: "Lin" });
  page.commit("folder_setCurSpaceId", { curSpaceId: "7" });
  page.commit("updateAutoLogin", false);
  await desktop.settled();
  shell.commit("account_clear");
  await desktop.settled();
  const set = fresh.replace('"autoLogin":true', '"autoLogin":false');
  expect([page, await open()].map(({ state }) => JSON.stringify(state))).toEqual([set, set]);
});

test("a page that reloads hears each change once, a closed one nothing", async () => {
  const { desktop, shell, open } = start();
  await open();
  const [window] = desktop.windows.all();
  window?.page.reload();
  await desktop.settled();
  const page = window && desktop.pageOf(window);
  shell.commit("account_update", { sex: 1 });
  window?.destroy();
  shell.commit("account_update", { sex: 2 });
  expect(page?.sent.map(({ args }) => args)).toEqual([[{ type: "account_update", payload: { sex: 1 } }]]);
});

test("what listens in the shell may change more: pages get the changes in their order", async () => {
  const { desktop, shell, open } = start();
  const page = await open();
  const values: Array<readonly [boolean, boolean]> = [];
  shell.watch(
    ({ status }) => status.onLine,
    (isOnline, was) => values.push([isOnline, was]),
  );
  shell.subscribe(({ type }) => type === "status_update" && shell.commit("updateFileState", true));
  shell.commit("status_update", { onLine: false });
  shell.commit("status_update", { onLine: false });
  await desktop.settled();
  expect(values).toEqual([[false, true]]);
  expect(page.state.config.fileState).toBe(true);
  const [window] = desktop.windows.all();
  const types = window && desktop.pageOf(window).sent.map(({ args }) => (args[0] as { type: string }).type);
  expect(types).toEqual(["status_update", "updateFileState", "status_update", "updateFileState"]);
});
