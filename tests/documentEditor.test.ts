/*
 * Drives the document editor in a real browser with keys, pointer, clipboard, input method and
 * dropped files, and reads the result from the page. All tests share one gallery page, which is
 * set back to an empty document with the cursor in it before each of them. Texts are compared
 * right after typing where the editor must be ready at once, and polled where an upload, a paste
 * or the storage takes its time.
 */
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openGallery, type OpenGallery } from "../scripts/openGallery.mjs";
import { compose } from "./compose";
import { dropFiles } from "./filesOnView";
import { keptTexts } from "./nimbra";

// Announcements and notes, written by real hands.

let gallery: OpenGallery;
beforeAll(async () => void (gallery = await openGallery()));
afterAll(async () => {
  // The gallery gathers failures over all tests, so one that no expectation noticed still comes up
  // here. If it never opened, the missing list fails the comparison as well.
  await gallery?.close();
  expect(gallery?.failures).toEqual([]);
});

const text = () => gallery.page.locator(".ProseMirror");
const press = async (...keys: readonly string[]): Promise<void> => {
  for (const key of keys) await gallery.page.keyboard.press(key);
};
const type = (words: string): Promise<void> => gallery.page.keyboard.type(words);
/**
 * Choosing the option leaves a blank behind the mention, with the cursor after it.
 */
async function mention(name: string): Promise<void> {
  await type("@");
  await gallery.page.getByRole("option", { name }).click();
}

beforeEach(async () => {
  // A text kept from the test before would be put back into the document. The first showing gives
  // a page from which the database can be deleted, the second begins without it.
  await gallery.show("document-empty");
  await gallery.page.evaluate("indexedDB.deleteDatabase('keptTexts')");
  await gallery.show("document-empty");
  await text().click();
});

test("an input method writes over a selection that ends with a mention, and beside one, without losing a sign", async () => {
  const { page } = gallery;
  const input = await page.context().newCDPSession(page);
  const composeWith = async (...steps: readonly string[]): Promise<void> => {
    // Each step replaces the one before, as when an input method turns "ni" into "你"; insertText
    // then ends the composition with the last step.
    for (const step of steps)
      await input.send("Input.imeSetComposition", { text: step, selectionStart: step.length, selectionEnd: step.length });
    await input.send("Input.insertText", { text: steps.at(-1) ?? "" });
  };
  /** No hand is faster than the browser's news of a selection. */
  const selectionHeard = () => page.evaluate("new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 100)))");
  await type("a");
  await mention("陈思远");
  await press("Backspace"); // the blank behind it
  await composeWith("n", "ni", "你");
  expect(await text().innerText()).toBe("a@陈思远你");
  // One step passes "你", the other the whole mention, which leaves the cursor between "a" and "@".
  await press("ArrowLeft", "ArrowLeft");
  await selectionHeard();
  await composeWith("h", "好");
  expect(await text().innerText()).toBe("a好@陈思远你");
  // Selects all that stands before "你", so the selection ends with the mention and only "你" may be
  // left beside the new sign.
  await press("End", "ArrowLeft", "Shift+Home");
  await selectionHeard();
  await composeWith("z", "zai", "在");
  expect(await text().innerText()).toBe("在你");
});

test("an input method writes in checklists and tables, and the Enter that ends it begins no line", async () => {
  const { page } = gallery;
  // These four signs turn the paragraph into a checklist item.
  await type("[ ] ");
  await compose(page, "ceshi", "测试");
  await press("Enter");
  await compose(page, "fabu", "发布");
  // Two items exactly: had the Enter that confirms a composition reached the editor, there would
  // be an empty one among them.
  expect(await text().locator("li p").allInnerTexts()).toEqual(["测试", "发布"]);
  await press("Enter", "Enter");
  await text().click({ button: "right" });
  await page.getByRole("menuitem", { name: "插入样式" }).click();
  await page.getByRole("menuitem", { name: "插入表格" }).click();
  await page.locator(".nb_tableSize").click();
  await compose(page, "pici", "批次");
  await press("Tab");
  await compose(page, "jieguo", "结果");
  await press("Shift+Tab"); // selects what is in the cell
  await compose(page, "pihao", "批号");
  // Only the first two cells were written in. "批号" without "批次" shows that the composition
  // replaced the selected text.
  expect((await text().locator("td").allInnerTexts()).map((cell) => cell.trim()).slice(0, 2)).toEqual(["批号", "结果"]);
});

