/*
 * Checks the sync of a drive folder in both directions, with real files on disk and a test server
 * behind member.control. Both tests share one member and one space, and the second begins with
 * what the first has left, so their order counts. The first changes files on disk and compares
 * what served reads from the server. The second lets a colleague change things on the server,
 * calls hear, and looks at the disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { settle, shortTimes } from "@/node/service/drive/drive.fixture";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

let member: TestMember;
let spaceId: string;
let folder: string;

beforeAll(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  folder = join(member.folder, "资料");
  // Reading throws until the file is there, and waitFor tries again after each throw. So the
  // space's folder exists before the drive starts.
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
});
afterAll(() => member.close());

const at = (...names: string[]): string => join(folder, ...names);
const write = (path: string, text: string): void => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), text);
};

/** What the server has: the texts' sizes by their paths. */
async function served(): Promise<Record<string, number>> {
  const { control, vid } = member;
  const entries = await control.filesOf(vid, spaceId);
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  // Climbs from parent to parent until an id is not among the entries, which gives the empty start
  // of the path. For d.txt this joins "b", "c" and "d.txt" to "b/c/d.txt".
  const pathOf = (id: string): string => {
    const entry = byId.get(id);
    return entry ? join(pathOf(entry.parentId), entry.name) : "";
  };
  const found: Record<string, number> = {};
  // Folders, of kind 1, have no content to measure, so -1 marks them and can't be taken for an
  // empty file's 0.
  for (const { id, kind } of entries) found[pathOf(id)] = kind === 1 ? -1 : (await control.contentOf(id)).sizeBytes;
  return found;
}

test("what a member saves, edits, renames, moves and removes in the drive folder goes to the server", async () => {
  write("a.txt", "one");
  write("b/c/d.txt", "four");
  await settle(member);
  expect(await served()).toEqual({ "a.txt": 3, b: -1, "b/c": -1, "b/c/d.txt": 4 });

  write("a.txt", "seven..");
  renameSync(at("b"), at("e"));
  await settle(member);
  expect(await served()).toEqual({ "a.txt": 7, e: -1, "e/c": -1, "e/c/d.txt": 4 });

  renameSync(at("e/c/d.txt"), at("f.txt"));
  rmSync(at("a.txt"));
  await settle(member);
  expect(await served()).toEqual({ "a.txt": 7, e: -1, "e/c": -1, "f.txt": 4 });
});

/** As the shell does when it hears that somebody has changed the space. */
const hear = (): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);

const read = (path: string): string => readFileSync(at(path), "utf8");

test("kept files follow what colleagues do", async () => {
  const { control, colleague, vid } = member;
  write("plan.txt", "mine");
  write("other/notes.txt", "notes");
  await settle(member);
  // Ids are fetched before the colleague renames anything, since the lookup goes by name.
  const idOf = async (name: string) => (await control.filesOf(vid, spaceId)).find((entry) => entry.name === name)!.id;
  const [plan, notes, other] = [await idOf("plan.txt"), await idOf("notes.txt"), await idOf("other")];
  // New content, a renamed parent and a move into it all happen before hear, so the drive meets
  // them together.
  await control.putVersion(colleague, plan, Buffer.from("theirs"));
  await control.renameFile(colleague, other, "another");
  await control.moveFile(colleague, plan, spaceId, other);
  await hear();
  await settle(member);
  expect([read("another/plan.txt"), read("another/notes.txt")]).toEqual(["theirs", "notes"]);
  // The old folder must be gone, which shows that it was renamed and not made a second time.
  expect(existsSync(at("other"))).toBe(false);

  await control.removeFile(colleague, notes);
  await hear();
  await settle(member);
  expect(readdirSync(at("another"))).toEqual(["plan.txt"]);
  // A full comparison after the colleague's changes must find nothing to send: files that came
  // from the server are not to go back as the member's own changes.
  const before = await served();
  member.drive.compareAll();
  await settle(member);
  expect(await served()).toEqual(before);
});
