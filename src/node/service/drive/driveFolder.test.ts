/*
 * Runs a whole test member with real folders and compares what the server holds with what lies on
 * disk. Each test changes one side or both, starts the drive, lets it settle and then looks at
 * names and sizes. The helpers that read and write files take paths below the space's folder, and
 * member and space are set up anew before each test.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { unpackCopies } from "@/node/model/db_model/user_domain_model/knownCopy";
import { servedIn, settle, shortTimes } from "@/node/service/drive/drive.fixture";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

const patience = { timeout: 20_000 };

let member: TestMember;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // Reading throws until the marker is there, which keeps `waitFor` trying, so no test begins
  // before the space's folder is ready.
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), patience);
});
afterEach(() => member.close());

const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};

test("a folder that the member has made where the server has one of that name is the same", async () => {
  const { control, colleague, drive } = member;
  const plans = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "theirs.txt", Buffer.from("theirs"), { folderId: plans });
  write("plans/mine.txt", "mine");
  await drive.start();
  await settle(member);
  // A folder is served as -1 and a file with its size in bytes. A single `plans` with both files
  // shows that the folders were joined.
  expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/mine.txt": 4, "plans/theirs.txt": 6 });
});

const read = (path: string): string => readFileSync(join(folder, path), "utf8");
const copies = async (): Promise<number> => unpackCopies(await member.tables.files.packCopies(spaceId)).length;
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;

test("a drive folder that is away and comes back has lost nothing, here or on the server", async () => {
  const { control, colleague, drive } = member;
  const root = dirname(member.folder);
  for (const name of ["kept", "stale", "edited", "deleted", "folder/inner"]) write(`${name}.txt`, name);
  await drive.start();
  await settle(member);
  // Five files and the folder around `inner.txt` make six.
  expect(await copies()).toBe(6);

  renameSync(root, `${root}-away`);
  await expect.poll(copies, patience).toBe(0); // another one has begun
  await control.putVersion(colleague, await idOf("stale.txt"), Buffer.from("theirs"));
  await control.removeFile(colleague, await idOf("deleted.txt"));
  await control.renameFile(colleague, await idOf("folder"), "renamed");
  // This edit goes to the folder that is away, while the server's changes above go on without it.
  writeFileSync(join(`${root}-away`, "Acme", "资料", "edited.txt"), "mine!");
  await member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  // The folder that took its place has to make way before the first can get its name back.
  renameSync(root, `${root}-between`);
  renameSync(`${root}-away`, root);
  // Six less `deleted.txt`, which the server has removed.
  await expect.poll(copies, patience).toBe(5);
  await settle(member);

  const names = { "kept.txt": 4, "stale.txt": 6, "edited.txt": 5, renamed: -1, "renamed/inner.txt": 12 };
  expect(await servedIn(member, spaceId)).toEqual(names);
  expect(readdirSync(folder, { recursive: true }).filter((name) => !String(name).endsWith(".Nimbra"))).toHaveLength(5);
  expect([read("stale.txt"), read("edited.txt"), read("renamed/inner.txt")]).toEqual(["theirs", "mine!", "folder/inner"]);
});
