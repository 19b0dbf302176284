/*
 * Tests the context menu of files against rights that come from two sources: what the machine has
 * stored, and a server whose answers each test gives by hand. `openMenu` mounts the menu in a
 * small page and returns the means to open it, answer requests, change the selection and read the
 * entries. The order of the answers is thus up to the test, which is how late, failed and
 * overtaken ones are tried out.
 */
import { flushPromises } from "@vue/test-utils";
import { defineComponent, h, shallowRef } from "vue";
import { afterEach, expect, test, vi } from "vitest";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import FileContextMenu from "@/renderer/files/operations/FileContextMenu.vue";
import { fileOf } from "@/renderer/files/operations/operations.fixture";
import { provideFilesPage, type FilesPage } from "@/renderer/files/filesPage";
import type { FileContextMenuHandle } from "@/renderer/files/operations/useContextMenu";
import { openTestPage } from "@/renderer/testPage.fixture";

type Rights = readonly number[] | undefined;
const { kOperation_SpaceObjDelete: remove, kOperation_SpaceFileDownload: download } = OperationCodes;
const at = { left: 10, top: 10 };

// One test fakes the timers; were they left so after a failure, the tests behind it would wait on
// a clock that stands still.
afterEach(() => void vi.useRealTimers());

/** A menu for two files. `stored` is what this machine knows; the server answers when the test says so. */
async function openMenu(stored: Rights) {
  const [a, b] = [fileOf("1.txt"), fileOf("2.txt")];
  const selected = shallowRef<readonly UIFileItem[]>([a]);
  const menu = shallowRef<FileContextMenuHandle | null>(null);
  // Requests to the server in the order they came, so `asked[0]` is the first. A request that was
  // never made is passed over by `?.` in the tests and shows in what they expect afterwards.
  const asked: Array<{ readonly ids: readonly string[]; readonly answer: (rights: Rights) => Promise<void> }> = [];
  const clicked: unknown[] = [];
  const Page = defineComponent(() => {
    // Only what the menu needs of a page. The cast below keeps the compiler from comparing it with
    // `FilesPage`, so a member that the menu newly uses has to be added here by hand.
    const page = {
      view: { getDataSource: () => ({ roomId: "s", folderId: "s_d1", allowOperationsInCurDirectory: [], fileList: [a, b] }) },
      selection: { getSelectedFileList: () => selected.value, whenComplete: async () => {} },
      actions: { hasCopiedFiles: async () => false },
      commands: { fileOperationClick: (key: string, files: unknown) => void clicked.push([key, files]) },
    };
    provideFilesPage(page as unknown as FilesPage);
    return () => h(FileContextMenu, { ref: menu as never });
  });
  // `undefined` gives no entry at all, so the rights are unknown; an empty list gives an entry for
  // each file that allows nothing.
  const rolesOf = (ids: readonly string[], rights: Rights) =>
    rights ? ids.map((file_id) => ({ file_id, role_info_simple_json: { role: {}, allow_operations: rights } })) : [];
  const space = { id: "s", roleInfo: { role: { type: 1, auth: 2 }, allow_operations: [] } } as Partial<SpaceItem> as SpaceItem;
  const { store } = await openTestPage(Page, {
    prepare: ({ store: { state } }) => Object.assign(state.folder, { spaceList: [space], curSpaceId: "s" }),
    service(method, args) {
      if (method !== "FileAuthManager.getFileRoleInfo") return undefined;
      const [ids, from] = args as [readonly string[], { readonly isLocal: boolean }];
      // Stored rights are answered at once and not recorded, so `asked` counts requests to the
      // server alone.
      if (from.isLocal) return rolesOf(ids, stored);
      return new Promise((resolve, reject) =>
        asked.push({
          ids,
          async answer(rights) {
            if (rights) resolve(rolesOf(ids, rights));
            else reject(-1); // out of reach
            // Lets the menu take in the answer and redraw before the test looks at it.
            await flushPromises();
          },
        }),
      );
    },
  });
  return {
    files: [a, b] as const,
    selected,
    asked,
    clicked,
    // Changes `auth` from 2 to 1 in the store, as news of a changed role would.
    changeRight: async () => {
      const attrs = { roleInfo: { role: { type: 1, auth: 1 }, allow_operations: [] } };
      store.commit("folder_updateSpaceList", { action: "updateSpaceAttr", params: { spaceId: "s", attrs } });
      await flushPromises();
    },
    handle: () => menu.value!,
    show: async () => {
      menu.value!.showFileContextMenu(at);
      await flushPromises();
    },
    // Searches the whole document, not just the mounted page, and gives the texts in the order
    // they stand.
    entries: () => Array.from(document.querySelectorAll(".nb_menu_item"), ({ textContent }) => textContent),
  };
}

