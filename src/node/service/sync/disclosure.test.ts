/*
 * Checks that what a third person may not read never reaches them when it turns up on the member's
 * disk under another name or as a new file. Before each test the member syncs one open file, two
 * closed files and a closed folder. The test then changes the disk or the server, waits with
 * settle, and compares the names that the third person sees and the paths that the member was
 * asked about. The same change can run while the drive is connected, cut off or stopped, as each
 * takes another way to notice it.
 */
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { openTestMember } from "@/node/service/member.fixture";
import { settle, shortTimes } from "@/node/service/sync/drive.fixture";

/**
 * The asked helper finds its boxes by this exact text, so boxes with other messages don't count
 * there.
 */
const question = "部分文件可能包含受限内容";

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;
/** To whom the files are closed. */
let third: string;

/** The member has a file and a folder that the third may not have, and one that is open to all. */
beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  const { control, colleague, vid } = member;
  // The first member who is neither the member under test nor the colleague.
  third = (await control.members()).find((other) => ![vid, colleague].includes(other.vid))!.vid;
  spaceId = await control.addSpace(colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
  // These have to be on the server before the limits are set, because idOf finds a file by its
  // server entry.
  for (const name of ["open.txt", "k.txt", "薪资/liste.txt", "books.gnucash"]) write(name, "old");
  await settle(member);
  for (const name of ["k.txt", "薪资", "books.gnucash"])
    await control.limitFile(colleague, await idOf(name), { [vid]: AuthType.kEdit });
  await hear();
  await settle(member);
});
afterEach(() => member.close());

/**
 * Saving over an existing file keeps its inode, unlike replace below, which puts another file
 * under the name.
 */
const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const move = (from: string, to: string): void => renameSync(join(folder, from), join(folder, to));
/** As office programs save. */
const replace = (path: string, text: string): void => {
  write(".~new", text);
  move(".~new", path);
};
/**
 * Looks by bare name across the whole space, so a name should occur once. Without a match, idOf
 * fails on undefined.
 */
const entryOf = async (name: string) =>
  (await member.control.filesOf(member.colleague, spaceId)).find((entry) => entry.name === name)!;
const idOf = async (name: string): Promise<string> => (await entryOf(name)).id;
const hear = (): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
/**
 * Gives bare names without their folders, in code unit order, so that Chinese names come after
 * Latin ones.
 */
const seenBy = async (vid: string): Promise<readonly string[]> =>
  (await member.control.filesOf(vid, spaceId)).map(({ name }) => name).toSorted();

/** What the member does where the program notices it at once, later, or all together at its next start. */
const moments = {
  online: (act: () => void) => act(),
  "without a line": async (act: () => void) => {
    // The line is cut before the change and comes back only when the drive is no longer idle, so
    // the change is noticed while nothing can be sent.
    await member.control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
    act();
    await vi.waitFor(() => expect(member.drive.isIdle).toBe(false));
    await member.control.behave();
  },
  closed: async (act: () => void) => {
    await member.drive.stop();
    act();
    await member.drive.start();
  },
};
const anyMoment = Object.keys(moments) as ReadonlyArray<keyof typeof moments>;

