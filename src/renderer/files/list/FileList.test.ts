/*
 * Draws the list in a page with a real selection and checks it by its DOM: which rows are built,
 * where it scrolls, and what clicks lead to. `openList` gives the rows after mounting, and its
 * `done` gathers what the list asks of the page around it. Events are dispatched by hand, so a
 * test sets their click count and time itself. The loader of thumbnails and the shortening of
 * names are tested without a page, and one test opens the whole files page to see the calls to the
 * service.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { defineComponent, h, nextTick, shallowReactive, shallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import { openFilesOnView } from "@/renderer/files/filesOnView.fixture";
import { storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import FileList from "@/renderer/files/list/FileList.vue";
import { shortenName } from "@/renderer/files/list/shortenName";
import { ThumbnailLoader } from "@/renderer/files/list/ThumbnailLoader";
import { provideFilesPage, type FilesActions } from "@/renderer/files/filesPage";
import { useSelection } from "@/renderer/files/selection/useSelection";
import { openTestPage } from "@/renderer/testPage.fixture";

async function openList(rows = storedRows(10_000), props = {}) {
  const list = shallowRef<readonly UIFileItem[]>([]);
  const done: unknown[] = [];
  const Page = defineComponent(() => {
    provideFilesPage({ selection: useSelection(() => list.value).members, actions: {} as FilesActions });
    const on = {
      onRename: ({ name }: UIFileItem) => done.push(["rename", name]),
      onOpen: ({ name }: UIFileItem) => done.push(["open", name]),
      onMenu: (_event: MouseEvent, { name }: UIFileItem) => done.push(["menu", name]),
    };
    // The props are spread while rendering, so a test that passes a reactive object can change
    // them later.
    return () => h(FileList, { list: list.value, listId: "a", ...on, ...props });
  });
  const page = await openTestPage(Page, {});
  // The list is mounted empty and filled afterwards, as with a folder that is still being read.
  list.value = mergeRows([], rows, {});
  await nextTick();
  // Finds rows that are drawn; for one that is scrolled away there is no element, whatever the
  // type says.
  const row = (name: string) => page.root.querySelector(`[data-name][title="${name}"]`) as HTMLElement;
  // `detail` is the count of clicks, which a browser would fill in: 2 for the second of a double
  // click.
  const press = (name: string, type: string, detail = 1, more = {}) =>
    row(name).dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail, ...more }));
  return { ...page, list, done, row, press };
}

test("of 10,000 rows only those on view are built, and a row keeps its element when others come above it", async () => {
  const { root, list, row } = await openList();
  expect(root.querySelectorAll("[role=row]").length).toBeLessThan(30);
  // The element is kept to compare it later: rebuilding each row when one comes above would also
  // pass a test of the text.
  const element = row("00003.txt").closest("[role=row]");
  list.value = [...mergeRows([], [storedRow("new 20000")], {}), ...list.value];
  await nextTick();
  expect(row("00003.txt").closest("[role=row]")).toBe(element);
  // Names count from 0 and `aria-rowindex` from 1: "00003.txt" was the fourth row and is the fifth
  // with one more above it.
  expect(element?.getAttribute("aria-rowindex")).toBe("5");
});

test("rows that are scrolled away hand their elements on to those that come, with nothing of their own", async () => {
  const { root, list, row, press } = await openList(storedRows(1_000));
  // One row gets both marks that could stick to a reused element: it lies outside, and the click
  // selects it.
  list.value = list.value.map((file, at) => (at === 3 ? { ...file, isOutSide: true } : file));
  press("00003.txt", "click");
  await nextTick();
  const elements = [...root.querySelectorAll("[role=row]")];
  const scroller = root.querySelector("#file_viewAllContent") as HTMLElement;
  scroller.scrollTop = 20_000;
  // The list hears of the new position at once, without waiting for an event from the browser.
  scroller.dispatchEvent(new Event("scroll"));
  await nextTick();
  expect(row("00500.txt").closest("[role=row]")?.getAttribute("aria-rowindex")).toBe("501");
  // The old elements are still in the document, now with other rows; the next check is that
  // neither mark has stayed on them.
  expect(elements.every((element) => element.isConnected)).toBe(true);
  expect(root.querySelectorAll("[aria-selected=true], .nb_outside")).toHaveLength(0);
});

test("only a row that is drawn has the keyboard; else the list itself shows that it does", async () => {
  const cursorId = storedRow("00003.txt").local_id;
  const { root } = await openList(storedRows(1_000), { cursorId });
  const scroller = root.querySelector("#file_viewAllContent") as HTMLElement;
  // Without the attribute the id is empty, and no element is found.
  const current = () => document.getElementById(scroller.getAttribute("aria-activedescendant") ?? "");
  expect(current()?.textContent).toContain("00003.txt");
  scroller.scrollTop = 20_000;
  scroller.dispatchEvent(new Event("scroll"));
  await nextTick();
  // The row at the cursor has no element any more, and the attribute would point to nothing.
  expect(scroller.hasAttribute("aria-activedescendant")).toBe(false);
});

test("only a new order of the same folder begins at its top, not a folder that has another one", async () => {
  // Reactive, so that folder, order and kind of view can change while the list stays mounted.
  const shown = shallowReactive({ listId: "a", sortKey: "FileName", viewType: "list" });
  const { root, list } = await openList(storedRows(1_000), shown);
  const scroller = root.querySelector("#file_viewAllContent") as HTMLElement;
  const readAgain = async (): Promise<number> => {
    // A new array of the same rows is what a finished reading looks like to the list.
    list.value = [...list.value];
    await flushPromises();
    return scroller.scrollTop;
  };
  const scrollTo = async (top: number): Promise<void> => {
    scroller.scrollTop = top;
    scroller.dispatchEvent(new Event("scroll"));
    await flushPromises();
  };
  await scrollTo(4_000);
  // Folder and order change together: this is another folder, not a new order of the first.
  Object.assign(shown, { listId: "b", sortKey: "ModifyTime" });
  await readAgain();
  await scrollTo(8_000);
  // Reading "b" again leaves it at 8,000, so its other order isn't taken for a new one afterwards.
  expect(await readAgain()).toBe(8_000);
  Object.assign(shown, { listId: "a", viewType: "grid" });
  // "a" was left at 4,000 and comes back there, although it is now sorted by `ModifyTime` and
  // shown as a grid.
  expect(await readAgain()).toBe(4_000);
  shown.sortKey = "FileName";
  // Here the folder stays and its order alone changes, so the list goes to the top.
  expect(await readAgain()).toBe(0);
});

test("who scrolls fast is given the next rows long before the end", async () => {
  let asked = 0;
  const { root } = await openList(storedRows(600), { hasMore: true, onNearEnd: () => asked++ });
  const scroller = root.querySelector("#file_viewAllContent") as HTMLElement;
  const scrollTo = async (top: number, timeStamp: number): Promise<void> => {
    scroller.scrollTop = top;
    // `timeStamp` can't be assigned on an event, so it is defined anew; the speed of scrolling
    // follows from it.
    scroller.dispatchEvent(Object.defineProperty(new Event("scroll"), "timeStamp", { value: timeStamp }));
    await nextTick();
  };
  asked = 0; // by the list when it was still empty
  await scrollTo(1_000, 5_000);
  expect(asked).toBe(0);
  // 3,000 pixels in 100 ms, or 30 in each: at this speed the next rows are asked for, and once.
  await scrollTo(4_000, 5_100);
  expect(asked).toBe(1);
});

test("a click chooses, the next one on the name renames, two together open", async () => {
  const { press, row, done } = await openList();
  // The wait for a second click is 500 ms; after 600 a rename that was due would have come.
  const longerThanDoubleClick = () => new Promise((resolve) => setTimeout(resolve, 600));
  press("00001.txt", "click");
  await longerThanDoubleClick();
  expect(row("00001.txt").closest("[role=row]")?.getAttribute("aria-selected")).toBe("true");
  // The first click on a row that wasn't chosen starts no rename, even after the wait.
  expect(done).toEqual([]);

  // The row is chosen by now, so this click could begin a rename. The second click follows within
  // the wait, and just the opening is left.
  press("00001.txt", "click");
  press("00001.txt", "click", 2);
  press("00001.txt", "dblclick", 2);
  await longerThanDoubleClick();
  expect(done).toEqual([["open", "00001.txt"]]);

  press("00001.txt", "click");
  // A key pressed during the wait calls the rename off, or a name would be typed beneath the
  // question.
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete" })); // a question comes
  await longerThanDoubleClick();
  expect(done).toHaveLength(1);

  press("00001.txt", "click");
  // Nothing comes between this time, so the same click leads to the rename.
  await expect.poll(() => done.at(-1)).toEqual(["rename", "00001.txt"]);
});

test("folders are entered; a file on its way up can't be opened; the right button asks for the menu", async () => {
  const rows = [storedRow("folder 1", { file_type: 1 }), storedRow("upload 2", { versionState: 2, file_id: "" })];
  const { press, done } = await openList(rows);
  // Leaves no "open" in `done`: the file has no `file_id` yet.
  press("upload 2", "dblclick", 2);
  // The menu is asked for when the right button is let go.
  press("folder 1", "mouseup", 1, { button: 2 });
  expect(done).toEqual([["menu", "folder 1"]]);

  const { row, methods } = await openFilesOnView(rows);
  for (const [type, detail] of [
    ["mousedown", 1],
    ["mousedown", 2],
    ["dblclick", 2],
  ] as const)
    // prettier-ignore
    row("folder 1").dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
  await flushPromises();
  // Two presses and a double click make one call of each kind, with the announcement before the
  // entering.
  expect(methods()).toEqual(["expectDirectory", "viewDirectoryAndPushHistory"]);
});

test("pictures load three at a time, and a broken one or another list holds nothing up", async () => {
  const asked: string[] = [];
  // Each picture ends when the test says so, which shows how many are on their way at once.
  const answers = new Map<string, (isThere: boolean) => void>();
  const loader = new ThumbnailLoader((address) => {
    asked.push(address);
    return new Promise((resolve) => answers.set(address, resolve));
  });
  const files = (names: string) => names.split("").map((thumbFileId) => ({ thumbFileId }));
  loader.resetListAndLoad(files("abcdefg"));
  expect(asked.join("")).toBe("abc");
  // "a" is broken but frees its place, so "d" is asked for: b, c and d are now on their way.
  answers.get("a")?.(false);
  await flushPromises();
  // "x" has to wait, as three are still running though two of them belong to the old list. Once b
  // and c have ended it is asked for; "a" is known to be missing and "d" is on its way, hence
  // "abcdx".
  loader.resetListAndLoad(files("xad"));
  answers.get("b")?.(true);
  answers.get("c")?.(true);
  await flushPromises();
  // "b" counts as loaded though it left the list; "x" has no answer yet.
  expect([asked.join(""), ...["a", "b", "x"].map(loader.isImgInLoadedMap)]).toEqual(["abcdx", false, true, false]);
  loader.forgetMissing();
  loader.resetListAndLoad(files("ab"));
  // Once the missing ones are forgotten, "a" gets another try, while "b" is there and isn't asked
  // for again.
  expect(asked.join("")).toBe("abcdxa");
});

const names = [
  { name: "a".repeat(23), want: "a".repeat(23) },
  { name: `${"a".repeat(20)}.txt`, want: `${"a".repeat(12)}...aaaaa.txt` },
  { name: "岗位说明 2026-08-01.docx", want: "岗位说明 ...8-\u206001.docx" },
  { name: "Q3 Wettbewerbsanalyse.pdf", want: "Q3 Wettbewer...alyse.pdf" },
  { name: "手持终端需求说明书 v2.3.docx", want: "手持终端需求...v2.3.docx" },
];
test.each(names)("a tile shows of $name beginning and end", ({ name, want }) => expect(shortenName(name)).toBe(want));

test("the button of a shared file leads to its downloads, and neither chooses nor opens the row", async () => {
  const { root, app, done } = await openList([storedRow("shared.txt", { share: true }), storedRow("own.txt")]);
  const wanted: string[] = [];
  // `runWithContext` lets the bus be fetched outside a setup, from the same app that the list
  // belongs to.
  app.runWithContext(useBus).on("fileOperation_createShareLink", (id) => wanted.push(id));
  const buttons = [...root.querySelectorAll(".nb_share_mark")];
  // The events of a full double click, in a browser's order. Each of the two clicks asks for the
  // downloads; the presses and the `dblclick` add nothing, and none of them reaches the row.
  for (const type of ["mousedown", "click", "mousedown", "click", "dblclick"])
    buttons[0]?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail: type === "dblclick" ? 2 : 1 }));
  await nextTick();
  expect([buttons.length, wanted, done]).toEqual([1, Array(2).fill(storedRow("shared.txt").file_id), []]);
  expect(root.querySelector("[aria-selected=true]")).toBeNull();
});
