/*
 * Drives naming and folder making through a files page on view, with a service whose answers a
 * test can refuse or hold back. Most cases are about timing: what the list shows, where the
 * keyboard is and what is chosen while a call is pending. The tests compare the rows, the box, the
 * store's `fileListStatus` and the calls sent. A status left at "rename" would mean that the list
 * still waits for a name.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { nextTick } from "vue";
import { folderType, openFilesOnView, rowIn } from "@/renderer/files/filesOnView.fixture";
import { getNewFolderName } from "@/renderer/files/rename/getNewFolderName";

async function openBox(service: Parameters<typeof openFilesOnView>[1] = {}) {
  const opened = await openFilesOnView([rowIn("a1.tar.gz"), rowIn("b2", folderType), rowIn("c3.txt")], service);
  // Looked up afresh at each call, since the box comes and goes with the naming; null means that
  // it is closed.
  const box = () => opened.root.querySelector<HTMLInputElement>(".fileListItemInput");
  const type = async (name: string, key = "Enter") => {
    const field = box() as HTMLInputElement;
    field.value = name;
    // Setting `value` from code fires no event, so the input event has to be sent by hand.
    field.dispatchEvent(new Event("input"));
    opened.press(key);
    await flushPromises();
  };
  return { ...opened, box, type };
}

test("the extension stays out of what is typed over; the new name shows before the server has answered", async () => {
  let finish = (): void => {};
  const { page, file, box, type, names, asked, store } = await openBox({
    // Only the rename is held back, so the expectations below see the list while the server still
    // owes its answer.
    answer: (method) => (method.endsWith("rename") ? new Promise((resolve) => (finish = () => resolve(0))) : undefined),
  });
  page.commands.showRenameInput(file("a1.tar.gz"));
  await nextTick();
  const field = box() as HTMLInputElement;
  // Just the part after the last full stop is left out, so "a1.tar.gz" has "a1.tar" selected.
  expect(field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)).toBe("a1.tar");
  await type(" new.gz ");
  // The spaces around " new.gz " are gone both in the row and in what is sent.
  expect([names()[0], box(), store.state.folder.fileListStatus]).toEqual(["new.gz", null, "normal"]);
  expect(document.activeElement?.getAttribute("role")).toBe("grid");
  expect(asked.find(([method]) => method === "rename")).toContain("new.gz");
  finish();
});

test.each(["rename", "checkFileItemListLocked"])(
  "when %s fails, the old name is back, and the member hears of it",
  async (refused) => {
    const { page, file, type, names, box, store } = await openBox({ refused });
    // The file hub is given up only after a rename that succeeded, so this path must outlive the
    // failure.
    store.commit("folder_updateFileHubInfo", { path: "id-c3.txt" });
    page.commands.showRenameInput(file("c3.txt"));
    await nextTick();
    await type("d.txt");
    await expect.poll(names).toEqual(["a1.tar.gz", "b2", "c3.txt"]);
    expect([box(), document.body.textContent]).toEqual([null, expect.stringContaining("重命名失败")]);
    expect(store.state.folder.filehubPath).toBe("id-c3.txt");
  },
);

const refusals = [
  { name: "taken by a folder, in other letters", typed: "B2", says: "“B2”的文件夹" },
  { name: "with a sign that no file may have", typed: "a/b", says: "不能包含" },
];
test.each(refusals)("a name $name never leaves the window, and the box stays", async ({ typed, says }) => {
  const { page, file, type, methods, box, button } = await openBox();
  page.commands.showRenameInput(file("c3.txt"));
  await nextTick();
  await type(typed);
  expect(document.body.textContent).toContain(says);
  button("确认")?.click();
  await flushPromises();
  // After the message is confirmed the box holds the old name again, not the refused one.
  expect([methods().includes("rename"), box()?.value]).toEqual([false, "c3.txt"]);
});

test.each([
  { pasted: `${"a".repeat(300)}.docx`, want: `${"a".repeat(250)}.docx` },
  { pasted: `${"a".repeat(250)}😀.txt`, want: `${"a".repeat(250)}.txt` },
  { pasted: "a".repeat(300), want: "a".repeat(255) },
])("a pasted name that is too long keeps its ending: $want", async ({ pasted, want }) => {
  const { page, file, box, asked, press } = await openBox();
  page.commands.showRenameInput(file("c3.txt"));
  await nextTick();
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", pasted);
  box()?.select();
  // A paste event made by code inserts nothing itself, so the name sent on Enter is the one that
  // `pasteName` wrote. It must be cancelable for `preventDefault` to work.
  box()?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  press("Enter");
  await flushPromises();
  expect(asked.find(([method]) => method === "rename")).toContain(want);
});

test("Escape gives a new folder up, and its row goes", async () => {
  const { page, box, type, methods, root, store } = await openBox();
  page.commands.showCreateFolderInput();
  await flushPromises();
  expect(box()?.value).toBe("新建文件夹");
  await type("x", "Escape");
  await flushPromises();
  expect([root.querySelectorAll("[role=row][data-index]").length, methods(), store.state.folder.fileListStatus]).toEqual([
    3,
    [],
    "normal",
  ]);
});

test("a new folder whose name can't be used was not made, and not renamed", async () => {
  const { page, type, methods } = await openBox();
  page.commands.showCreateFolderInput();
  await flushPromises();
  // The name breaks the same rule as for a file, but here the message speaks of creating, and no
  // call goes out.
  await type("a/b");
  expect(document.body.textContent).toContain("新建文件夹失败");
  expect(methods()).toEqual([]);
});

test("a folder is made once, however its name is confirmed; a failure is told", async () => {
  const { page, box, type, methods } = await openBox({
    refused: "createDirectory",
  });
  page.commands.showCreateFolderInput();
  await flushPromises();
  const field = box();
  // Not awaited: Enter is pressed at once and the blur follows before anything has settled. The
  // two ways of confirming must still lead to one `createDirectory`.
  void type("x");
  field?.dispatchEvent(new Event("blur"));
  await expect.poll(() => document.body.textContent).toContain("新建文件夹失败");
  expect([methods(), box()]).toEqual([["createDirectory"], null]);
});

const proposals = [
  { taken: [], want: "B" },
  { taken: ["B"], want: "B(2)" },
  { taken: ["B", "B(2)", "B(3)"], want: "B(4)" },
  { taken: ["B", "B(3)", "B(4)"], want: "B(5)" },
  { taken: ["B(2)"], want: "B" },
  { taken: ["B", "B(1)", "B(x)"], want: "B(2)" },
];
test.each(proposals)("beside $taken a new folder is called $want", ({ taken, want }) => {
  // Type 1 makes these folders; files of the same name would not count as taken.
  expect(getNewFolderName("B", taken.map((name) => ({ name, type: 1 })))).toBe(want); // prettier-ignore
});

test.each(["two", "all"])("%s files that are chosen while the server still gives one its name stay chosen", async (count) => {
  let finish = (): void => {};
  const { page, file, type } = await openBox({
    answer: (method) => (method.endsWith("rename") ? new Promise((resolve) => (finish = () => resolve(0))) : undefined),
  });
  page.selection.selectSingleFile(file("c3.txt"));
  page.commands.showRenameInput(file("c3.txt"));
  await nextTick();
  await type("d.txt");
  if (count === "all") await page.selection.toggleSelectAll();
  else page.selection.selectFilesSimple([file("a1.tar.gz"), file("b2")]);
  const chosen = page.selection.getSelectedFileIds();
  // The late answer must not bring the choice back to the renamed file.
  finish();
  await flushPromises();
  expect(page.selection.getSelectedFileIds()).toEqual(chosen);
});

test("a name that nobody has typed over is left alone, also when a colleague has changed it meanwhile", async () => {
  const { page, file, show, press, names, methods } = await openBox();
  page.commands.showRenameInput(file("c3.txt"));
  await nextTick();
  // The same file by its id, under a colleague's name. Sending the untouched "c3.txt" on Enter
  // would undo that change.
  show([rowIn("a1.tar.gz"), rowIn("b2", folderType), rowIn("new3.txt", { file_id: "id-c3.txt" })]);
  await nextTick();
  press("Enter");
  await flushPromises();
  expect([names()[2], methods()]).toEqual(["new3.txt", []]);
});

test("a file that has been scrolled out of view comes back to be named, and the list is never left waiting for a name", async () => {
  const { page, show, box, store, file, press } = await openBox();
  const rows = Array.from({ length: 300 }, (_one, n) => rowIn(`${n}.txt`));
  show(rows);
  await nextTick();
  page.selection.selectSingleFile(file("250.txt"));
  page.commands.showRenameInput(file("250.txt"));
  await expect.poll(() => box()?.value).toBe("250.txt");
  // Row 250 is gone from the list while its box is open, so the naming has to end without a key.
  show(rows.slice(0, 9));
  await nextTick();
  expect([box(), store.state.folder.fileListStatus]).toEqual([null, "normal"]);
  // With the box gone these keys reach the list, where they must neither choose all rows nor ask
  // to delete them.
  press("a", { ctrlKey: true }); // the rest of the word
  press("Delete");
  await flushPromises();
  expect([page.selection.getSelectedFileIds(), document.querySelector("[role=alertdialog]")]).toEqual([[], null]);
});

test("who goes on to another folder before a file can be named finds a list that takes clicks", async () => {
  const { page, file, enter, store } = await openBox();
  page.commands.fileOperationClick("rename", [file("c3.txt")]);
  // The folder changes before the rename has had time to open its box, so the row to be named is
  // no longer listed.
  enter("s_d2", [rowIn("d4.txt")]);
  await flushPromises();
  expect(store.state.folder.fileListStatus).toBe("normal");
});

test("the naming ends also when its row goes from view while somebody looks whether the file is open elsewhere", async () => {
  let finish = (): void => {};
  const { page, file, show, type, store } = await openBox({
    answer: (method) => (method.endsWith("Locked") ? new Promise((resolve) => (finish = () => resolve(false))) : undefined),
  });
  page.commands.showRenameInput(file("c3.txt"));
  await nextTick();
  // The box closes before the lock check is awaited, so the status doesn't depend on the row still
  // being there.
  await type("d.txt");
  show([rowIn("a1.tar.gz")]);
  await nextTick();
  finish();
  await flushPromises();
  expect(store.state.folder.fileListStatus).toBe("normal");
});

test.each([true, false])(
  "what follows F2 at once is typed into the name, before the server has told the right: %s",
  async (may) => {
    let tell = (): void => {};
    // An empty list of rights means that the member may not rename.
    const told = new Promise((resolve) => (tell = () => resolve(may ? undefined : [])));
    const { page, file, press, box, type, methods } = await openBox({
      answer: (method) => (method.endsWith("getFileRoleInfo") ? told : undefined),
    });
    page.selection.selectSingleFile(file("c3.txt"));
    press("F2");
    await flushPromises();
    expect(document.activeElement).toBe(box());
    // Pressed before the rights are known. It must act on the text in the box; the last
    // expectation checks that no deletion was asked about.
    press("Delete");
    tell();
    await flushPromises();
    // A refusal shows its message but leaves the box focused, so the rest of the typing can't fall
    // through to the list.
    expect([document.body.textContent?.includes("当前权限不可执行此操作"), document.activeElement]).toEqual([!may, box()]);
    await type("neu.txt");
    // Enter closes the box in both cases, yet a name is sent only if the member may rename.
    expect([box(), methods().includes("rename")]).toEqual([null, may]);
    expect(document.body.textContent).not.toContain("确认删除");
  },
);

test("the next new folder is named while the server still makes the one before", async () => {
  // Collects one finisher for each folder asked for, so both stay pending until the loop below
  // releases them.
  const made: Array<() => void> = [];
  const { press, box, type, asked, root } = await openBox({
    answer: (method, [name]) =>
      method.endsWith("createDirectory")
        ? new Promise((resolve) => made.push(() => resolve({ file_id: `id-${String(name)}` })))
        : undefined,
  });
  const shown = () => [...root.querySelectorAll("[role=row][data-index] [data-name]")].map((one) => one.getAttribute("title"));
  for (const name of ["新建文件夹", "x"]) {
    press("N", { ctrlKey: true, shiftKey: true });
    await nextTick();
    // The first folder isn't made yet, but its row already counts as taken, hence "(2)" for the
    // second.
    expect(box()?.value).toBe(name === "x" ? "新建文件夹(2)" : "新建文件夹");
    await type(name);
  }
  // The latest new folder stands first, ahead of the stored rows.
  expect(shown().slice(0, 2)).toEqual(["x", "新建文件夹"]);
  for (const finish of made) finish();
  await flushPromises();
  expect(asked.flatMap(([method, name]) => (method === "createDirectory" ? name : []))).toEqual(["新建文件夹", "x"]);
});
