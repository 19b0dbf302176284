/*
 * Downloads large random files through the page's calls and compares the copy in the drive folder
 * with the bytes that were put. A file first gets a space of its own, then a mission is started
 * under its local key, and that key also finds the mission's state later. One test kills the local
 * service in the middle, the other lets two programs on the same servers fetch the same file in
 * turn.
 */
import { randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { Page } from "playwright-core";
import { TransformSubState } from "@/common/constants/fileItem";
import { invokeFrom, serviceOf, startForTest, type Nimbra } from "./nimbra";

/** In a new space. */
async function putFile({ control, profile }: Nimbra, name: string, plain: Buffer) {
  const [vid = ""] = (await control.members()).map((member) => member.vid);
  const spaceId = await control.addSpace(vid, "下载");
  // One fixed name in each profile, so a second call for the same program writes over the first
  // source.
  const path = join(profile, "source");
  writeFileSync(path, plain);
  return { spaceId, fileId: await control.putFile(vid, spaceId, name, { path }) };
}

/** Answers the key of its row. */
async function startDownload(page: Page, { spaceId, fileId }: Awaited<ReturnType<typeof putFile>>): Promise<number> {
  await invokeFrom(page, "RoomManager.getRoomListExceptTrashRoom", {}, false);
  const list = "FileListFetcher.listFileInDirByOrderType";
  const { body: listed } = await invokeFrom(page, list, spaceId, spaceId, false, 0, 50, 1, true);
  // The servers know the file by `file_id`, missions by `local_id`. A file that isn't listed
  // throws here, before a mission is made.
  const id = listed!.fileList.find(({ file_id }) => file_id === fileId)!.local_id!;
  await invokeFrom(page, "MissionManager.add", id, {}, "Client");
  await invokeFrom(page, "MissionManager.start", id, "Client");
  return id;
}

/** Waits for the file in the drive folder. */
async function readCopy({ profile }: Nimbra, fileName: string): Promise<Buffer> {
  const drive = join(profile, "NimbraLocal");
  const find = (): string | undefined => {
    // The folder may not exist yet, which counts as not found, so that the poll goes on. Names are
    // relative paths, so ".Temp" anywhere on the way rules a file out.
    const found = existsSync(drive) ? readdirSync(drive, { recursive: true }).map(String) : [];
    return found.find((name) => name.endsWith(fileName) && !name.includes(".Temp"));
  };
  await expect.poll(find).toBeDefined();
  // The poll only checks and hands nothing back, so the name is looked up once more.
  return readFileSync(join(drive, find()!));
}

test("a download whose local service is killed shows as failed and goes on after a retry", async (context) => {
  const nimbra = await startForTest(context);
  const { control, profile, mainWindow: page } = nimbra;
  const plain = randomBytes(30_000_000);
  const file = await putFile(nimbra, "大文件.bin", plain);
  // Set before the start, so that the download already meets it.
  await control.misbehave({ peer: "storage", name: "download", nth: 4, misdeed: { kind: "silence" } });
  const id = await startDownload(page, file);
  const stateOf = async (): Promise<number | undefined> => {
    const { body } = await invokeFrom(page, "MissionManager.getMissions");
    return body?.find(({ fileItemId }) => fileItemId === id)?.transformSubState;
  };
  // The kill has to wait until requests are under way, or it would hit a download that hasn't
  // begun.
  await expect.poll(async () => (await control.requests({ peer: "storage" })).length).toBeGreaterThan(4);
  // SIGKILL can't be caught, so the service gets no chance to note down how far it was.
  process.kill(await serviceOf(profile), "SIGKILL");
  await control.behave();
  await expect.poll(stateOf).toBe(TransformSubState.DownloadFail);

  // Only started, not added again: the mission and its key have outlived the service.
  await invokeFrom(page, "MissionManager.start", id, "Client");
  await expect.poll(stateOf).toBe(TransformSubState.DownloadSuccess);
  expect((await readCopy(nimbra, "大文件.bin")).equals(plain)).toBe(true);
});

test("two members on one network share a large file", async (context) => {
  const one = await startForTest(context);
  const two = await startForTest(context, { join: one.profile });
  const plain = randomBytes(60_000_000);
  const file = await putFile(one, "large.bin", plain);
  // Both programs report to the same drive server, so the first one's control counts for the two
  // of them.
  const countReports = async (func: number): Promise<number> => {
    const reports = await one.control.requests({ peer: "drive", name: "disk/reportaddr" });
    return reports.filter(({ sent }) => Number((sent as { func: unknown }).func) === func).length;
  };
  await expect.poll(() => countReports(1)).toBe(2); // both have said where they are
  const cameFromColleague: Array<boolean | undefined> = [];
  // In turn, not together: the second may begin only when the first has the whole file and has
  // said so.
  for (const nimbra of [one, two]) {
    await startDownload(nimbra.mainWindow, file);
    expect((await readCopy(nimbra, "large.bin")).equals(plain)).toBe(true);
    // The list grows after this check, so one report is expected in the first round and two in the
    // second.
    await expect.poll(() => countReports(2)).toBe(cameFromColleague.length + 1); // and that they have the file
    const { body: missions } = await invokeFrom(nimbra.mainWindow, "MissionManager.getMissions");
    cameFromColleague.push(missions?.[0]?.isP2PDownloading);
  }
  // Nobody had the file when the first asked for it; the second could get it from the first.
  expect(cameFromColleague).toEqual([false, true]);
});
