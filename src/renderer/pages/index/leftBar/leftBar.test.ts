/*
 * Drives the left bar, its search box and its composables through a faked service and a faked
 * clock. Tests of what the member sees open the whole main window, by `openSearch` when they need
 * the box; those of a single composable mount a small host component that calls it in its setup.
 * Time moves only through `pass`, so delays are checked exactly and without waiting. The service
 * functions are closures over local variables, which a test reassigns to change the next answer.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { defineComponent, h } from "vue";
import { DebugHost } from "@/common/DebugHost";
import { MsgType } from "@/common/ipc/MsgType";
import { useBus } from "@/renderer/bus/bus";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { mine, openMainWindow, serviceWith, space } from "@/renderer/pages/index/mainWindow.fixture";
import { useCompany } from "@/renderer/pages/index/leftBar/useCompany";
import { useRoutingName } from "@/renderer/pages/index/leftBar/useRoutingName";
import { useSpaceChanges } from "@/renderer/pages/index/leftBar/useSpaceChanges";
import type { FakeShell } from "@/renderer/platform/fakeBridge";
import type { FakeService } from "@/renderer/platform/fakeService";
import { formatSpace } from "@/renderer/items/formatSpace";
import { openTestPage } from "@/renderer/testPage.fixture";

// Just the timers and the date are faked. Promises settle as usual, so answers still arrive while
// the clock stands still.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] }));
afterEach(() => void vi.useRealTimers());

const shared = ["a", "b", "c"].map((id, at) => space(id, { pos: at + 1 }));
const pass = async (ms: number): Promise<void> => {
  // The order matters: the clock fires the timers first, then the imports that they started are
  // awaited, then the promises that are left. `pass(0)` thus lets pending answers settle without a
  // delay running out.
  vi.advanceTimersByTime(ms);
  await vi.dynamicImportSettled();
  await flushPromises();
};

/** The space b has a folder. */
const listFolder = (dirId: string) => ({
  dirId,
  fileList: dirId === "b" ? [storedRow("1", { file_id: "b_d1", space_id: "b", father_id: "b", file_type: 1 })] : [],
  parentSegments: [{ topId: "b", folderid: dirId, name: dirId }],
  ret: 0,
});

/** With a search box that the member types into. */
async function openSearch(neverFound = "", shell?: FakeShell) {
  // The texts that the service was asked to find, in order; a text that is typed but never sent
  // doesn't show up here.
  const asked: string[] = [];
  const file = {
    file_id: "f",
    local_id: 1,
    name: "文档.txt",
    space_id: "a",
    father_id: "folder",
    file_type: 2,
    roomName: "空间 a",
    relativePath: "合同/文档.txt",
  };
  const answer: FakeService = (method, args) => {
    // A promise that never settles stands for a search that is still under way. The text is looked
    // for in the arguments of any method, so "文章" is held back while "文" is answered.
    if (neverFound && JSON.stringify(args).includes(neverFound)) return new Promise(() => {});
    if (method.startsWith("FileListFetcher.listFileInDirByOrderType")) return listFolder(String(args[1]));
    // What the search doesn't need falls through to the fixture's service, with the member's own
    // space before a, b and c.
    if (method !== "SearchFileListFetcher.searchFilesByFilename") return serviceWith(() => [mine, ...shared])(method, args);
    asked.push((args[0] as { text: string }).text);
    return { totalCount: 1, pageData: [file] };
  };
  const page = await openMainWindow(answer, shell);
  const field = page.root.querySelector("search input") as HTMLInputElement;
  return {
    ...page,
    asked,
    field,
    type: (text: string): void => {
      field.value = text;
      // A value that is set by script fires no event, so the box learns of the text only through
      // this one.
      field.dispatchEvent(new Event("input"));
    },
    press: async (...keys: readonly string[]): Promise<void> => {
      for (const key of keys) {
        field.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
        // The page must have dealt with one key before the next comes: Enter acts on the entry
        // that ArrowDown has marked.
        await flushPromises();
      }
    },
    place: () => page.router.currentRoute.value,
  };
}