test("stored rights show the menu at once, and the server's change it where it stands", async () => {
  const { files, asked, clicked, show, entries } = await openMenu([download, remove]);
  await show();
  expect(entries()).toEqual(["下载并同步", "删除"]);
  await asked[0]?.answer([remove]);
  expect(entries()).toEqual(["删除"]);
  document.querySelector<HTMLElement>(".nb_menu_item")?.click();
  await flushPromises();
  expect(clicked).toEqual([["delete", [files[0]]]]);
  expect(entries()).toEqual([]);
});

test("an open menu follows when a colleague changes what the member may do in the space", async () => {
  const { asked, show, entries, changeRight } = await openMenu([download, remove]);
  await show();
  await asked[0]?.answer([download, remove]);
  await changeRight();
  // The change of role must have led to a second request; without it "删除" would still be there.
  await asked[1]?.answer([download]);
  expect(entries()).toEqual(["下载并同步"]);
});

test("while the server can't be reached, the stored rights hold, and a menu that was closed stays closed", async () => {
  const { asked, handle, show, entries } = await openMenu([remove]);
  await show();
  await asked[0]?.answer(undefined);
  expect(entries()).toEqual(["删除"]);
  await show();
  handle().hideContextMenu();
  // This answer comes after the menu was hidden and must not open it again.
  await asked[1]?.answer([download]);
  expect([entries(), handle().isShowed]).toEqual([[], false]);
});

test("rights that nobody here knows are waited for, but not for long", async () => {
  const { asked, show, entries, selected, files } = await openMenu(undefined);
  await show();
  expect(entries()).toEqual([]);
  await asked[0]?.answer([remove]);
  expect(entries()).toEqual(["删除"]);

  // Only the timeouts are faked, so the wait can be skipped while all else runs as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  selected.value = [{ ...files[1], versionState: 3 }];
  await show();
  await vi.advanceTimersByTimeAsync(600);
  // After 600 ms without an answer the menu opens with the entries that need no rights, and a line
  // for loading that the answer then replaces.
  expect(entries()).toEqual(["在文件夹中查看", "移除本地文件", "正在加载"]);
  await asked[1]?.answer([remove]);
  expect(entries()).toEqual(["在文件夹中查看", "移除本地文件", "删除"]);

  await show();
  // Escape comes before the wait is over: neither the passing of the time nor the late answer may
  // open the menu then.
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  await vi.advanceTimersByTimeAsync(600);
  await asked[2]?.answer([remove]);
  expect(entries()).toEqual([]);
});

test("a file that can't be touched has no menu, but the member learns why", async () => {
  const { asked, show, entries } = await openMenu([]);
  await show();
  await asked[0]?.answer([]);
  expect(entries()).toEqual([]);
  // The second request fails, and it is this that brings the message about the network.
  await asked[1]?.answer(undefined);
  await vi.waitFor(() => expect(document.body.textContent).toContain("当前网络不可用，请检查网络"));
});

test("of two right clicks the later one counts, whichever is answered first", async () => {
  const { asked, selected, files, show, entries } = await openMenu(undefined);
  await show();
  selected.value = [files[1]];
  await show();
  // The answers come in reverse: the one for the second file first, then that for the first file,
  // which must not replace the entries.
  await asked[1]?.answer([download]);
  await asked[0]?.answer([remove]);
  expect([asked.map(({ ids }) => ids[0]), entries()]).toEqual([["id-1.txt", "id-2.txt"], ["下载并同步"]]);
});

test("the rights of a large selection are asked for in lots", async () => {
  const { asked, selected, show } = await openMenu(undefined);
  selected.value = Array.from({ length: 1_100 }, (_one, index) => fileOf(`${index}.txt`));
  await show();
  // Each lot is answered before the next is looked up, so it makes no difference whether they go
  // out together or in turn. 1100 files make lots of 500, 500 and 100, and a fourth request would
  // show in the lengths.
  for (let lot = 0; lot < 3; lot++) await asked[lot]?.answer([remove]);
  expect(asked.map(({ ids }) => ids.length)).toEqual([500, 500, 100]);
});

test("an entry acts on the files that the menu was opened for, though others are chosen by now", async () => {
  const { files, selected, clicked, show } = await openMenu([remove]);
  await show();
  // The selection moves to the second file while the menu stays open; the click must still hand
  // over the first.
  selected.value = [files[1]]; // the file that the member came for is there at last
  await flushPromises();
  document.querySelector<HTMLElement>(".nb_menu_item")?.click();
  await flushPromises();
  expect(clicked).toEqual([["delete", [files[0]]]]);
});
