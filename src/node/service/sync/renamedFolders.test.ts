/*
 * Renames, nests and exchanges folders on disk and checks that the server follows with the same
 * folders under new names instead of deleting and creating them. Ids are noted before the move and
 * looked up again after it, while the served sizes show that each folder has kept its own content.
 * Every case runs with the client at work, stopped, and cut off from the server.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { openTestMember } from "@/node/service/member.fixture";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
});
afterEach(() => member.close());

const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const move = (from: string, to: string): void => renameSync(join(folder, from), join(folder, to));
const read = (path: string): string => readFileSync(join(folder, path), "utf8");
/** The folders' names by what they were called at first. */
const namesOf = async (ids: Readonly<Record<string, string>>): Promise<Readonly<Record<string, string>>> => {
  // The search goes by id, so a folder that was deleted and made anew is not found and the lookup
  // throws. After `a` has become `a 2026`, the result holds `a 2026` under the key `a`.
  const entries = await member.control.filesOf(member.vid, spaceId);
  return Object.fromEntries(Object.entries(ids).map(([name, id]) => [name, entries.find((entry) => entry.id === id)!.name]));
};

/**
 * `names` gives the expected name of each original folder, and `served` the size of each path in
 * bytes, with -1 for a folder.
 */
type Case = {
  readonly what: string;
  readonly act: () => void;
  readonly names: Readonly<Record<string, string>>;
  readonly served: Readonly<Record<string, number>>;
};
const cases: readonly Case[] = [
  {
    what: "renamed, with a new one in its place",
    // `a/x` exists before and after, but as two files: the old one, 1 byte, has to go along to `a
    // 2026`, and the 8 bytes of `new text` belong to the new folder.
    act: () => {
      move("a", "a 2026");
      write("a/x", "new text");
      write("a/in/z", "new");
    },
    names: { a: "a 2026", b: "b" },
    served: {
      "a 2026": -1,
      "a 2026/x": 1,
      "a 2026/in": -1,
      "a 2026/in/y": 1,
      a: -1,
      "a/x": 8,
      "a/in": -1,
      "a/in/z": 3,
      b: -1,
      "b/x": 2,
    },
  },
  {
    what: "moved into a new one of its name",
    // A folder cannot be moved into itself, hence the detour by `tmp`. The moved folder ends up
    // with its old name in a new parent, so the name alone does not tell the two apart.
    act: () => {
      move("a", "tmp");
      mkdirSync(join(folder, "a"));
      move("tmp", "a/a");
    },
    names: { a: "a", b: "b" },
    served: { a: -1, "a/a": -1, "a/a/x": 1, "a/a/in": -1, "a/a/in/y": 1, b: -1, "b/x": 2 },
  },
  {
    what: "renamed after another one that has left the name",
    // `b` has to leave first, as the rename of `a` would fail on a folder that is not empty. The
    // server meets the same order: the name `b` is taken until its owner has moved.
    act: () => {
      move("b", "c");
      move("a", "b");
    },
    names: { a: "b", b: "c" },
    served: { b: -1, "b/x": 1, "b/in": -1, "b/in/y": 1, c: -1, "c/x": 2 },
  },
  {
    what: "exchanged for another one",
    // Here no order of two renames works, because each folder wants the name that the other one
    // holds. The `tmp` step may be over before the client looks.
    act: () => {
      move("a", "tmp");
      move("b", "a");
      move("tmp", "b");
    },
    names: { a: "b", b: "a" },
    served: { b: -1, "b/x": 1, "b/in": -1, "b/in/y": 1, a: -1, "a/x": 2 },
  },
];
const moments = ["while the program runs", "while it is closed", "without a line"] as const;
test.each(cases.flatMap((one) => moments.map((moment) => ({ ...one, moment }))))(
  "a folder that is $what $moment stays the same",
  async ({ act, names, served, moment }) => {
    const { control, drive } = member;
    write("a/x", "1");
    write("a/in/y", "1");
    write("b/x", "22");
    await settle(member);
    // Names that occur twice, such as `x`, overwrite each other here, which does no harm as only
    // `a` and `b` are read.
    const ids = Object.fromEntries((await control.filesOf(member.vid, spaceId)).map(({ name, id }) => [name, id]));
    if (moment === "while it is closed") await drive.stop();
    if (moment === "without a line") await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
    act();
    // The line comes back only after the client has begun to work on the move, so that it really
    // meets the cut.
    if (moment === "without a line") await vi.waitFor(() => expect(drive.isIdle).toBe(false));
    await control.behave();
    // Called at every moment, also when the drive was never stopped, so a second start must do no
    // harm.
    await drive.start();
    await settle(member);
    expect(await namesOf({ a: ids["a"]!, b: ids["b"]! })).toEqual(names);
    expect(await servedIn(member, spaceId)).toEqual(served);
  },
);

test("a folder whose new name is refused comes back, and what was made in its place stays beside it", async () => {
  const { boxes, control } = member;
  write("a/x", "1");
  await settle(member);
  // The refusal is limited to renames, so that uploads and new folders still get through.
  await control.misbehave({
    peer: "drive",
    name: "disk/newfilemgr",
    func: Func.kFileRename,
    misdeed: { kind: "ret", ret: DriveResult.notAllowed },
  });
  move("a", "b");
  write("a/x", "new text");
  await settle(member);
  expect(read("a/x")).toBe("1");
  // The refused folder is back as `a` with its 1 byte, and the folder made meanwhile has given way
  // to `a(1)` with the 8 bytes of `new text`.
  expect(await servedIn(member, spaceId)).toEqual({ a: -1, "a/x": 1, "a(1)": -1, "a(1)/x": 8 });
  expect(boxes).toHaveLength(1);
  rmSync(join(folder, "a(1)"), { recursive: true });
});