test("what is being written stands there again after a sudden end, until it is given up", async () => {
  const { page, show } = gallery;
  await type("半句");
  // Waits until the text is stored, since the next showing stands for the sudden end.
  await expect.poll(() => keptTexts(page)).toContain("半句");
  await show("document-empty");
  await expect.poll(() => text().innerText()).toBe("半句");
  // Bringing the text back is no step of the history, so undoing can't take it away.
  await press("Control+Z");
  expect(await text().innerText()).toBe("半句");
  await page.getByText("放弃").click();
  expect((await text().innerText()).trim()).toBe("");
  await show("document-empty");
  // An empty document is also what one sees before a kept text comes back, so the test gives it
  // time to appear.
  await page.waitForTimeout(200);
  expect((await text().innerText()).trim()).toBe("");
});

test("a hostile page can be pasted: its text comes, and nothing runs, stands still or is asked of its server", async () => {
  const { page, openPage } = gallery;
  const asked: string[] = [];
  // Listens on the editor's page only; what the hostile page itself asks for does not count.
  page.on("request", (request) => {
    if (request.url().includes("strange.test")) asked.push(request.url());
  });
  const hostile = await openPage();
  await hostile.setContent(`<table><tr><td colspan="1000000" rowspan="1000000">breit</td></tr></table>
    <p><span data-atom="fileField" data-filename="a" data-uploadid="1">endlos</span></p>
    <p><a href="javascript:window.isHurt=1">Link</a><img src="https://strange.test/a.png" onerror="window.isHurt=1">Ende</p>`);
  // Copied with keys in a real page, so the clipboard holds the markup as a browser writes it. The
  // page is closed and the editor brought to the front before pasting, because keys and clipboard
  // need the focus.
  await hostile.keyboard.press("Control+A");
  await hostile.keyboard.press("Control+C");
  await hostile.close();
  await page.bringToFront();
  const startMs = Date.now();
  await press("Control+V");
  await expect.poll(() => text().innerText()).toMatch(/breit[^]*Link\s*Ende/);
  expect(Date.now() - startMs).toBeLessThan(3_000);
  // The span is cut from 1,000,000 to 100; building a table as wide as it claims would also break
  // the time limit above.
  expect(await text().locator("td").getAttribute("colspan")).toBe("100");
  // ProseMirror sets separator images of its own, which are not counted. Of the link only its text
  // may remain, and the forged file field must not become an atom.
  expect(await text().locator("img:not(.ProseMirror-separator), a, .nb_atom").count()).toBe(0);
  expect(await page.evaluate("window.isHurt")).toBeUndefined();
  expect(asked).toEqual([]);
});

test("keys alone choose a table's size, and what is typed after making a link stands behind it", async () => {
  const { page } = gallery;
  await type("Link");
  await press("Shift+Home", "Control+K");
  await page.getByRole("textbox", { name: "链接" }).fill("drive.test");
  await press("Enter");
  // The cursor must have left the link, or these words would become part of it.
  await type(" danach");
  expect(await text().locator("a").innerText()).toBe("Link");
  expect(await text().innerText()).toBe("Link danach");

  await text().click({ button: "right" });
  await page.getByRole("menuitem", { name: "插入样式" }).click();
  await page.getByRole("menuitem", { name: "插入表格" }).click();
  await page.getByRole("button", { name: "3 × 3" }).waitFor();
  // From 3 × 3 one step left and one up make 2 × 2, hence the four cells below, of which the last
  // two are empty.
  await press("ArrowLeft", "ArrowUp", "Enter");
  await type("a");
  await press("Tab");
  await type("b");
  expect(await text().locator("td").allInnerTexts()).toEqual(["a", "b", "\n", "\n"]);
});

