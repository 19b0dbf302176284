import { createHash } from "node:crypto";
import {
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { findTransfers, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openTestMember } from "@/node/service/member.fixture";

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
  await settle(member);
});
afterEach(() => member.close());

const served = async (name: string): Promise<string | undefined> => {
  const { control, vid } = member;
  const entry = (await control.filesOf(vid, spaceId)).find((one) => one.name === name);
  return entry && (await control.contentOf(entry.id)).md5;
};
const digestOf = (text: string): string => createHash("md5").update(text).digest("hex");
const namesIn = (path: string): readonly string[] => readdirSync(path).filter((name) => name !== ".Nimbra");
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((one) => one.name === name)!.id;

/** As tools do that put times back. */
function writeWithOldTime(path: string, text: string): void {
  const { atime, mtime } = statSync(path);
  writeFileSync(path, text);
  utimesSync(path, atime, mtime);
}

test("an edit just after an upload goes up by itself though it keeps size and time", async () => {
  const path = join(folder, "plan");
  const marked = vi.spyOn(member.local.disk.whiteList, "noteMarked");
  writeFileSync(path, "old");
  utimesSync(path, 1_000, 1_000);
  await vi.waitFor(() => expect(marked).toHaveBeenCalled(), { interval: 5 });
  writeWithOldTime(path, "new");
  await expect.poll(() => served("plan")).toBe(digestOf("new"));
});

test("an edit that keeps size and time goes up though the file is renamed at once", async () => {
  const [path, renamed] = [join(folder, "plan"), join(folder, "other")];
  writeFileSync(path, "old");
  utimesSync(path, 1_000, 1_000);
  await settle(member);
  writeWithOldTime(path, "new");
  renameSync(path, renamed);
  await expect.poll(() => served("other")).toBe(digestOf("new"));
});

test("an edit that keeps size and time goes up though the program lets go of the drive folder in the same moment", async () => {
  const path = join(folder, "plan");
  writeFileSync(path, "old");
  utimesSync(path, 1_000, 1_000);
  await settle(member);
  writeWithOldTime(path, "new");
  await member.drive.stop();
  await member.drive.start();
  await expect.poll(() => served("plan")).toBe(digestOf("new"));
});

test("a document keeps its name, id and history on the server though an office program takes its time to save it", async () => {
  const { control, vid } = member;
  const [path, draft] = [join(folder, "plan.docx"), join(folder, "1234ABCD.tmp")];
  writeFileSync(path, "old");
  await settle(member);
  const [before] = await control.filesOf(vid, spaceId);
  renameSync(path, draft);
  await settle(member);
  writeFileSync(path, "new");
  rmSync(draft);
  await settle(member);
  expect(await served("plan.docx")).toBe(digestOf("new"));
  expect(await control.filesOf(vid, spaceId)).toMatchObject([{ id: before!.id, name: "plan.docx" }]);
});

test("what a program saves into a file that it holds open goes up, whatever a colleague does with the file", async () => {
  const { control, colleague, corpId, vid } = member;
  const names = ["deleted", "edited", "renamed"];
  for (const name of names) writeFileSync(join(folder, name), "old");
  await settle(member);
  const files = names.map((name) => openSync(join(folder, name), "r+"));
  onTestFinished(() => files.forEach((file) => closeSync(file)));
  const [deleted, edited, renamed] = await Promise.all(names.map((name) => idOf(name)));
  await control.removeFile(colleague, deleted!);
  await control.putVersion(colleague, edited!, Buffer.from("theirs"));
  await control.renameFile(colleague, renamed!, "other");
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  expect(namesIn(folder)).toEqual(["edited", "other"]);
  for (const [at, file] of files.entries()) writeSync(file, `saved ${at}`);
  await expect.poll(() => served("deleted")).toBe(digestOf("saved 0"));
  await expect.poll(() => served("other")).toBe(digestOf("saved 2"));
  await expect.poll(() => namesIn(folder).length).toBe(4);
  await settle(member);
  const contents = async (): Promise<ReadonlySet<string>> =>
    new Set(await Promise.all((await control.filesOf(vid, spaceId)).map(async ({ id }) => (await control.contentOf(id)).md5)));
  expect(await contents()).toEqual(new Set(["saved 0", "saved 1", "saved 2", "theirs"].map(digestOf)));

  for (const file of files) writeSync(file, ", and again");
  const again = files.map((_file, at) => `saved ${at}, and again`);
  await expect.poll(contents).toEqual(new Set([...again, "theirs"].map(digestOf)));
});

test("a stopped upload goes up when its file is saved again, though the program is at work there, and not for the program's own marks", async () => {
  const { control, local, tables, MissionManager: missions } = member;
  const path = join(folder, "plan");
  await control.misbehave({ peer: "storage", misdeed: { kind: "silence" } });
  writeFileSync(path, "old");
  await expect.poll(() => findTransfers(missions)).toHaveLength(1);
  const [row] = await tables.files.getUploadsFrom(folder);
  await missions.stop([row!.local_id!]);
  await control.behave();

  local.disk.whiteList.addFileToWhiteList(path);
  await local.disk.markCopy(path, row!);
  await delay(10 * shortTimes.whiteListMs);
  expect(await tables.files.getUploadsFrom(folder)).toMatchObject([{ transformSubState: TransformSubState.UploadPause }]);

  local.disk.whiteList.addFileToWhiteList(folder);
  writeFileSync(path, "new");
  await expect.poll(() => served("plan")).toBe(digestOf("new"));
});

test("a file that was saved while the server was away goes up, though the program was started again before the server was back", async () => {
  const { control, drive, tables } = member;
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  writeFileSync(join(folder, "plan"), "old");
  const failed = { transformSubState: TransformSubState.UploadFail };
  await expect.poll(() => tables.files.getUploadsFrom(folder)).toMatchObject([failed]);
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  await drive.stop();
  await drive.start();
  await delay(3 * shortTimes.retryMs);
  await control.behave();
  await expect.poll(() => served("plan")).toBe(digestOf("old"));
});