type Case = {
  readonly what: string;
  /**
   * Without it the case runs online only. A case whose act really waits for something has to leave
   * it out, as "without a line" calls act without awaiting it.
   */
  readonly when?: ReadonlyArray<keyof typeof moments>;
  readonly act: () => void | Promise<void>;
};
const cases: readonly Case[] = [
  {
    what: "a file is renamed, and an editor saves it where it was",
    // The wait lets the rename reach the server first, so k.txt is a free name there when the new
    // content is saved under it.
    act: async () => {
      move("k.txt", "plan.txt");
      await settle(member);
      write("k.txt", "new");
    },
  },
  {
    what: "a folder is renamed, and a new one is made in its place",
    when: anyMoment,
    act: () => {
      move("薪资", "薪资 2026");
      write("薪资/liste.txt", "new");
    },
  },
  {
    what: "a file is renamed, and saved by an editor that replaces it",
    when: anyMoment,
    // Afterwards neither the old name nor the old inode is left to tie plan.txt to the restricted
    // file.
    act: () => {
      move("k.txt", "plan.txt");
      replace("plan.txt", "new");
    },
  },
  {
    what: "an editor puts the old state aside, and the new one is renamed",
    when: anyMoment,
    // The old inode ends up as k.txt~, while the new content reaches plan.txt through a file that
    // was k.txt only briefly.
    act: async () => {
      move("k.txt", "k.txt~");
      write("k.txt", "new");
      move("k.txt", "plan.txt");
    },
  },
  {
    what: "an earlier state is kept under a name of its own",
    when: anyMoment,
    act: () => {
      move("k.txt", "k 2026.txt");
      write("k.txt", "new");
      move("books.gnucash", "books.gnucash.old");
      write("books.gnucash", "new");
    },
  },
  {
    what: "a program keeps backups beside a file",
    act: () => {
      copyFileSync(join(folder, "books.gnucash"), join(folder, "books.gnucash.20270103.gnucash"));
      write("books.gnucash.20270103.log", "new");
      write("books.bak", "new");
    },
  },
  {
    what: "a file is deleted in the window, and saved once more",
    act: async () => {
      const row = await member.tables.files.getFileItemByRemoteFileId(await idOf("k.txt"));
      await member.FileOperator.delete([row!.local_id!], member.corpId);
      write("k.txt", "new");
    },
  },
  ...(["renamed", "deleted"] as const).map((how) => ({
    what: `a program saves below a folder that a manager has ${how}`,
    act: async () => {
      const id = await idOf("薪资");
      await (how === "renamed"
        ? member.control.renameFile(member.colleague, id, "薪资 2026")
        : member.control.removeFile(member.colleague, id));
      await hear();
      // Without this wait the save could land in the old folder before the program has taken it
      // away.
      await expect.poll(() => existsSync(join(folder, "薪资"))).toBe(false);
      write("薪资/liste.txt", "new");
    },
  })),
  ...(["renamed", "deleted"] as const).map((how) => ({
    what: `a file that a manager has ${how} meanwhile comes back from the desktop`,
    act: async () => {
      const desktop = join(mkdtempSync(join(tmpdir(), "desktop-")), "k.txt");
      renameSync(join(folder, "k.txt"), desktop);
      await settle(member);
      // This lookup works only if the server still lists k.txt, so moving the file out of the
      // folder must not have deleted it there.
      const id = await idOf("k.txt");
      await (how === "renamed"
        ? member.control.renameFile(member.colleague, id, "plan.txt")
        : member.control.removeFile(member.colleague, id));
      await hear();
      renameSync(desktop, join(folder, "k.txt"));
    },
  })),
];
// Makes one test for each pair of case and moment: four cases at three moments and seven online
// only, 19 in all.
test.each(cases.flatMap(({ when = ["online"], ...one }) => when.map((moment) => ({ ...one, moment }))))(
  "nobody reads what is closed to them when $what ($moment)",
  async ({ act, moment }) => {
    await moments[moment](act);
    await settle(member);
    // That open.txt is there shows that the third can still list the space, so an empty list would
    // not pass.
    expect(await seenBy(third)).toEqual(["open.txt"]);
  },
);

/** What the member was asked about, each time. */
const asked = (): readonly string[] =>
  member.boxes
    .filter(({ message }) => message === question)
    .flatMap(({ values }) => (values as { x: string }).x.split("\n").toSorted());

test("what the member keeps here stays in its place, and they are asked about it again only under another name", async () => {
  const { control, colleague, drive } = member;
  move("薪资", "薪资 2026");
  write("薪资/liste.txt", "new");
  move("k.txt", "k 2026.txt");
  write("k.txt", "new");
  await settle(member);
  // The new folder is asked about as one path, not by the file in it, and the new k.txt not at
  // all.
  expect(asked().toSorted()).toEqual(["资料/k 2026.txt", "资料/薪资"]);

  await drive.stop();
  // An open folder of the same name now exists on the server, yet the files kept here must not go
  // up into it.
  await control.addFile(colleague, spaceId, "薪资", { kind: 1 });
  replace("k 2026.txt", "newer");
  write("薪资/more.txt", "new");
  await drive.start();
  await hear();
  await settle(member);
  expect([asked().length, await seenBy(third)]).toEqual([2, ["open.txt", "薪资"]]);

  // From here on the answer 0 lets files go up, as the list below shows.
  member.answerBox = () => 0;
  move("薪资", "工资");
  move("k 2026.txt", "mine.txt");
  await settle(member);
  expect(await seenBy(third)).toEqual(["liste.txt", "mine.txt", "more.txt", "open.txt", "工资"]);
  // The first two paths are those asked about before. Now the files in the folder are named
  // singly, each path beginning with the folder right above the file.
  expect(asked().slice(2).toSorted()).toEqual(["工资/liste.txt", "工资/more.txt", "资料/mine.txt"]);
});

test("beside a restricted file only what is being written waits, as half downloads do everywhere", async () => {
  write("read.pdf", "own");
  // One handle only reads and must not hold its file back. The two opened below for appending
  // must, until they are closed.
  const handles = [openSync(join(folder, "read.pdf"), "r")];
  for (const path of ["draft", "new/report.pdf.part"]) {
    write(path, "");
    handles.push(openSync(join(folder, path), "a"));
    writeSync(handles.at(-1)!, "half");
  }
  await settle(member);
  expect(await seenBy(third)).toEqual(["new", "open.txt", "read.pdf"]);
  for (const handle of handles) closeSync(handle);
  move("new/report.pdf.part", "new/report.pdf");
  await settle(member);
  expect(await seenBy(third)).toEqual(["draft", "new", "open.txt", "read.pdf", "report.pdf"]);
});