test("what is typed right after something was put into the text stands there, however late the next frame comes", async () => {
  const { page } = gallery;
  // Each frame comes 300 ms late. If the editor put off setting its cursor or focus until then,
  // the keys typed at once would land in the wrong place.
  await page.evaluate("window.requestAnimationFrame = (draw) => setTimeout(() => draw(performance.now()), 300)");
  const choose = async (...names: readonly string[]): Promise<void> => {
    await text().locator("td, p").first().click({ button: "right" });
    for (const name of names) await page.getByRole("menuitem", { name }).click();
  };
  await choose("插入样式", "插入表格");
  await page.locator(".nb_tableSize").click();
  await type("ab");
  // The new row comes above, but the cursor stays in the old cell, so "cd" goes behind "ab" and
  // makes "abcd".
  await choose("在上方插入行");
  await type("cd");
  await choose("插入样式", "超链接"); // of the first cell, which is new
  await page.getByRole("textbox", { name: "链接" }).fill("drive.test");
  await press("Enter");
  await type("ef");
  const cells = await text().locator("td").allInnerTexts();
  // With nothing selected the completed address itself becomes the link's text, and "ef" follows
  // it. Empty cells are dropped before comparing.
  expect(cells.map((cell) => cell.trim()).filter(Boolean)).toEqual(["https://drive.testef", "abcd"]);
});

test("a tab of the insert panel stays under the pointer whatever it lists", async () => {
  const { page } = gallery;
  await page.getByRole("button", { name: "插入" }).click();
  for (const [name, shown] of [
    ["文件", "从Nimbra中选择"],
    ["Lettrio", "从Lettrio中选择"],
    ["图片", "选择本地图片上传"],
  ] as const) {
    // Pointing at the tab is enough to open it, no click follows.
    await page.getByRole("tab", { name }).hover();
    await page.getByRole("tabpanel").getByText(shown).waitFor();
  }
});

test("an address that is pasted over a word makes a link of it, and the sentence goes on", async () => {
  const { page } = gallery;
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.evaluate("navigator.clipboard.writeText('https://a.example/x')");
  await type("see here");
  // Selects "here", which keeps its wording and gets the address; " today" must then stand outside
  // the link.
  await press("Control+Shift+ArrowLeft", "Control+V");
  await type(" today");
  expect(await text().innerText()).toBe("see here today");
  expect(await text().locator("a").innerText()).toBe("here");
});

/** Pictures and lines from top to bottom. */
const blocks = () =>
  text().evaluate(({ children }) =>
    [...(children as Iterable<{ readonly tagName: string; readonly textContent: string }>)].map(({ tagName, textContent }) =>
      /^(?:IMG|HR)$/.test(tagName) ? "*" : textContent,
    ),
  );
const emoji = fileURLToPath(new URL("../src/renderer/static/emoji/0.png", import.meta.url));

test("a picture is cut and pasted with its text and by itself", async () => {
  const { page } = gallery;
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await type("oben");
  await dropFiles(page, [emoji], ".ProseMirror > p");
  // Waits for the end of the upload, so that what is cut afterwards carries the address and not an
  // unfinished picture.
  await expect.poll(() => text().locator("img").getAttribute("data-src")).toBe("https://drive.test/picture");
  await type("unten");
  await press("Control+A", "Control+X");
  // An emptied document still has one empty paragraph.
  await expect.poll(blocks).toEqual([""]);
  await press("Control+V");
  await expect.poll(blocks).toEqual(["oben", "*", "unten"]);
  await text().locator("img").click();
  await press("Control+X", "Control+End", "Enter", "Control+V");
  await type("darunter"); // a picture that is selected would give way to it
  // Cutting and pasting may leave empty paragraphs behind, which don't matter here; the order of
  // the rest does.
  await expect.poll(async () => (await blocks()).filter(Boolean)).toEqual(["oben", "unten", "*", "darunter"]);
  expect(await text().locator("img").getAttribute("data-src")).toBe("https://drive.test/picture");
});

