/*
 * Measures the sync client of one member against the least that the same work costs: a first
 * listing, a start with kept files, saving, remote deletion and unpacking an archive. withMember
 * opens a temporary profile, starts the servers as a child process, signs in and hands member,
 * drive and folder to the measure, then takes everything down in reverse order. The measures drive
 * the member and poll its state, the disk or the servers until the expected result is there.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { randomBytes } from "node:crypto";
import { lstatSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import Database from "better-sqlite3-multiple-ciphers";
import { entryFile } from "@/common/entryFile";
import { setLogSink } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { stateOf } from "@/node/service/disk/Stats";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { waitingTimes } from "@/node/lib/waitingTimes";
import { DriveClient, formOf, LinkClient } from "../standins/clients.fixture";
import { openControl } from "../standins/control";
import { readStandinsFile, type StandinsFile } from "../standins/profile";
import { BareTransfers } from "./bareTransfers";
import { median, type Figure } from "./figure";

/**
 * Only an unset variable gives the default; NB_BENCH_FILES=5000 makes a smaller run, and the
 * unpacking below reads the same variable with a default of its own.
 */
const fileCount = Number(process.env["NB_BENCH_FILES"] ?? 100_000);
const pageLimit = 3_000;

type Bench = { readonly member: TestMember; readonly drive: DriveClient; readonly folder: string };

type Measure = (bench: Bench) => AsyncGenerator<Figure>;

export const measureSyncListing = (): AsyncGenerator<Figure> => withMember(measureListing);
export const measureSyncStart = (): AsyncGenerator<Figure> => withMember(measureStart);
export const measureSyncSaving = (): AsyncGenerator<Figure> => withMember(measureSaving);
export const measureSyncDeleting = (): AsyncGenerator<Figure> => withMember(measureDeleting);
export const measureSyncUnpacking = (): AsyncGenerator<Figure> => withMember(measureUnpacking);

/** The services of one member in this process. The servers have one of their own, so their work is not counted as the client's. */
async function* withMember(measure: Measure): AsyncGenerator<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "nb-bench-sync-"));
  setLogSink(() => {}, process.pid);
  const program = fileURLToPath(entryFile("standins"));
  const standins = spawn(process.execPath, [program, `--profile=${folder}`], { stdio: ["ignore", "pipe", "inherit"] });
  try {
    // The first output of the servers is taken as their sign of readiness; the standins file is
    // read after it.
    await once(standins.stdout, "data");
    const file = (await readStandinsFile(folder))!;
    const member = await openMemberAt(folder, { file, control: openControl(file.control) });
    try {
      yield* measure({ member, drive: await signIn(file), folder });
    } finally {
      await member.close();
    }
  } finally {
    standins.kill("SIGTERM");
    await once(standins, "exit");
    await rm(folder, { recursive: true, force: true });
  }
}

async function signIn(file: StandinsFile): Promise<DriveClient> {
  const link = await LinkClient.open(file);
  const drive = await DriveClient.signIn(link);
  link.close();
  return drive;
}

async function addSpace({ control, vid, RoomManager: rooms }: TestMember): Promise<string> {
  const spaceId = await control.addSpace(vid, "bench");
  await rooms.getRoomListExceptTrashRoom({}, false);
  return spaceId;
}

async function* measureListing({ member, drive, folder }: Bench): AsyncGenerator<Figure> {
  const spaceId = await addSpace(member);
  await member.control.growFiles(spaceId, fileCount);
  await fetchBare(drive, spaceId); // warms the server up
  const fetchMs = await timeOf(() => fetchBare(drive, spaceId));

  const idle = process.memoryUsage().rss;
  let most = idle;
  // Resident memory is sampled every 20 ms, so a shorter peak between two samples can escape. The
  // samples need a free thread as well.
  const watching = setInterval(() => (most = Math.max(most, process.memoryUsage().rss)), 20);
  const ours = await timeOf(() => member.lists.request.fetchSpace(spaceId, spaceId));
  clearInterval(watching);
  // Comes after the clock has stopped and before member.sqlite is read, since rows still waiting
  // to be written would be absent from the comparison.
  await member.tables.settle();
  const writeMs = await writeBare(join(folder, "member.sqlite"), join(folder, "bare.sqlite"));
  // Fetching and writing are added as if one followed the other: 4,000 ms and 1,000 ms make 5,000,
  // against which a listing of 8,000 ms gives 1.6.
  const bare = fetchMs + writeMs;
  yield { name: `first listing of a space of ${fileCount} files`, value: ours, unit: "ms" };
  yield { name: "  against its pages and rows alone", value: ours / bare, unit: "times", most: 2 };
  yield { name: "  memory meanwhile, above idle", value: (most - idle) / 2 ** 20, unit: "MB", most: 200 };
}

