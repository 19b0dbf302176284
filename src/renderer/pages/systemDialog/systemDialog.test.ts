/*
 * Mounts the system dialog with a fake shell over a small disk in memory and collects the answers
 * it gives. Message boxes answer with the index of a button, file dialogs with a list of paths.
 * The fake does not close the dialog after an answer, so one test can collect several. Much of it
 * is about what must not be answered: late folders, mistyped paths, and files to be replaced
 * without a second word.
 */
import { flushPromises, mount } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { DialogAnswer, DialogQuestion, FileQuestion, FolderEntry } from "@/common/contract/systemDialog";
import { createI18n, i18nKey } from "@/renderer/i18n/i18n";
import type { DialogShell } from "@/renderer/pages/systemDialog/dialogShell";
import SystemDialog from "@/renderer/pages/systemDialog/SystemDialog.vue";

/**
 * A name without a dot is a folder, so "work" is one and "a.docx" is not.
 */
const entry = (name: string): FolderEntry => ({ name, isFolder: !name.includes("."), sizeBytes: 1, changedAtMs: 0 });
/**
 * Shared by all tests: whoever changes it has to put it back.
 */
const disk: Record<string, readonly string[]> = {
  "/home": ["photos", "work", "a.docx", "b.PDF", "c.txt", ".bashrc"],
  "/home/photos": ["cat.png"],
  "/home/work": [],
};

async function open(question: DialogQuestion, slow: Readonly<Record<string, Promise<void>>> = {}, language = "zh-CN") {
  const answers: DialogAnswer[] = [];
  const shell: DialogShell = {
    question: async () => question,
    ready: async () => {},
    list: async (path) => {
      // A folder named in slow answers only when its promise is done. For the others this waits
      // for nothing.
      await slow[path];
      const names = disk[path];
      if (!names) throw new Error("no such folder");
      // "/home" is the top here and has no parent, and "/home/work" can't be written to. Names
      // with a leading dot are left out of the list, though isThere still finds them.
      return {
        path,
        parent: path === "/home" ? "" : "/home",
        canWrite: path !== "/home/work",
        entries: names.filter((name) => !name.startsWith(".")).map(entry),
      };
    },
    // Splits at the last slash: "/home/.bashrc" is looked up as ".bashrc" in "/home". A folder
    // that the disk lacks gives false.
    isThere: async (path) => disk[path.slice(0, path.lastIndexOf("/"))]?.includes(path.slice(path.lastIndexOf("/") + 1)) ?? false,
    createFolder: async (folder, name) => `${folder}/${name}`,
    answer: async (answer) => void answers.push(answer),
  };
  const i18n = createI18n();
  // Has to be done before mounting, so that the first texts are already in the right language.
  await i18n.speak(language);
  const provide = { [i18nKey as symbol]: i18n };
  const page = mount(SystemDialog, { props: { question, shell }, attachTo: document.body, global: { provide } });
  await flushPromises();
  const click = async (text: string, type = "click", options = {}): Promise<void> => {
    // Takes the first button or row whose text begins so. If there is none, nothing is clicked,
    // and the expectations have to notice it.
    const found = page.findAll("button, li").find((element) => element.text().startsWith(text));
    await found?.trigger(type, options);
    await flushPromises();
  };
  return { page, answers, click };
}

/**
 * Opens one file from "/home". The tests spread it and change only what they are about.
 */
const files: FileQuestion = {
  kind: "files",
  title: "Nimbra",
  files: true,
  folders: false,
  multiple: false,
  canCreateFolders: false,
  buttonLabel: "打开",
  filters: [],
  folder: "/home",
  places: [],
};

test("leaving a message box means its last button, also when the first one is the default", async () => {
  const question = {
    kind: "message",
    title: "",
    type: "info",
    hasAppIcon: false,
    defaultId: 0,
    message: "?",
    detail: "",
  } as const;
  const { page, answers, click } = await open({ ...question, buttons: ["确定", "取消"] });
  expect(document.activeElement?.textContent).toBe("确定");
  await page.trigger("keydown", { key: "Escape" });
  await click("确定");
  // Escape gives 1, the index of the last button, and the click gives 0.
  expect(answers).toEqual([1, 0]);
});

test("a message from the local service is in the member's language, but for what it names", async () => {
  const detail = "部分文件尚未上传，仍保留在本机文件夹：{x}";
  const box = { kind: "message", title: "", type: "warning", hasAppIcon: false, defaultId: 0, message: "操作失败" } as const;
  // The value itself holds "{x}". It has to come out unchanged, neither filled in again nor
  // translated.
  const { page } = await open({ ...box, detail, values: { x: "/home/资料 {x}" }, buttons: ["确认"] }, {}, "en");
  expect(page.get("#detail").text()).toMatch(/^Some files .*: \/home\/资料 \{x\}$/);
});

test.each([
  {
    name: "a folder is entered where only files count",
    options: {},
    marks: ["photos"],
    next: "cat.png",
    want: ["/home/photos/cat.png"],
  },
  {
    name: "files and folders together",
    options: { folders: true, multiple: true },
    marks: ["work", "c.txt"],
    want: ["/home/work", "/home/c.txt"],
  },
  {
    name: "the nearest folder in place of one that this machine lacks",
    options: { folder: "/home/Documents/2026" },
    marks: ["c.txt"],
    want: ["/home/c.txt"],
  },
  {
    name: "the folder on view itself, to save there",
    options: { files: false, folders: true, canCreateFolders: true },
    marks: [],
    want: ["/home"],
  },
])("$name", async ({ options, marks, next, want }) => {
  const { answers, click } = await open({ ...files, ...options });
  // With Ctrl held, a second mark joins the first where several may be chosen.
  for (const mark of marks) await click(mark, "click", { ctrlKey: true });
  // With a folder marked where only files count, this button enters it and gives no answer yet.
  // The file inside is then marked and confirmed in a second round.
  await click("打开");
  if (next) {
    await click(next);
    await click("打开");
  }
  // Exactly one answer, so entering a folder on the way must not have sent one.
  expect(answers).toEqual([want]);
});