test("what is dropped onto a picture stands below it, and what is typed right after it stands there in one piece", async () => {
  const { page } = gallery;
  await dropFiles(page, [emoji], ".ProseMirror > p");
  await type("gleich danach");
  await expect.poll(blocks).toEqual(["*", "gleich danach"]);
  await dropFiles(page, [emoji], ".ProseMirror img");
  await expect.poll(blocks).toEqual(["*", "*", "gleich danach"]);
  // Drops this very test file as one that is no picture. Its name shows up as a block below, so
  // renaming the file changes what is expected.
  await dropFiles(page, [fileURLToPath(import.meta.url)], ".ProseMirror > :first-child");
  await expect.poll(blocks).toEqual(["*", "documentEditor.test.ts", "*", "gleich danach"]);
});

test("what is typed below a divider or picture with which the text begins stands there", async () => {
  const { page } = gallery;
  // Puts a divider at the very beginning; the letter typed next has to find a paragraph below it.
  await press("Control+Enter");
  await type("a");
  expect(await blocks()).toEqual(["*", "a"]);
  await press("Control+A", "Backspace");
  await dropFiles(page, [emoji], ".ProseMirror > p");
  await expect.poll(blocks).toEqual(["*", ""]);
  await type("b");
  expect(await blocks()).toEqual(["*", "b"]);
});

test("below a pasted table at the end the text goes on", async () => {
  const { page, openPage } = gallery;
  const other = await openPage();
  await other.setContent("<table><tr><td>a</td><td>b</td></tr></table>");
  for (const key of ["Control+A", "Control+C"]) await other.keyboard.press(key);
  await other.close();
  await page.bringToFront();
  // The table is the last thing pasted, so going to the end must lead out of its cells into a
  // paragraph behind it.
  await press("Control+V", "Control+End");
  await type("darunter");
  expect((await blocks()).at(-1)).toBe("darunter");
});

test("an uploaded picture stays as it is through undo and redo, and the text can be saved once it has ended", async () => {
  const { page } = gallery;
  await type("Bild");
  await page.getByRole("button", { name: "插入" }).click();
  // Waiting begins before the click, otherwise the event could pass unheard.
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "选择" }).click();
  await (await choosing).setFiles(emoji);
  const picture = text().locator("img.nb_docEditor_picture");
  await expect.poll(() => picture.getAttribute("data-src")).toBe("https://drive.test/picture");
  expect(await picture.getAttribute("src")).toBe("/~/drive.test/picture");
  await type("unter dem Bild");
  // One step takes back the typing, the other the picture. The end of the upload must be no step
  // of its own, or two would not be enough.
  await press("Control+Z", "Control+Z");
  await expect.poll(() => picture.count()).toBe(0);
  await press("Control+Shift+Z", "Control+Shift+Z");
  // The picture was inserted while its upload was under way. Redoing that step must not bring back
  // the old upload id, since the text would then seem to be waiting for an upload that is long
  // over.
  await expect.poll(() => picture.getAttribute("data-upload-id")).toBe("");
  expect(await picture.getAttribute("data-src")).toBe("https://drive.test/picture");
});

test("who only reads can tick a box, which goes back when that is not saved", async () => {
  const { page, show } = gallery;
  await show("document-read");
  const boxes = page.locator(".ProseMirror input");
  await boxes.nth(2).click();
  await expect.poll(() => page.locator(".ProseMirror li[data-checked=true]").count()).toBe(3);
  // This box was ticked already, so the click takes the tick away. When saving fails it has to
  // return, while the third box keeps the tick that was saved.
  await boxes.nth(0).click();
  await expect.poll(() => boxes.nth(0).isChecked()).toBe(true);
  expect(await boxes.nth(2).isChecked()).toBe(true);
});