const lookRounds = 3;
const savedFiles = 10;
const smallBytes = 4096;

/** With everything in the drive folder, and nothing changed since the last time. */
async function* measureStart({ member, folder }: Bench): AsyncGenerator<Figure> {
  const spaceId = await addSpace(member);
  await member.control.growFiles(spaceId, fileCount);
  await member.lists.request.fetchSpace(spaceId, spaceId);
  await member.drive.start(); // makes the company's folder
  await member.drive.stop();
  await keepAll(member, spaceId);
  const copy = join(folder, "copy");
  const tools = await otherTools(member.folder, copy);
  const ours: number[] = [];
  const others: number[][] = tools.map(() => []);
  for (let round = 0; round <= lookRounds; round++) {
    const startMs = await timeOf(async () => {
      await member.drive.start();
      while (!member.drive.isIdle) await delay(5);
    });
    // Stopped again before the other tools look at the same tree, so they do not compete with it;
    // the next round also needs a stopped drive to start.
    await member.drive.stop();
    const toolMs: number[] = [];
    for (const { command } of tools) toolMs.push(await timeOf(() => run(...command)));
    if (round === 0) continue; // fills the system's memory of the disk
    ours.push(startMs);
    for (const [at, ms] of toolMs.entries()) others[at]!.push(startMs / ms);
  }
  yield { name: `start with ${fileCount} kept files`, value: median(ours), unit: "ms" };
  for (const [at, { name, most }] of tools.entries())
    yield { name: `  against ${name}`, value: median(others[at]!), unit: "times", ...(most !== undefined && { most }) };
}

type Tool = { readonly name: string; readonly command: [string, ...string[]]; readonly most?: number };

/** Those that are installed. Some need a copy to compare with. */
async function otherTools(tree: string, copy: string): Promise<readonly Tool[]> {
  // A program that is missing gives a null status rather than an exception, so it counts as not
  // installed.
  const has = (name: string): boolean => spawnSync(name, [name === "unison" ? "-version" : "--version"]).status === 0;
  const tools: Tool[] = [{ name: "find -printf", command: ["find", tree, "-printf", "%p %s %T@ %i\\n"], most: 2.5 }];
  // The copy keeps times and modes, so the tools that compare find two equal trees and have
  // nothing to transfer.
  if (has("rsync") || has("unison")) await run("cp", "-a", tree, copy);
  if (has("rsync")) tools.push({ name: "rsync -an", command: ["rsync", "-an", `${tree}/`, copy] });
  if (has("unison")) tools.push({ name: "unison", command: ["unison", tree, copy, "-batch", "-silent"], most: 1 });
  return tools;
}

async function run(program: string, ...args: string[]): Promise<void> {
  const child = spawn(program, args, { stdio: "ignore" });
  const [code] = (await once(child, "exit")) as [number];
  if (code !== 0) throw new Error(`${program} ends with ${code}`);
}

/** As if all had been downloaded, but for their contents. */
async function keepAll({ tables, local }: TestMember, spaceId: string): Promise<void> {
  const store = await tables.files.getSqliteHelper();
  // A folder's path is the beginning of the paths inside it and sorts before them, so folders
  // exist before their files are written.
  const found = await store.query("select local_id from File where relativePath<>'' order by relativePath");
  for (const ids of inChunks(found, 5_000)) {
    const rows = await tables.files.getFileItemByLocalIds(ids.map(({ local_id }) => Number(local_id)));
    // Rows fetched by id need not come in the order of the ids, so the order is made again within
    // the chunk.
    rows.sort((one, other) => (one.relativePath < other.relativePath ? -1 : 1));
    for (const row of rows) {
      const path = local.disk.localPath(row);
      if (row.isDirectory()) mkdirSync(path, { recursive: true });
      else writeFileSync(path, "kept");
    }
    // A second pass, after the whole chunk is on disk, reads back what the system assigned, such
    // as inode and modification time, so the rows agree with the files as they stand.
    for (const row of rows) {
      const { size, mtimeMs, statIno } = stateOf(lstatSync(local.disk.localPath(row)));
      const base = { diskPath: row.relativePath, statIno, baseStoreId: row.store_id };
      // For a folder the last argument is false, which Object.assign ignores, so size, time and
      // state are set on files alone.
      Object.assign(row, base, row.isFile() && { baseSize: String(size), localBaseMTime: String(mtimeMs), versionState: 3 });
    }
    await tables.files.updateColumns(rows, ["diskPath", "statIno", "baseStoreId", "baseSize", "localBaseMTime", "versionState"]);
  }
  await tables.files.rollUpSpace(spaceId);
  await tables.settle();
}