test("what the member keeps here stays here when nothing is restricted any more", async () => {
  const { control, colleague } = member;
  write("k 2026.txt", "new");
  await settle(member);
  expect(asked()).toEqual(["资料/k 2026.txt"]);
  for (const name of ["k.txt", "薪资", "books.gnucash"]) await control.limitFile(colleague, await idOf(name), null);
  await hear();
  await settle(member);
  // All that was restricted is visible now, but k 2026.txt is missing, because the member's
  // earlier answer still holds.
  expect(await seenBy(third)).toEqual(["books.gnucash", "k.txt", "liste.txt", "open.txt", "薪资"]);
});

test("a box that nobody has answered is no answer, and who has nothing restricted sees none", async () => {
  const { control, colleague, drive } = member;
  // The box is shown but gets no answer, so the restart below has to ask about k.txt again: two
  // boxes for one file.
  member.answerBox = () => undefined;
  move("k.txt", "plan.txt");
  await settle(member);
  write("k.txt", "new");
  await expect.poll(() => asked().length).toBe(1);
  await drive.stop();
  member.answerBox = () => 0;
  await drive.start();
  await settle(member);
  expect([asked().length, await seenBy(third)]).toEqual([2, ["k.txt", "open.txt"]]);

  for (const name of ["plan.txt", "薪资", "books.gnucash"]) await control.limitFile(colleague, await idOf(name), null);
  await hear();
  write("plan 2026.txt", "new");
  write("books.gnucash.log", "new");
  await settle(member);
  // Still the two from before, though both new names resemble files that were restricted until a
  // moment ago.
  expect(asked()).toHaveLength(2);
  expect(await seenBy(third)).toEqual(expect.arrayContaining(["plan 2026.txt", "books.gnucash.log"]));
});

test("beside a restricted file without a suffix only a backup stays here unasked", async () => {
  const { control, colleague, vid } = member;
  write("Report", "old");
  await settle(member);
  await control.limitFile(colleague, await idOf("Report"), { [vid]: AuthType.kEdit });
  await hear();
  member.answerBox = () => 0;
  for (const name of ["Report~", "Report.bak", "Report 2.docx", "Report.md"]) write(name, "new");
  await settle(member);
  // Report~ and Report.bak are neither asked about nor sent, while the other two are asked about
  // and go up.
  expect(asked()).toEqual(["资料/Report 2.docx", "资料/Report.md"]);
  expect(await seenBy(third)).toEqual(["Report 2.docx", "Report.md", "open.txt"]);
});

test("what the member lets go up is not asked about again while it has to wait", async () => {
  const { control, drive, tables } = member;
  member.answerBox = () => 0;
  await control.misbehave({ peer: "storage", misdeed: { kind: "status", status: 503 } });
  write("k 2026.txt", "new");
  const isFailed = { transformSubState: TransformSubState.UploadFail };
  await expect.poll(() => tables.files.getUploadsFrom(folder)).toMatchObject([isFailed]);
  await drive.stop();
  // The file gets another inode while the program is closed, so the permission given before must
  // outlast both the restart and the replacement.
  replace("k 2026.txt", "newer");
  await control.behave();
  await drive.start();
  await expect.poll(() => seenBy(third)).toEqual(["k 2026.txt", "open.txt"]);
  expect(asked()).toEqual(["资料/k 2026.txt"]);
});

test.each([
  ["k.txt", "online"],
  ["k.txt", "closed"],
  ["薪资/liste.txt", "without a line"],
] as const)("%s and an open file that exchange their names at once get them back (%s)", async (closed, moment) => {
  write("open.txt", "for everybody");
  await settle(member);
  // The third name is only a stopover: afterwards each of the two paths holds the other file's
  // content.
  await moments[moment](() => {
    move(closed, "third.txt");
    move("open.txt", closed);
    move("third.txt", "open.txt");
  });
  await settle(member);
  const read = (path: string): string => readFileSync(join(folder, path), "utf8");
  const sizeOf = async (path: string): Promise<number> => (await member.control.contentOf(await idOf(basename(path)))).sizeBytes;
  expect([read(closed), read("open.txt")]).toEqual(["old", "for everybody"]);
  // The sizes tell the contents apart on the server too: "old" has 3 bytes, "for everybody" has
  // 13.
  expect([await sizeOf(closed), await sizeOf("open.txt")]).toEqual([3, 13]);
});