test("the typed path of a file leads to it", async () => {
  // Starts in an empty folder, so that c.txt can only come from the typed path.
  const { page, answers, click } = await open({ ...files, folder: "/home/work" });
  const field = page.get("input");
  for (const path of ["/home/none.txt", "/home/c.txt"]) {
    await field.setValue(path);
    await field.trigger("keydown", { key: "Enter" });
    await flushPromises();
    // The wrong path is reported, and the right one after it has to clear the report.
    expect(page.get("[role=status]").text()).toBe(path === "/home/c.txt" ? "" : "无法打开“/home/none.txt”");
  }
  await click("打开");
  expect(answers).toEqual([["/home/c.txt"]]);
});

test("a folder that answers late does not take the place of the one that was opened after it", async () => {
  let finish = (): void => {};
  // The list of photos is held back until finish is called, which happens after work was opened.
  const { page, click } = await open(files, { "/home/photos": new Promise((resolve) => (finish = resolve)) });
  await click("photos", "dblclick");
  await click("work", "dblclick");
  finish();
  await flushPromises();
  // The work folder is empty. Had the late answer won, the row of cat.png would be here.
  expect(page.findAll("li")).toHaveLength(0);
});

test("what can't be written to, or is gone, is not chosen for saving, and the member reads why", async () => {
  const { page, answers, click } = await open({
    ...files,
    files: false,
    folders: true,
    canCreateFolders: true,
    buttonLabel: "保存",
  });
  const says = () => page.get("[role=status]").text();
  await click("work");
  await click("保存");
  expect(says()).toBe("没有权限写入所选保存位置");
  await click("photos");
  // Kept aside to be put back below, since the disk is shared with the other tests.
  const { "/home/photos": photos } = disk;
  // The row is still on view when the folder goes, so the dialog has to notice it while saving and
  // not rely on its list.
  delete disk["/home/photos"];
  await click("保存");
  expect(says()).toBe("无法打开“/home/photos”");
  disk["/home/photos"] = photos!;
  // The same mark works again once the folder is back: the failure before has not blocked the
  // dialog.
  await click("保存");
  expect(answers).toEqual([["/home/photos"]]);
});

test("a file is replaced only after a second word, and gets the type's ending", async () => {
  const filters = [{ name: "Word", extensions: ["docx"] }];
  const { page, answers, click } = await open({ ...files, buttonLabel: "保存", filters, saveName: "a" });
  // The filter hides b.PDF and c.txt, but folders stay, as they are the way to other places.
  expect(page.findAll("li").map((row) => row.attributes("title"))).toEqual(["photos", "work", "a.docx"]);
  await click("保存");
  // A detail of 2 marks the second click of a double click. One begun on the save button could end
  // on the button that replaces, so it must not count.
  await click("替换", "click", { detail: 2 }); // of a double click
  expect(answers).toEqual([]);
  await click("替换");
  // The name "a" has become "a.docx", which exists, and that is why the question came up at all.
  expect(answers).toEqual([["/home/a.docx"]]);
});

test("a file that the list does not show is replaced no sooner", async () => {
  // The list leaves this file out, so only isThere can tell that it exists.
  const { answers, click } = await open({ ...files, buttonLabel: "保存", saveName: ".bashrc" });
  await click("保存");
  expect(answers).toEqual([]);
  await click("替换");
  expect(answers).toEqual([["/home/.bashrc"]]);
});

test("no folder is sent that the member has only come to: it is marked, or entered by its own row", async () => {
  const places = [{ name: "照片", path: "/home/photos" }];
  const { page, answers, click } = await open({ ...files, files: false, folders: true, places });
  // Tries both ways to confirm, the button and Enter in the list.
  const confirm = async () => {
    await click("打开");
    await page.get("[role=listbox]").trigger("keydown", { key: "Enter" });
  };
  // Four ways of arriving follow: the first folder, a place, the parent and a typed path. None of
  // them may count as a choice.
  await confirm();
  await click("照片");
  await confirm();
  await click("上一级");
  await confirm();
  await page.get("input").setValue("/home/work");
  await page.get("input").trigger("keydown", { key: "Enter" });
  await flushPromises();
  await confirm();
  expect(answers).toEqual([]);
  await click("上一级");
  // A double click on the row of the folder is a choice of it, so the button may now send the
  // folder on view.
  await click("work", "dblclick");
  await click("打开");
  expect(answers).toEqual([["/home/work"]]);
});

test("a mistyped folder leads to no other one that would then be chosen", async () => {
  const { page, answers, click } = await open({
    ...files,
    files: false,
    folders: true,
    canCreateFolders: true,
    folder: "/home/photos",
  });
  const field = page.get("input");
  await field.setValue("/home/phtos");
  await field.trigger("keydown", { key: "Enter" });
  await flushPromises();
  await click("打开");
  // The dialog stays in "/home/photos", and that is what it sends. Falling back to the nearest
  // existing folder, as for the first one, would have sent "/home".
  expect(answers).toEqual([["/home/photos"]]);
});