/** From the end of the write until the server has the file. */
async function* measureSaving({ member, drive }: Bench): AsyncGenerator<Figure> {
  const { control, vid } = member;
  const spaceId = await addSpace(member);
  await member.lists.request.fetchSpace(spaceId, spaceId);
  await member.drive.start();
  const bare = new BareTransfers(drive, spaceId);
  const ours: number[] = [];
  const ratios: number[] = [];
  for (let round = 0; round <= savedFiles; round++) {
    const content = randomBytes(smallBytes);
    const bareMs = await timeOf(() => bare.sendAll(`bare ${round}`, [content]));
    // Counted after the bare upload, so that the one more file the loop waits for is the one
    // written next.
    const count = (await control.filesOf(vid, spaceId)).length;
    writeFileSync(join(member.folder, "bench", `${round}.bin`), randomBytes(smallBytes));
    const savedMs = await timeOf(async () => {
      while ((await control.filesOf(vid, spaceId)).length === count) await delay(2);
    });
    // Lets the work of this round end, so that it does not slow the bare requests of the next.
    while (!member.drive.isIdle) await delay(20);
    if (round === 0) continue; // warms both up
    // The wait for a file to settle is a set time and not work: were it 1,000 ms, a file seen
    // after 1,300 ms would count 300.
    ours.push(savedMs - waitingTimes.createFileMs);
    ratios.push((savedMs - waitingTimes.createFileMs) / bareMs);
  }
  yield { name: "a saved file is on the server, beyond the time to settle", value: median(ours), unit: "ms" };
  yield { name: "  against its bare requests", value: median(ratios), unit: "times" };
}

const deletedFiles = 500;

/** Kept files that a colleague deletes, from the moment when the shell tells of it: notices wait for two seconds before. */
async function* measureDeleting({ member }: Bench): AsyncGenerator<Figure> {
  const { control, vid, corpId } = member;
  const spaceId = await addSpace(member);
  await member.lists.request.fetchSpace(spaceId, spaceId);
  await member.drive.start();
  const folder = join(member.folder, "bench");
  for (let at = 0; at < deletedFiles; at++) writeFileSync(join(folder, `${at}.txt`), randomBytes(smallBytes));
  const served = async () => (await control.filesOf(vid, spaceId)).map(({ id }) => id);
  // Both conditions are needed: the server may have the files while the client still has work
  // left, which would run into the measured time.
  while ((await served()).length < deletedFiles || !member.drive.isIdle) await delay(100);
  for (const id of await served()) await control.removeFile(vid, id);
  const goneMs = await timeOf(async () => {
    // This listing lets the client find the deletions; its end is not enough, so the folder itself
    // is watched until its last .txt file is gone.
    await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
    while (readdirSync(folder).some((name) => name.endsWith(".txt"))) await delay(5);
  });
  yield { name: `${deletedFiles} kept files that a colleague deletes are gone`, value: goneMs, unit: "ms", most: 1_000 };
}

const unpackedFiles = Number(process.env["NB_BENCH_FILES"] ?? 10_200);
const unpackedProjects = 20;
const foldersEach = 29;
const bareFiles = 500;

