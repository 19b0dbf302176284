/*
 * Runs the upload and paste actions of a page against a service that answers from a list of rows
 * and a table of answers. A test starts an action, presses a button of the dialog where one is
 * due, and then compares the calls that change something, in their order. Questions to the service
 * are left out of that comparison.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { FileRow } from "@/common/contract/fileRow";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import { fileOf, openOperations } from "@/renderer/files/operations/operations.fixture";

type Answers = Readonly<Record<string, unknown>>;

/** The folder "s_d1" with these rows, and a disk of which the service knows what `answers` says. */
async function openFolder(there: readonly FileRow[], answers: Answers = {}) {
  const opened = await openOperations([], {
    answer(method, args) {
      // Methods come as "FileManager.getNamesakes"; the part after the dot is looked up. A name
      // without an answer yields undefined.
      const [, name = ""] = method.split(".");
      // An upload with taken names throws before it asks unless it gets a moment.
      if (name === "getMoment") return { atMs: 1, change: 1 };
      if (name !== "getNamesakes") return answers[name];
      const [folderId, names] = args as [string, readonly string[]];
      // Names are compared without regard to case, so "/home/1.txt" finds "1.TXT" and the page has
      // to choose among what comes back.
      const wanted = names.map((one) => one.toLowerCase());
      return folderId === "s_d1" ? there.filter((row) => wanted.includes(row.name.toLowerCase())) : [];
    },
  });
  // Tied to the start of the name: "uploadByFileItemIds" counts as a change,
  // "checkUploadFilesIsOverlimit" does not.
  const changing = /^(?:upload|newUpload|updateUpload|replace|delete|copy|move|cut)/;
  return {
    ...opened,
    // Keeps the first argument only, so the expected lists say nothing of the place that is passed
    // along.
    changes: () =>
      opened.asked.flatMap(([method, ...args]) => {
        const [, name = ""] = method.split(".");
        return changing.test(name) ? [[name, args[0]]] : [];
      }),
    text: () => document.body.textContent,
    choose: async (button: string) => {
      // The dialog is loaded on demand, hence the wait for its text before a button can be
      // pressed.
      await expect.poll(() => document.body.textContent).toContain("同名文件");
      opened.press(button);
      await flushPromises();
    },
  };
}
const at = (name: string, fields?: Partial<FileRow>): FileRow =>
  storedRow(name, { space_id: "s", father_id: "s_d1", store_id: `store-${name}`, ...fields });
const folder = { file_type: 1, store_id: "" };

test("what has the name and the kind of a new file is replaced; all else goes up beside it", async () => {
  // "4.txt" is paired first, by its exact spelling, and leaves "4.TXT" alone; "1.TXT" follows once
  // case is ignored. "2.txt" here is a folder, so the file of that name goes up beside it, as does
  // "/other/1.txt", whose match is already taken.
  const there = [at("1.TXT"), at("2.txt", folder), at("3", folder), at("4.txt"), at("4.TXT", { file_id: "other", local_id: 40 })];
  const { page, changes, choose, text } = await openFolder(there, { getFolderPaths: ["/home/3"] });
  const done = page.actions.handleFileUpload([
    "/home/1.txt",
    "/home/2.txt",
    "/home/3",
    "/home/4.txt",
    "/home/5.txt",
    "/other/1.txt",
  ]);
  await expect.poll(text).toContain("原文件夹会被移动到回收站");
  await choose("替换");
  await done;
  expect(changes()).toEqual([
    [
      "updateUploadMission",
      [
        { fileItemId: 4, filePath: "/home/4.txt", replacedStoreId: "store-4.txt" },
        { fileItemId: 1, filePath: "/home/1.txt", replacedStoreId: "store-1.TXT" },
      ],
    ],
    ["uploadByFileItemIds", [4, 1]],
    ["upload", ["/home/2.txt", "/home/5.txt", "/other/1.txt"]],
    ["replaceFolder", "id-3"],
  ]);
});

