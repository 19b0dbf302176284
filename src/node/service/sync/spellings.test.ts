import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import threads, { type WorkerOptions } from "node:worker_threads";
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openTestMember } from "@/node/service/member.fixture";

const foldingDisk = new URL("../disk/foldingDisk.mjs", import.meta.url).href;
const patience = { timeout: 50_000 };

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeAll(async () => {
  const { Worker } = threads;
  threads.Worker = class extends Worker {
    constructor(file: string | URL, options?: WorkerOptions) {
      super(file, { ...options, execArgv: ["--import", foldingDisk] });
    }
  };
  syncBuiltinESMExports();
  await import(/* @vite-ignore */ foldingDisk);
});
beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), { timeout: 50_000 });
});
afterEach(() => member.close());

test("another letter case is another name where the disk takes no account of it", async () => {
  mkdirSync(join(folder, "Ordner"));
  writeFileSync(join(folder, "Ordner/Plan"), "plan");
  await member.drive.start();
  await settle(member);
  renameSync(join(folder, "Ordner"), join(folder, "ordner"));
  await settle(member);
  renameSync(join(folder, "ordner/Plan"), join(folder, "ordner/plan"));
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ ordner: -1, "ordner/plan": 4 });
  expect(namesIn(folder)).toEqual(["ordner"]);
});

const hear = (): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
const namesIn = (path: string): readonly string[] => readdirSync(path).filter((name) => name !== ".Nimbra");

test("a colleague's folder is the member's new one of another letter case, and gives it its name", async () => {
  const { control, colleague, drive } = member;
  mkdirSync(join(folder, "Ordner"));
  writeFileSync(join(folder, "Ordner/mine"), "mine");
  await control.addFile(colleague, spaceId, "ordner", { kind: 1 });
  await hear();
  await drive.start();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ ordner: -1, "ordner/mine": 4 });
  expect(namesIn(folder)).toEqual(["ordner"]);
});

test("a colleague's file leaves its place to the member's own of another letter case until that is on the server", async () => {
  const { control, colleague, drive, tables, MissionManager: missions } = member;
  const folderId = await control.addFile(colleague, spaceId, "Ordner", { kind: 1 });
  await hear();
  await drive.start();
  await missions.downloadDir((await tables.files.getFileItemByRemoteFileId(folderId))!.local_id!);
  await settle(member);
  const creation = { peer: "drive", name: "disk/filecreate", func: Vorlix_FileCreateFunc.kNewCreateFile } as const;
  await control.misbehave({ ...creation, misdeed: { kind: "hold" } });
  writeFileSync(join(folder, "Ordner/Plan"), "mine");
  await expect.poll(() => tables.files.isBeingSent(join(folder, "Ordner/Plan")), patience).toBe(true);
  await control.putFile(colleague, spaceId, "plan", Buffer.from("theirs"), { folderId });
  await hear();
  const textsHere = () => namesIn(join(folder, "Ordner")).map((name) => readFileSync(join(folder, "Ordner", name), "utf8"));
  await expect.poll(textsHere, patience).toContain("theirs");
  await control.behave();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ Ordner: -1, "Ordner/plan": 6, "Ordner/Plan (2)": 4 });
  expect(namesIn(join(folder, "Ordner")).toSorted()).toEqual(["Plan (2)", "plan"]);
});

test("nothing is synced to a disk that changes names, and the member hears why, once", async () => {
  const { readdir } = fs;
  const setReaddir = (read: unknown): void => {
    Object.assign(fs, { readdir: read });
    syncBuiltinESMExports();
  };
  const inSmallLetters = async (path: string): Promise<readonly string[]> =>
    (await readdir(path)).map((name) => name.toLowerCase());
  setReaddir(inSmallLetters);
  onTestFinished(() => setReaddir(readdir));
  writeFileSync(join(folder, "Plan"), "plan");
  await member.drive.start();
  await delay(3 * shortTimes.claimRetryMs);
  expect([await servedIn(member, spaceId), member.boxes.map(({ message }) => message)]).toEqual([{}, ["无法同步到该磁盘"]]);
  setReaddir(readdir);
  await expect.poll(() => servedIn(member, spaceId), { timeout: 50_000 }).toEqual({ Plan: 4 });
});