test("typing looks for the last text alone, and the keyboard leads to what was found", async () => {
  const { asked, type, press, place, field } = await openSearch();
  type("文");
  // "文" stands for 150 ms without being asked for, and "文档" is asked for within the next 200 ms.
  // The test therefore holds for a delay above 150 ms and up to 200 ms that starts again with each
  // input.
  await pass(150);
  type("文档");
  await pass(200);
  expect(asked).toEqual(["文档"]);

  await press("ArrowDown", "Enter");
  // The found file opens in its own folder: `folderid` comes from its `father_id`, `fileId` from
  // its `file_id`.
  expect(place()).toMatchObject({ name: "all", params: { id: "a" }, query: { folderid: "folder", fileId: "f" } });
  expect(field.value).toBe("");
});

test("a search keeps the place where it has begun, and its end leads back there", async () => {
  const { type, press, place, click, root, field } = await openSearch();
  await click("空间 b");
  // Blanks alone are no search, so Enter leaves the page of the space as it is.
  type("  ");
  await press("Enter");
  expect(place().name).toBe("all");

  // The second search starts from the results of the first. The place to go back to must still be
  // the space b, not the search page.
  for (const word of ["一", "二"]) {
    type(word);
    await press("Enter");
  }
  // `roomId` names the space where the search began, though the file that the service finds lies
  // in the space a.
  await expect.poll(place).toMatchObject({ name: "search", query: { keyword: "二", roomId: "b" } });
  expect(root.querySelector("nav [aria-current]")?.textContent).toBe("空间 b");

  root.querySelector<HTMLElement>("search [data-type=suffix]")?.click();
  await flushPromises();
  expect([place().params["id"], field.value]).toEqual(["b", ""]);
});

test("a key that is held down opens the space where it stops", async () => {
  const { router, root } = await openMainWindow(serviceWith(() => [mine, ...shared]));
  const opened: unknown[] = [];
  // Every finished navigation is noted, so a space that was opened on the way would show up in the
  // list.
  router.afterEach(({ params }) => void opened.push(params["id"]));
  root.querySelector<HTMLElement>("#personalSpace")?.focus();
  for (let times = 0; times < 3; times++) {
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowDown", bubbles: true, cancelable: true }));
    // The presses come 30 ms apart and walk from the member's own space over a and b to c. The
    // pause is too short for a or b to open; only the 100 ms after the last press let c open.
    await pass(30);
  }
  await pass(100);
  expect(opened).toEqual(["c"]);
});

test("a space that is dragged stands in its new place at once, and goes back when the server refuses", async () => {
  // An empty list accepts the new order and `false` refuses it. The service reads the variable at
  // each call, so the second drag gets another answer than the first.
  let answer: unknown = [];
  const orders: unknown[] = [];
  const { root, names } = await openMainWindow((method, args) => {
    if (method !== "RoomManager.sortRoomByRoomIds") return serviceWith(() => [mine, ...shared])(method, args);
    orders.push(args[0]);
    return answer;
  });
  const drag = async (from: number, to: number): Promise<readonly unknown[]> => {
    const item = (at: number) => root.querySelector(`#commonSpaceItem${at}`)?.closest("li");
    item(from)?.dispatchEvent(new Event("dragstart"));
    // The test DOM has no layout, so the row under the pointer is given by hand.
    document.elementFromPoint = () => item(to) ?? null;
    // The list has scrolled by itself: the browser still names the row that was there before.
    const isTaken = (type: string) =>
      item(from)?.dispatchEvent(Object.assign(new Event(type, { cancelable: true }), { clientY: 1 })) === false;
    expect([isTaken("dragenter"), isTaken("drop")]).toEqual([true, true]);
    const lines = () => root.querySelectorAll(".is-dropBefore, .is-dropAfter").length;
    // Moving on to another row keeps the line that marks the drop, while leaving for something
    // outside the list removes it: one line, then none.
    const leaveTo = async (relatedTarget: Element | null | undefined): Promise<number> => {
      item(from)?.dispatchEvent(Object.assign(new Event("dragleave"), { relatedTarget }));
      await flushPromises();
      return lines();
    };
    expect([await leaveTo(item(to)), await leaveTo(root.querySelector("h1"))]).toEqual([1, 0]);
    item(from)?.dispatchEvent(new Event("dragend"));
    await flushPromises();
    // The first two names don't belong to the shared spaces, so they are left out.
    return names().slice(2);
  };
  expect(await drag(0, 2)).toEqual(["空间 b", "空间 c", "空间 a"]);
  expect(orders).toEqual([{ top: [], normal: ["b", "c", "a"] }]);
  answer = false;
  // The list now begins with b, c, a. Dragging b onto c would give c, b, a, but the refusal brings
  // the former order back.
  expect(await drag(0, 1)).toEqual(["空间 b", "空间 c", "空间 a"]);
});

