/*
 * Mounts the whole documents' window over a fake service and checks what the member sees and what
 * the service is asked. A test's own service answers first, and openWindow fills in three spaces
 * and empty file lists. Two parts are replaced: the pinned one draws nothing and hands the
 * window's shared object to `offered`, the import one stays pending until a test delivers it.
 * Making documents is one mock for all tests, so those that count its calls clear it first.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { defineAsyncComponent, type Component } from "vue";
import { createMemoryHistory } from "vue-router";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import { storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";
import { FileType } from "@/renderer/items/DriveConstants";
import { mine, space } from "@/renderer/pages/index/mainWindow.fixture";
import App from "@/renderer/pages/lettrio/App.vue";
import { useLettrioWindow, type LettrioWindow } from "@/renderer/pages/lettrio/lettrioWindow";
import { createLettrioRouter } from "@/renderer/pages/lettrio/router";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * vi.mock lifts its factories above the imports, so what they refer to is hoisted with them.
 */
const created = vi.hoisted(() => vi.fn<(kind: number, options: object) => Promise<void>>(async () => {}));
/**
 * Set anew by the setup of the replaced pinned part whenever a window is mounted; until then it is
 * undefined, hence the optional chaining in the tests.
 */
let offered: LettrioWindow | undefined;
/**
 * Does nothing until the loader of the import part runs and puts its resolver here. Vue keeps a
 * loaded component, so windows opened after the delivery have the part at once.
 */
const importing = vi.hoisted(() => ({ arrive: (_part: Component): void => {} }));
vi.mock("@/renderer/pages/lettrio/parts", async () => ({
  parts: {
    PinnedFiles: { setup: () => ((offered = useLettrioWindow()), () => null) },
    DocumentImport: defineAsyncComponent(() => new Promise<Component>((resolve) => (importing.arrive = resolve))),
  },
}));
vi.mock("@/renderer/pages/lettrio/useCreateLettrioFile", () => ({ useCreateLettrioFile: () => created }));

const opened = space("d.5.o", { type: SpaceType.spaceDocOpen });
const made = space("d.5.c", { type: SpaceType.spaceDocCreate });

/**
 * An answer of undefined means that the test has nothing to say about a call, which then falls
 * through to the defaults. A test can replace a default only with some other value, or by
 * throwing.
 */
async function openWindow(service: FakeService) {
  const answer: FakeService = (method, args) => {
    const own = service(method, args);
    if (own !== undefined) return own;
    if (method.startsWith("RoomManager.getRoomList")) return [mine, opened, made];
    return method.startsWith("FileListFetcher.") ? { fileList: [], parentSegments: [], ret: 0 } : undefined;
  };
  return openTestPage(App, {
    service: answer,
    // A history in memory keeps the windows of different tests from sharing the address of the
    // page.
    prepare: ({ app, platform }) => app.use(createLettrioRouter(platform.invoke.cancel, createMemoryHistory())),
  });
}

test("documents can be imported as soon as the button for it shows", async () => {
  const { root } = await openWindow((method) =>
    method === "ConfigManager.getConfig" ? { service_config: { importDocButtonVisible: true } } : undefined,
  );
  // A function, because the button comes and goes: each call looks at what is drawn now.
  const button = () => [...root.querySelectorAll("button")].find(({ textContent }) => textContent?.trim() === "导入文档");
  expect(button()).toBeUndefined();
  const importFileToLettrio = vi.fn();
  importing.arrive({ setup: (_props, { expose }) => (expose({ importFileToLettrio }), () => null) });
  // While the button is missing the `!` lets the call throw, and waitFor tries again. The first
  // click that succeeds ends the waiting, so exactly one import can be expected.
  await vi.waitFor(() => button()!.click());
  expect(importFileToLettrio).toHaveBeenCalledOnce();
});

test("the first pin on a new machine joins those that the server has, also the unreadable ones", async () => {
  const saved: unknown[] = [];
  let isDown = true;
  await openWindow((method, [list]) => {
    // push returns the new length, which is not undefined, so the call counts as answered.
    if (method === "TopFileManager.setTopFileList") return saved.push(list);
    if (method !== "TopFileManager.getTopFileList") return undefined;
    if (isDown) throw -1;
    // The first row can be read; the second has nothing but its ids, and stands for a pin that
    // this window cannot show.
    return [storedRow("a 1", { file_id: "s_w.1", space_id: "s" }), { id: "s_w.2", topId: "s" }];
  });
  const file = { id: "s_w.3", topId: "s", doc_id: "" } as UIFileItem;
  await offered?.pinned.setFileToTop(file);
  // While the server's list is unknown nothing may be saved: a list with the new pin alone would
  // replace those that the server has.
  expect([saved, offered?.pinned.files.value]).toEqual([[], []]);

  isDown = false;
  await offered?.pinned.setFileToTop(file);
  // All three ids are sent, so the unreadable pin survives the save although the list below leaves
  // it out. A second save would show here as further ids.
  expect(saved.flat().map((pin) => (pin as UIFileItem).id)).toEqual(["s_w.1", "s_w.2", "s_w.3"]);
  expect(offered?.pinned.files.value.map(({ id }) => id)).toEqual(["s_w.1", "s_w.3"]);
});