test.each([
  { button: "保留两者", changed: [["upload", ["/home/1.txt"]]] },
  { button: "取消", changed: [] },
])("the member decides about taken names: $button", async ({ button, changed }) => {
  const { page, changes, choose, onView } = await openFolder([at("1.txt")]);
  const done = page.actions.handleFileUpload(["/home/1.txt"]);
  onView.folderId = "s_d2"; // another window has led on meanwhile
  await choose(button);
  await done;
  expect(changes()).toEqual(changed);
});

test("a folder stays when what goes up lies in its copy here, and the copy itself stays where it is", async () => {
  // "/drive/1/1" has the name of folder "1" but lies in its local copy, so the pair is dropped.
  // "/drive/2.txt" is itself a local copy and is left out. No pair remains, so no question comes
  // up and the call can be awaited directly.
  const there = [at("1", folder), at("2.txt")];
  const { page, changes } = await openFolder(there, {
    getFolderPaths: ["/drive/1/1"],
    getLocalPaths: ["/drive/1", "/drive/2.txt"],
    getLocalPathByFileRemoteId: "/drive/1",
  });
  await page.actions.handleFileUpload(["/drive/1/1", "/drive/2.txt"]);
  expect(changes()).toEqual([["upload", ["/drive/1/1"]]]);
});

/**
 * `says` is what the member reads, `sent` what goes up all the same. In the last case the chosen
 * "/a" is not too large itself, only a file within it, so the folder is still sent.
 */
const limits = [
  { name: "too many", paths: ["/a", "/b"], answers: { checkUploadFilesIsOverlimit: true }, says: "2000 个文件", sent: [] },
  { name: "one too large", paths: ["/a"], answers: { getTooLargePaths: ["/a"] }, says: "10GB", sent: [] },
  {
    name: "one among others",
    paths: ["/a", "/b"],
    answers: { getTooLargePaths: ["/a"] },
    says: "10GB",
    sent: [["upload", ["/b"]]],
  },
  {
    name: "one in a folder",
    paths: ["/a"],
    answers: { getTooLargePaths: ["/a/film.mp4"] },
    says: "film.mp4",
    sent: [["upload", ["/a"]]],
  },
];
test.each(limits)("limits hold for every upload: $name", async ({ paths, answers, says, sent }) => {
  const { page, changes, text } = await openFolder([], answers);
  // Not awaited, because a refusal waits for its alert to be closed and nobody closes it here.
  void page.actions.handleFileUpload(paths);
  await flushPromises();
  expect(text()).toContain(says);
  expect(changes()).toEqual(sent);
});

test("files that are pasted or moved replace their like, and never a folder that holds them", async () => {
  // The chain of ids puts "id-3b" inside "id-3", the folder of the same name at the destination.
  // Replacing that one would take away the very thing being copied.
  const from = { father_id: "s_d9", relativeIds: "s_d1!id-3!id-3b" };
  const files = [fileOf("1.txt", from), fileOf("2.txt", from), fileOf("3", { ...from, ...folder, file_id: "id-3b" })];
  const request = { id: files.map(({ id }) => id), file: files, dest_id: "s_d1", spaceId: "s" };
  const { page, changes, choose } = await openFolder([at("1.txt", { file_id: "there" }), at("3", folder)]);
  const copied = page.actions.pasteOrMoveFile(request, true);
  await choose("替换");
  expect(await copied).toBe(true);
  const moved = page.actions.pasteOrMoveFile(request);
  await choose("保留两者");
  expect(await moved).toBe(true);
  const cancelled = page.actions.pasteOrMoveFile(request);
  await choose("取消");
  expect(await cancelled).toBe(false);
  // Replacing splits the files into two calls, and "id-3b" is among those that go beside. Keeping
  // both needs one call, and cancelling adds none.
  expect(changes()).toEqual([
    ["copy", ["id-2.txt", "id-3b"]],
    ["copyReplace", ["id-1.txt"]],
    ["move", ["id-1.txt", "id-2.txt", "id-3b"]],
  ]);
});