test.each([
  { name: "the next one", spaces: ["a", "b", "c"], left: "b", want: "c" },
  { name: "the one before the last", spaces: ["a", "b", "c"], left: "c", want: "b" },
  { name: "the member's own after the only one", spaces: ["a"], left: "a", want: "mine" },
])("who leaves the space on view goes on to $name", async ({ spaces, left, want }) => {
  const opened: unknown[] = [];
  // The composable has to run inside a component's setup, so the host hands its result out through
  // this variable.
  let changes: ReturnType<typeof useSpaceChanges> | undefined;
  const Host = defineComponent(() => {
    changes = useSpaceChanges({ redirect: async (id) => void opened.push(id), onBanned: () => {} });
    return () => null;
  });
  const { store } = await openTestPage(Host, {});
  // The member's own space comes first, so it is what remains when the only shared one is left.
  const spaceList = [mine, ...shared.filter(({ space_id }) => spaces.includes(space_id))].map((one) => formatSpace(one));
  store.commit("folder_setSpaceList", { spaceList });
  store.commit("folder_setCurSpaceId", { curSpaceId: left });
  // The space that is left is also the one on view; with a, b and c in the list, leaving b opens c
  // and removes b from the store.
  await changes?.exitSpace({ id: left });
  expect([opened, store.state.folder.spaceList.some(({ id }) => id === left)]).toEqual([[want], false]);
});

test("a window that opens before the network is there asks for the company's settings again", async () => {
  let isOffline = true;
  const Host = defineComponent(() => (useCompany(), () => null));
  const { store } = await openTestPage(Host, {
    service(method) {
      // Every method fails while offline, so the first round of questions, which the commit of the
      // company sets off, brings nothing.
      if (isOffline) throw new Error("offline");
      if (method === "ActiveHalyxManager.getSetting") return { file_share_ban: true };
      return method === "PartyManager.checkManagerAuth" ? { is_manager: true } : undefined;
    },
  });
  store.commit("account_update", { corps: [{ corpid: "8" }] as never });
  await pass(0);
  isOffline = false;
  // Nothing but time passes here: the settings have to be asked for again within a minute, without
  // a new commit.
  await pass(60_000);
  expect([store.state.contact.admin, store.state.file.fileShareBan]).toEqual([true, true]);
});

test("another folder for new documents shows in its place at once", async () => {
  let docDefaultPath = "first";
  const reloaded: unknown[] = [];
  const Host = defineComponent(() => {
    useCompany();
    // The bus is taken in the setup, and the button lets the test emit on it from outside the
    // component.
    const bus = useBus();
    bus.on("file_reloadFilelist", (id) => reloaded.push(id));
    return () => h("button", { onClick: () => bus.emit("leftbar_getCorpSetting") });
  });
  const { store, root } = await openTestPage(Host, {
    service: (method) => (method === "CorpManager.getCorpSetting" ? { docDefaultPath } : undefined),
  });
  store.commit("folder_setSpaceList", { spaceList: [formatSpace(mine)] });
  store.commit("folder_setCurSpaceId", { curSpaceId: "mine" });
  store.commit("account_update", { corps: [{ corpid: "8" }] as never });
  await pass(0);
  // The first path is merely learnt. There is no earlier one that it could differ from, so no list
  // is loaded anew.
  expect(reloaded).toEqual([]);
  docDefaultPath = "second";
  root.querySelector("button")?.click();
  await pass(0);
  // The reload names the new folder, not the space on view.
  expect(reloaded).toEqual(["second"]);
});

test("developers see which test server they have chosen", async () => {
  vi.spyOn(DebugHost, "getDebugConfigFlag").mockReturnValue(true);
  let server = "one";
  // Two cookies make up the name: the one called `tol_lan_tag` answers "tag", any other name
  // answers the server. "one" and "tag" give "one tag".
  const shell = {
    modules: { loginAccount: { getOldCookie: async ({ name }: { name: string }) => (name === "tol_lan_tag" ? "tag" : server) } },
  };
  let name: Readonly<ReturnType<typeof useRoutingName>> | undefined;
  const Host = defineComponent(() => ((name = useRoutingName()), () => null));
  const { bridge } = await openTestPage(Host, { shell });
  expect(name?.value).toBe("one tag");
  server = "two";
  // Changing the variable does nothing by itself; this message makes the composable read the
  // cookies again.
  bridge.emit("updateTollan");
  await pass(0);
  expect(name?.value).toBe("two tag");
  vi.restoreAllMocks();
});