/** An archive of small files in many folders, from its first file until the server has them all, each once. */
async function* measureUnpacking({ member, drive }: Bench): AsyncGenerator<Figure> {
  const { control, vid } = member;
  const spaceId = await addSpace(member);
  await member.lists.request.fetchSpace(spaceId, spaceId);
  await member.drive.start();
  const folders: string[] = [];
  for (let project = 0; project < unpackedProjects; project++) {
    const top = join(member.folder, "bench", "archive", `project ${project}`);
    // Each project has its top folder and 29 more, so 20 projects give 600. Folder 7 lies in part
    // 2; the part folders are not in the list and come about through the recursive mkdir.
    folders.push(top, ...Array.from({ length: foldersEach }, (_, at) => join(top, `part ${at % 5}`, `folder ${at}`)));
  }
  const bare = Array.from({ length: bareFiles }, () => randomBytes(smallBytes));
  const bareMs = await timeOf(() => new BareTransfers(drive, spaceId).sendAll("bare", bare));

  const idle = process.memoryUsage().rss;
  let [most, slowest] = [idle, 0];
  const unpackedMs = await timeOf(async () => {
    for (let at = 0; at < unpackedFiles; at++) {
      // Spreads the files evenly, one folder after the other: with 10,200 files for 600 folders,
      // files 0 to 16 go into folder 0 and file 17 into folder 1.
      const folder = folders[Math.floor((at * folders.length) / unpackedFiles)]!;
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, `${at}.txt`), randomBytes(smallBytes));
    }
    for (let served = new Set<string>(); served.size < unpackedFiles; await delay(500)) {
      const files = (await control.filesOf(vid, spaceId)).filter(({ kind, name }) => kind !== 1 && name.endsWith(".txt"));
      served = new Set(files.map(({ name }) => name));
      // The names are numbered and therefore unique, so fewer names than files means that one was
      // uploaded twice.
      if (served.size < files.length) throw new Error("a file has come to the server twice");
      slowest = Math.max(slowest, await timeOf(() => member.FileLocalManager.listFilesByParentIdOrderByFileName(spaceId, true)));
      member.signIn.told.length = 0; // windows would have them
      most = Math.max(most, process.memoryUsage().rss);
    }
  });
  yield { name: `unpacking ${unpackedFiles} files in ${folders.length} folders`, value: unpackedMs, unit: "ms" };
  // Time for one file against time for one bare file: 102,000 ms for 10,200 files is 10, 2,500 ms
  // for 500 is 5, which gives 2.
  const times = unpackedMs / unpackedFiles / (bareMs / bareFiles);
  yield { name: "  against the bare requests of its files", value: times, unit: "times" };
  yield { name: "  the slowest list of a folder meanwhile", value: slowest, unit: "ms" };
  yield { name: "  memory meanwhile, above idle", value: (most - idle) / 2 ** 20, unit: "MB" };
}

async function fetchBare(drive: DriveClient, spaceId: string): Promise<void> {
  const asked = { func: Vorlix_NewFileMgrFunc.kGetFileListWithSpace, space_id: spaceId, father_id: spaceId, limit: pageLimit };
  for (let seq = 0; ;) {
    const { text } = await drive.post("disk/newfilemgr", formOf({ ...asked, seq }));
    const { body } = JSON.parse(text) as { body: { seq: number; files: readonly object[] } };
    // An answer gives the seq to ask from next. An empty page ends the listing, and so does a seq
    // that has not moved, which would otherwise ask for the same page forever.
    if (body.files.length === 0 || body.seq === seq) return;
    ({ seq } = body);
  }
}

/** The same rows with the same indexes, in one transaction on a thread that does nothing else. */
async function writeBare(from: string, to: string): Promise<number> {
  // Opening the store once sets up the tables and indexes in the new file before plain inserts go
  // in.
  await (await new UserSQLiteOpenHelper(to, async () => {}).open()).close();
  const source = new Database(from, { readonly: true });
  // Raw rows are arrays in column order, which is also the order of table_info, so they can be
  // bound without names.
  const rows = source.prepare("select * from File").raw().all() as unknown[][];
  const columns = source.pragma("table_info(File)") as Array<{ name: string }>;
  source.close();
  const target = new Database(to);
  target.pragma("journal_mode=wal");
  const names = columns.map(({ name }) => name);
  const insert = target.prepare(`insert into File (${names.join()}) values (${names.map(() => "?").join()})`);
  // Reading the source and preparing the statement are done by now; the time covers the inserts
  // and their commit.
  const startedAt = performance.now();
  target.exec("begin");
  for (const row of rows) insert.run(row);
  target.exec("commit");
  const elapsedMs = performance.now() - startedAt;
  target.close();
  return elapsedMs;
}

async function timeOf(task: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await task();
  return performance.now() - startedAt;
}
