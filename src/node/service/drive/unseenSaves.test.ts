/*
 * Changes files in a synced folder and checks on the test server that the right content arrives.
 * Each test gets a fresh member with its own space and folder, and `served` gives the MD5 of what
 * the server holds under a name. Uploads run in the background, so the tests wait by polling or
 * with `settle`; without such a wait an assertion would look at an earlier state. Failures are
 * staged with `misbehave` and ended with `behave`, and the order of these calls around the file
 * changes is what each case is about.
 */
import { readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { settle, shortTimes } from "@/node/service/drive/drive.fixture";
import { ExtendedAttributeHelper } from "@/node/service/fs/ExtendedAttributeHelper";
import { openTestMember } from "@/node/service/room/member.fixture";

const patience = { timeout: 20_000 };
vi.setConfig({ testTimeout: 100_000 });

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // `readFileSync` throws while the file is missing, which makes `waitFor` try again; the drive
  // starts only once the space's folder holds this file.
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), patience);
  await member.drive.start();
  await settle(member);
});
afterEach(() => member.close());

const served = async (name: string): Promise<string | undefined> => {
  const { control, vid } = member;
  // A name that the server doesn't list yet gives undefined and no error, so a poll simply goes on
  // waiting.
  const entry = (await control.filesOf(vid, spaceId)).find((one) => one.name === name);
  return entry && (await control.contentOf(entry.id)).md5;
};
const digests = { old: "149603e6c03516362a8da23f624db945", new: "22af645d1859cb5ca6da0c484f1f37ea" };

/** As tools do that put times back. */
function writeWithOldTime(path: string, text: string): void {
  // The times are read before the write, which would change them. "old" and "new" have three bytes
  // each, so neither size nor mtime tells of the edit.
  const { atime, mtime } = statSync(path);
  writeFileSync(path, text);
  utimesSync(path, atime, mtime);
}

test("an edit just after an upload goes up by itself though it keeps size and time", async () => {
  const path = join(folder, "plan");
  writeFileSync(path, "old");
  utimesSync(path, 1_000, 1_000);
  await expect.poll(() => served("plan"), patience).toBe(digests.old);
  // Content on the server is not the end of it: the edit waits until the file carries its id in an
  // extended attribute.
  await expect.poll(() => ExtendedAttributeHelper.getEaFileId(path), { interval: 5, ...patience }).not.toBe("");
  await delay(20); // the second mark
  writeWithOldTime(path, "new");
  await expect.poll(() => served("plan"), patience).toBe(digests.new);
});

test("a document keeps its name, id and history on the server though an office program takes its time to save it", async () => {
  const { control, vid } = member;
  const [path, draft] = [join(folder, "plan.docx"), join(folder, "1234ABCD.tmp")];
  writeFileSync(path, "old");
  await settle(member);
  const [before] = await control.filesOf(vid, spaceId);
  // The name is missing from the folder for a whole `settle`, yet the entry must not be made anew:
  // its id is compared at the end.
  renameSync(path, draft);
  await settle(member);
  writeFileSync(path, "new");
  rmSync(draft);
  await settle(member);
  expect(await served("plan.docx")).toBe(digests.new);
  expect(await control.filesOf(vid, spaceId)).toMatchObject([{ id: before!.id, name: "plan.docx" }]);
});

test("a stopped upload goes up when its file is saved again, though the program is at work there, and not for the program's own marks", async () => {
  const { control, local, tables, MissionManager: missions } = member;
  const path = join(folder, "plan");
  // With storage cut the upload can't finish, so its row stays in the table and can be stopped by
  // its `local_id`.
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  writeFileSync(path, "old");
  await expect.poll(() => tables.files.getUploadsFrom(folder), patience).toHaveLength(1);
  const [row] = await tables.files.getUploadsFrom(folder);
  await missions.stop([row!.local_id!]);
  await control.behave();

  local.disk.whiteList.addFileToWhiteList(path);
  await local.disk.markCopy(path, row!);
  // Ten white list periods give an upload that was wrongly set off by the mark time to show
  // itself.
  await delay(10 * shortTimes.whiteListMs);
  expect(await tables.files.getUploadsFrom(folder)).toMatchObject([{ transformSubState: TransformSubState.UploadPause }]);

  local.disk.whiteList.addFileToWhiteList(folder);
  writeFileSync(path, "new");
  await expect.poll(() => served("plan"), patience).toBe(digests.new);
});

test("a file that was saved while the server was away goes up, though the program was started again before the server was back", async () => {
  const { control, drive, tables } = member;
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  writeFileSync(join(folder, "plan"), "old");
  const failed = { transformSubState: TransformSubState.UploadFail };
  await expect.poll(() => tables.files.getUploadsFrom(folder), patience).toMatchObject([failed]);
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  await drive.stop();
  await drive.start();
  // The server is still cut during these three retry periods, so the upload has to outlast failed
  // tries after the restart too.
  await delay(3 * shortTimes.retryMs);
  await control.behave();
  await expect.poll(() => served("plan"), patience).toBe(digests.old);
});