test("a company that asks for logs gets them once a day", async () => {
  const days: unknown[] = [];
  const Host = defineComponent(() => (useCompany(), () => null));
  const { store } = await openTestPage(Host, {
    service(method, args) {
      // The second argument is the number of days, which has to be the `reportLogDay` of the
      // settings.
      if (method === "LoggerUploaderServer.upload") days.push(args[1]);
      return method === "ConfigManager.getConfig" ? { report_log: true, reportLogDay: 3 } : undefined;
    },
  });
  store.commit("account_update", { corps: [{ corpid: "8" }] as never });
  // 47 half hours are 23.5 hours, so there is one upload so far. The further hour makes it 24.5
  // and brings the second. Small steps let the promises settle between the timers.
  for (let halfHours = 0; halfHours < 47; halfHours++) await pass(30 * 60_000);
  expect(days).toEqual([3]);
  await pass(60 * 60_000);
  expect(days).toEqual([3, 3]);
});

test("the end of a search leads back to the folder that was on view, not to the top of its space", async () => {
  const { type, press, click, root, openName } = await openSearch();
  await click("空间 b");
  // The first named row is the folder b_d1, the one entry that `listFolder` gives for the space b.
  root.querySelector("[data-name]")?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  await pass(100);
  expect(openName()).toBe("b_d1");
  type("一");
  await press("Enter");
  await pass(100);
  // Shows that the search has really replaced the folder; otherwise the last expectation would
  // hold without any way back.
  expect(openName()).not.toBe("b_d1");
  root.querySelector<HTMLElement>("search [data-type=suffix]")?.click();
  await pass(100);
  expect(openName()).toBe("b_d1");
});

test("the mouse's own buttons lead back and forward through folders, as those of the page do", async () => {
  const { click, root, openName } = await openSearch();
  await click("空间 b");
  root.querySelector("[data-name]")?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  await pass(100);
  const seen = [openName()];
  // Button 3 is back and 4 is forward. From b_d1 the way leads to the space b, to the member's own
  // files, and over the same two places forward again.
  for (const button of [3, 3, 4, 4]) {
    const event = new MouseEvent("mouseup", { button, bubbles: true, cancelable: true });
    root.dispatchEvent(event);
    await pass(100);
    // An event whose default isn't prevented would make the browser navigate as well, so that case
    // gets a text of its own and fails the comparison.
    seen.push(event.defaultPrevented ? openName() : "left to the browser");
  }
  expect(seen).toEqual(["b_d1", "空间 b", "我的文件", "空间 b", "b_d1"]);
});

test("the preview of a search opens with the files that were found, each with its place", async () => {
  const { type, field } = await openSearch("文章");
  const entries = () => [...document.querySelectorAll(".nb_search_preview [role=option]")].map((one) => one.textContent?.trim());
  type("文章");
  await pass(300);
  // The search for "文章" never ends, so after 300 ms there is neither an entry nor an open list.
  expect([entries(), field.getAttribute("aria-expanded")]).toEqual([[], "false"]);
  type("文");
  await pass(300);
  // The place is made of `roomName` and the folders of `relativePath`; the file's own name isn't
  // repeated in it.
  expect(entries()[0]).toMatch(/^文档\.txt\s*空间 a\/合同$/);
});

// With 0 ms Enter comes before the new text has been asked for, with 250 ms while that search is
// still under way. In both cases the list for "文" may still be there.
test.each([0, 250])("Enter after %i ms looks for what stands in the box, not for what is marked in an older list", async (ms) => {
  const withoutHalyx = { answers: { [MsgType.MSG_APP_ISSTANDALONGLOGIN]: () => true } }; // the service knows the colleagues
  const { type, press, place } = await openSearch("文章", withoutHalyx);
  type("文");
  await pass(300);
  // Marks an entry of the older list. If Enter followed the mark, the file would open instead of
  // the search for "文章".
  document.querySelector(".nb_search_preview [role=option]")?.dispatchEvent(new Event("pointermove"));
  type("文章");
  await pass(ms);
  await press("Enter");
  await pass(100);
  expect(place()).toMatchObject({ name: "search", query: { keyword: "文章" } });
});