test("a pin stays when an answer from before it comes late", async () => {
  let onServer: readonly object[] = [];
  let gate = Promise.resolve();
  const { bridge } = await openWindow((method, [list]) => {
    if (method === "TopFileManager.setTopFileList") return (onServer = [storedRow("a 1", (list as readonly object[])[0])]);
    // Taken when the question comes, not when the gate opens: a held answer tells the state from
    // before the pin.
    const answer = onServer;
    return method === "TopFileManager.getTopFileList" ? gate.then(() => answer) : undefined;
  });
  await flushPromises();
  let answerLate = (): void => {};
  // From here on questions wait. The refresh below asks while the server has no pins, and its
  // empty answer is held back.
  gate = new Promise((resolve) => (answerLate = resolve));
  bridge.emit("refreshHomeTopFile");
  await flushPromises();
  // Only later questions pass at once; the held one still waits for the promise it was given.
  gate = Promise.resolve();
  await offered?.pinned.setFileToTop({ id: "s_w.1", topId: "s", doc_id: "" } as UIFileItem);
  answerLate();
  await flushPromises();
  expect(offered?.pinned.files.value).toHaveLength(1);
});

test("pins follow new names and deletions whenever the list asks the server, also after a first opening without one", async () => {
  let onServer: readonly object[] | undefined;
  await openWindow((method) => {
    if (method !== "TopFileManager.getTopFileList") return undefined;
    if (!onServer) throw -1;
    return onServer;
  });
  const names = () => offered?.pinned.files.value.map(({ name }) => name);
  // The id comes from the last character, so "a 1" and "new a 1" are both s_w.1: the second round
  // renames that pin and drops s_w.2.
  for (const now of [["a 1", "b 2"], ["new a 1"]]) {
    onServer = now.map((name) => storedRow(name, { file_id: `s_w.${name.at(-1)}`, space_id: "s" }));
    window.dispatchEvent(new Event("focus"));
    await vi.waitFor(() => expect(names()).toEqual(now));
  }
});

test("without its spaces the list says that it has failed, and comes when the window is shown again", async () => {
  let isDown = true;
  const { root, bridge } = await openWindow((method) => {
    // Only the spaces fail; the file lists are still answered, so the message comes from the
    // missing spaces alone.
    if (isDown && method.startsWith("RoomManager.getRoomList")) throw -1;
    return undefined;
  });
  await expect.poll(() => root.textContent).toContain("内容加载失败");
  isDown = false;
  bridge.emit("MSG_WINDOW_LETTRIO_SHOW");
  await expect.poll(() => root.textContent).toContain("暂无文档");
});

test.each([
  { focusTab: undefined, kind: 0 },
  { focusTab: "xls", kind: 1 },
  { focusTab: "form", kind: 2 },
])("another window has a document of the kind $focusTab made here", async ({ focusTab, kind }) => {
  created.mockClear();
  const { bridge } = await openWindow(() => undefined);
  bridge.emit("redirectRouter", { name: "home", query: { focusTab, isCreate: true, spaceId: "s" } });
  // Gives a creation the time to start, or the check that there was none would pass too early.
  await flushPromises();
  expect(created).not.toHaveBeenCalled(); // nobody has said where
  bridge.emit("redirectRouter", { name: "home", query: { focusTab, isCreate: true, spaceId: "s", folderId: "s_d1" } });
  await vi.waitFor(() => expect(created).toHaveBeenCalledWith(kind, { spaceId: "s", folderId: "s_d1" }));
});

test.each([
  { jump_url: "https://drive.test/cgi-bin/doc/formcol/home?extra_data=%7B%7D#/create?", isElsewhere: false },
  { jump_url: "https://forms.test/new", isElsewhere: true },
])("forms are made where the company says: $jump_url", async ({ jump_url, isElsewhere }) => {
  created.mockClear();
  const form = { open: true, icon: "", jump_url, title: "问卷", type: 1 };
  const { root, bridge } = await openWindow((method) => (method === "DocManager.getBannerInfo" ? { form } : undefined));
  const entry = () => [...root.querySelectorAll("button")].find(({ textContent }) => textContent?.trim() === "问卷");
  await expect.poll(entry).toBeDefined();
  entry()?.click();
  const shown = () => bridge.sent.some(([name]) => name.endsWith("getOrOpenInnerBrowser"));
  // Both facts are compared together: a form made elsewhere opens the browser and makes nothing
  // here, one of the drive does the reverse.
  await expect.poll(() => [shown(), created.mock.calls.length]).toEqual(isElsewhere ? [true, 0] : [false, 1]);
});

test("of a long list the few documents of a kind are found, however far down they lie", async () => {
  const words = storedRows(400).map((row) => ({ ...row, file_type: FileType.kEntryWordV2 }));
  // The only sheet lies at index 400, behind all the word documents, where a first page does not
  // reach.
  const rows = [...words, storedRow("最后一张表 999", { file_type: FileType.kEntryExcelV2 })];
  const { root } = await openWindow((method, args) => {
    if (!method.startsWith("FileListFetcher.listFileInDirByOrderType")) return undefined;
    // The numbers among the arguments are taken in order, offset before page size. A page size of
    // 0 gets the whole list, otherwise 100 and 50 get the rows 100 to 149.
    const [offset, pageSize] = args.filter((value) => typeof value === "number") as [number, number];
    const fileList = pageSize === 0 ? rows : rows.slice(offset, offset + pageSize);
    return { fileList, parentSegments: [], isWhole: true, ret: 0 };
  });
  const click = async (text: string) => {
    const found = [...document.querySelectorAll<HTMLElement>("button, [role^=menuitem]")];
    // A text that is not found is passed over in silence; the last expectation notices it, because
    // the list then stays unfiltered.
    found.find((one) => one.textContent?.trim() === text)?.click();
    await flushPromises();
  };
  await expect.poll(() => root.querySelectorAll("[data-name]").length).toBeGreaterThan(5);
  await click("名称");
  await click("仅表格");
  await expect.poll(() => [...root.querySelectorAll("[data-name]")].map((name) => name.textContent)).toEqual(["最后一张表 999"]);
});
