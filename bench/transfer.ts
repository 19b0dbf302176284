/*
 * Measures uploads and downloads of a running Nimbra against bare requests that move the same
 * bytes, and yields named figures, some with a bound. The exported functions all go through
 * measure, which starts the program and the servers from joinStandins, signs a client in, lends
 * all this to one generator and clears up afterwards. The program's transfers are started by calls
 * from its page and polled until done; Node's digests, curl and openssl supply the times to
 * compare with. It reads /proc and runs bash, so it needs Linux.
 */
import { execFile, spawn } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createReadStream } from "node:fs";
import { mkdir, open, readFile, rm, writeFile } from "node:fs/promises";
import { constants, setPriority } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { TransformSubState } from "@/common/constants/fileItem";
import { OPERATION_STATUS } from "@/common/constants/transfers";
import { storageOrigin } from "@/common/packageFacts";
import { Vorlix_DownloadFunc } from "@/common/wire/files";
import { DriveClient, LinkClient } from "../standins/clients.fixture";
import { joinStandins } from "../standins/joinStandins";
import { invokeFrom, newProfile, processesOf, serviceOf, startNimbra, type Nimbra } from "../tests/nimbra";
import { BareTransfers } from "./bareTransfers";
import { median, type Figure } from "./figure";

const largeBytes = 1024 ** 3;
const largeRounds = 3;
/** In either direction. */
const transfersAtOnce = 5;
/**
 * Size of each of the ten transfers, 1280 MiB in all. measureCalls samples only until the first of
 * them ends, so they must outlast at least one sample of 100 calls.
 */
const callBytes = 128 * 1024 ** 2;
/**
 * Split over the counted rounds, 5000 / 5 = 1000 files each. Keep it a multiple of smallRounds,
 * since the quotient serves as a number of files.
 */
const smallFiles = 5_000;
const smallBytes = 4096;
const smallRounds = 5;
const manyFiles = 10_000;
/**
 * The minute that the figure of measureMemory names in its text; change both together.
 */
const restMs = 60_000;

type Place = { readonly spaceId: string; readonly vid: string };
type Bench = Nimbra & Place & { readonly drive: DriveClient; readonly folder: string };

/**
 * Calling one of these starts nothing yet: a generator's body runs from the first figure asked
 * for, and each measurement gets a program and a profile of its own.
 */
export const measureLargeTransfers = (): AsyncGenerator<Figure> => measure(measureLarge);
export const measureSmallTransfers = (): AsyncGenerator<Figure> => measure(measureSmall);
export const measureMemoryAfterwards = (): AsyncGenerator<Figure> => measure(measureMemory);
export const measureCallsMeanwhile = (): AsyncGenerator<Figure> => measure(measureCalls);

/** Transfers of the whole program against the least that would bring the same bytes. Storage is a process of its own. */
async function* measure(figuresOf: (bench: Bench) => AsyncGenerator<Figure>): AsyncGenerator<Figure> {
  // The first belongs to the program; the second takes the sources, copies and fetched files of
  // the measurement, so that these never lie in the profile.
  const [profile, folder] = [await newProfile(), await newProfile()];
  const nimbra = await startNimbra({ profile });
  const seat = await joinStandins(join(folder, "colleague"), profile);
  try {
    const link = await LinkClient.open(seat.file);
    const drive = await DriveClient.signIn(link);
    link.close();
    const { vid } = await nimbra.control.halyx();
    const spaceId = await nimbra.control.addSpace(vid, "bench");
    await invokeFrom(nimbra.mainWindow, "RoomManager.getRoomListExceptTrashRoom", {}, false);
    await listSpace(nimbra.mainWindow, spaceId); // as members do before they upload
    // Delegated inside the try, so the program and servers live until the last figure is taken,
    // and the cleanup also runs when the consumer stops early or a measurement throws.
    yield* figuresOf({ ...nimbra, drive, folder, vid, spaceId });
  } finally {
    // The processes end before their directories go, since they could still write there while the
    // removal runs.
    await seat.close();
    await nimbra.quit();
    await Promise.all([profile, folder].map((one) => rm(one, { recursive: true, force: true, maxRetries: 5 })));
  }
}

async function* measureSmall({ mainWindow, drive, folder, spaceId }: Bench): AsyncGenerator<Figure> {
  const bare = new BareTransfers(drive, spaceId);
  const count = smallFiles / smallRounds;
  const rates: number[] = [];
  const shares: number[] = [];
  // One round more than smallRounds: round 0 is thrown away below, which leaves five rounds of
  // 1000 files.
  for (let round = 0; round <= smallRounds; round++) {
    const source = join(folder, `small ${round}`);
    await mkdir(source);
    for (let n = 0; n < count; n++) await writeFile(join(source, `${n}.bin`), randomBytes(smallBytes));
    // Other bytes than those in the folder. With the same ones, the second run of the round would
    // offer content that the server already has.
    const contents = Array.from({ length: count }, () => randomBytes(smallBytes));
    const bareMs = await timeOf(() => bare.sendAll(`bare ${round}`, contents));
    const ours = await timeOf(() => upload(mainWindow, source, spaceId));
    if (round === 0) continue; // warms both up
    rates.push((count / ours) * 1000);
    // The bare time is on top here, so higher is better. With 3 s bare and 4 s for the program the
    // share is 0.75, and the rate is 1000 / 4000 * 1000 = 250 files a second.
    shares.push(bareMs / ours);
  }
  yield { name: `uploads of ${smallFiles} small files`, value: median(rates), unit: "files a second" };
  yield { name: "  against their bare requests", value: median(shares), unit: "times", least: 0.6 };
}

/** What the service keeps of them once they are done. */
async function* measureMemory({ mainWindow, profile, folder, spaceId }: Bench): AsyncGenerator<Figure> {
  const source = join(folder, "many");
  await mkdir(source);
  for (let n = 0; n < manyFiles; n++) await writeFile(join(source, `${n}.bin`), randomBytes(smallBytes));
  const service = await serviceOf(profile);
  // Read before the upload, as it is subtracted from what the service holds after the rest.
  const idle = await residentMegabytes(service);
  await upload(mainWindow, source, spaceId);
  await delay(restMs);
  const kept = (await residentMegabytes(service)) - idle;
  yield { name: `memory of the service a minute after ${manyFiles} uploads, above idle`, value: kept, unit: "MB", most: 100 };
}

async function* measureLarge({ mainWindow, control, profile, drive, folder, vid, spaceId }: Bench): AsyncGenerator<Figure> {
  const source = join(folder, "large.bin");
  await writeRandom(source, largeBytes);
  const service = await serviceOf(profile);
  const idle = await residentMegabytes(service);
  let most = idle;
  // Samples the peak ten times a second, so a shorter one can slip through. The timer has to be
  // cleared even when a round fails, or it would keep this process alive.
  const watching = setInterval(() => {
    void residentMegabytes(service).then((now) => (most = Math.max(most, now)));
  }, 100);
  const [downs, flushedDowns, ups]: [number[], number[], number[]] = [[], [], []];
  try {
    for (let round = 0; round < largeRounds; round++) {
      const fileId = await control.putFile(vid, spaceId, `large ${round}.bin`, { path: source });
      const id = await findRow(mainWindow, spaceId, fileId);
      const fetched = join(folder, "fetched");
      const bareDownMs = await timeOf(() => fetchBare(drive, fileId, fetched));
      // curl and openssl finish once their bytes are with the system, perhaps not yet on the disk.
      // The flush is timed apart for the second ratio, and coming before the program's download it
      // also keeps leftover writes out of that time.
      const flushMs = await timeOf(() => promisify(execFile)("sync", ["--data", fetched]));
      const downMs = await timeOf(() => download(mainWindow, id));
      // Here the program's time is on top, so lower is better. With 10 s bare, 5 s of flushing and
      // 12 s for the program, the ratios are 1.2 and 12 / 15 = 0.8.
      downs.push(downMs / bareDownMs);
      flushedDowns.push(downMs / (bareDownMs + flushMs));
      const copy = join(folder, `up ${round}.bin`); // its own: what the server has already is not sent
      await promisify(execFile)("cp", [source, copy]);
      await changeStart(copy);
      // Goes to a receiver of its own and not to the server, so the copy is still new there when
      // the program uploads it next.
      const bareUpMs = await timeOf(() => sendBare(copy, join(folder, "sent")));
      ups.push((await timeOf(() => upload(mainWindow, copy, spaceId))) / bareUpMs);
    }
  } finally {
    clearInterval(watching);
  }
  yield { name: "1 GiB down, against curl and openssl", value: median(downs), unit: "times", most: 1.2 };
  yield { name: "  when their file is to outlive a power cut, as ours", value: median(flushedDowns), unit: "times" };
  yield { name: "1 GiB up, against digests, openssl and curl", value: median(ups), unit: "times", most: 1.4 };
  yield { name: "memory of the service meanwhile, above idle", value: most - idle, unit: "MB", most: 150 };
}

/** Calls that the service answers by itself while as many transfers run as may. */
async function* measureCalls({ mainWindow, control, profile, folder, vid, spaceId }: Bench): AsyncGenerator<Figure> {
  // Comes before the idle calls, so that both sides of the ratio are taken with the servers at the
  // same low priority.
  await giveWayToProgram(profile);
  const source = join(folder, "source.bin");
  await writeRandom(source, callBytes);
  const idleMs = await callTime(mainWindow);
  // Functions and not promises: a promise would mean a transfer already running while later files
  // are still being prepared.
  const starts: Array<() => Promise<void>> = [];
  for (let n = 0; n < transfersAtOnce; n++) {
    const fileId = await control.putFile(vid, spaceId, `down ${n}.bin`, { path: source });
    const id = await findRow(mainWindow, spaceId, fileId);
    const copy = join(folder, `up ${n}.bin`);
    await promisify(execFile)("cp", [source, copy]);
    await changeStart(copy);
    starts.push(
      () => download(mainWindow, id),
      () => upload(mainWindow, copy, spaceId),
    );
  }
  const transfers = starts.map((start) => start());
  let isOver = false;
  // The first transfer to settle ends the sampling, because from then on fewer than ten are
  // running. The sample under way at that moment is still finished and counted.
  void Promise.race(transfers).finally(() => (isOver = true));
  const busyMs: number[] = [];
  while (!isOver) busyMs.push(await callTime(mainWindow));
  await Promise.all(transfers);
  yield { name: "a call while ten transfers run", value: median(busyMs), unit: "ms" };
  // A median of medians, since each sample is already the middle of 100 calls. With 2 ms idle and
  // 6 ms busy it gives 3, within the bound of 5.
  yield { name: "  against the same call before", value: median(busyMs) / idleMs, unit: "times", most: 5 };
}

/** The company's servers are machines of their own in truth, and take no time from the member's. */
async function giveWayToProgram(profile: string): Promise<void> {
  for (const pid of await processesOf(profile)) {
    // The arguments of the process, by which the servers are told from the program. A process that
    // has ended meanwhile reads as an empty text and is passed over.
    const command = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
    if (/\/standins(?:Storage)?\.js/.test(command)) setPriority(pid, constants.priority.PRIORITY_LOW);
  }
}

/** As the page itself waits for it, in the middle of many. */
const callTime = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    // This function is sent to the page and runs there, so it can't use variables of this module;
    // the port and token come from the page's own object.
    const { desktop } = globalThis as any;
    const { NODE_SVR_PORT: port } = await desktop.getGlobal("BaseController").getConfig();
    const token = String(desktop.getGlobal("httpIpcToken"));
    const times: number[] = [];
    for (let call = 0; call < 100; call++) {
      const from = performance.now();
      const about = { method: "StatusManager.getOnLine", params: "[]", httpIpcToken: token, requestTime: String(Date.now()) };
      // One call after the other, each timed until its answer is parsed and not just until the
      // headers arrive.
      await (await fetch(`http://127.0.0.1:${port}/invoke`, { method: "POST", body: new URLSearchParams(about) })).json();
      times.push(performance.now() - from);
    }
    // Index 50 of 100 sorted times is the 51st smallest, so a few slow calls don't move the
    // result.
    return times.toSorted((one, other) => one - other)[50]!;
  });

// Ours

/** Completes when the server has them all, and the drive folder too. */
async function upload(page: Page, path: string, spaceId: string): Promise<void> {
  const { body: before } = await invokeFrom(page, "FileOperationManager.getTasks");
  // The ids known before the call; a task counts as new when its id is not among them. Until one
  // shows up the status is undefined and the loop goes on.
  const earlier = new Set(before.map(({ id }) => id));
  await invokeFrom(page, "FileOperationManager.upload", [path], spaceId, spaceId, "Client");
  for (;;) {
    const { body: tasks } = await invokeFrom(page, "FileOperationManager.getTasks");
    const status = tasks.find(({ id }) => !earlier.has(id))?.fileStatus;
    if (status === OPERATION_STATUS.SUCCESS) return;
    if (status === OPERATION_STATUS.FAIL) throw new Error(`${path} is not uploaded`);
    await delay(100); // each question costs the service a little
  }
}

async function download(page: Page, id: number): Promise<void> {
  await invokeFrom(page, "MissionManager.add", id, {}, "Client");
  await invokeFrom(page, "MissionManager.start", id, "Client");
  for (;;) {
    const { body: missions } = await invokeFrom(page, "MissionManager.getMissions");
    // Success is looked at before the error code. A mission not yet listed, or one without a code,
    // is simply asked for again.
    const mission = missions.find(({ fileItemId }) => fileItemId === id);
    if (mission?.transformSubState === TransformSubState.DownloadSuccess) return;
    if (mission?.transmitErrorCode) throw new Error(`${mission.name} fails with ${mission.transmitErrorCode}`);
    await delay(100); // each question costs the service a little
  }
}

/**
 * Turns the server's id of a file into the local one that download takes. The file must be in the
 * listing, or this throws.
 */
async function findRow(page: Page, spaceId: string, fileId: string): Promise<number> {
  return (await listSpace(page, spaceId)).find(({ file_id }) => file_id === fileId)!.local_id!;
}

async function listSpace(page: Page, spaceId: string) {
  const { body } = await invokeFrom(page, "FileListFetcher.listFileInDirByOrderType", spaceId, spaceId, false, 0, 50, 1, true);
  return body!.fileList;
}

// The least

/** Pieces have a padding of their own, so what comes out is no file: the work is the same. */
async function fetchBare(drive: DriveClient, file_id: string, target: string): Promise<void> {
  const asked = { func: Vorlix_DownloadFunc.kNewDownload, file_id };
  const { item } = await drive.ask<{ item: Record<"url" | "cookie_name" | "cookie_value", string> }>("disk/download", asked);
  const { nimbra_admin_port: port, cacert_path: authority } = drive.server;
  const url = item.url.replace(storageOrigin, `https://127.0.0.1:${port}`);
  // The numbered parameters are the authority, the cookie, the address and the target. With -f
  // curl fails on an HTTP error instead of passing the error page on to be decrypted.
  const fetch = `curl -sf --cacert "$1" -b "$2" "$3" | openssl enc -d -nopad ${cipher} -out "$4"`;
  await shell(fetch, authority, `${item.cookie_name}=${item.cookie_value}`, url, target);
}

async function sendBare(source: string, target: string): Promise<void> {
  // The digests are read through in full before sending starts, so their time adds to that of the
  // pipeline. Their results are not needed, only the work.
  const [md5, sha] = [createHash("md5"), createHash("sha1")];
  for await (const part of createReadStream(source, { highWaterMark: 1024 ** 2 }) as AsyncIterable<Buffer>) {
    md5.update(part);
    sha.update(part);
  }
  const receiver = spawn(process.execPath, ["-e", receive, target], { stdio: ["ignore", "pipe", "inherit"] });
  try {
    // The receiver prints its port once it listens, so waiting for this output also makes sure
    // that curl finds it ready.
    const [port] = (await once(receiver.stdout, "data")) as [Buffer];
    await shell(`openssl enc ${cipher} -in "$1" | curl -sf -T - "http://127.0.0.1:$2/"`, source, port.toString().trim());
  } finally {
    receiver.kill();
  }
}

const cipher = `-aes-128-cbc -K ${"0".repeat(32)} -iv ${"0".repeat(32)}`;
/**
 * Port 0 lets the system pick a free one. The answer is sent only after the file has taken
 * everything, so curl's time includes the writing. Under -e there is no script path, which makes
 * the target argv[1].
 */
const receive = `const server = require("http").createServer((request, response) =>
  request.pipe(require("fs").createWriteStream(process.argv[1])).on("finish", () => response.end()));
server.listen(0, "127.0.0.1", () => console.log(server.address().port));`;

/**
 * Values travel as arguments and not inside the script, so a path with spaces such as "up 0.bin"
 * stays whole. The second "bash" fills $0, and pipefail makes a failure in front of the pipe
 * count.
 */
const shell = (script: string, ...args: readonly string[]): Promise<unknown> =>
  promisify(execFile)("bash", ["-o", "pipefail", "-c", script, "bash", ...args]);

/**
 * Writes whole parts of 16 MiB, so sizes should be multiples of that: 1 GiB takes 64 parts, 128
 * MiB takes 8. Memory use stays at about a part at a time.
 */
async function writeRandom(path: string, sizeBytes: number): Promise<void> {
  const file = await open(path, "w");
  const part = 16 * 1024 ** 2;
  for (let at = 0; at < sizeBytes; at += part) await file.write(randomBytes(part));
  await file.close();
}

/**
 * Replaces the first 16 bytes in place. The length stays, but every digest of the whole file
 * changes, which is enough to make it new content.
 */
async function changeStart(path: string): Promise<void> {
  const file = await open(path, "r+");
  await file.write(randomBytes(16), 0, 16, 0);
  await file.close();
}

async function timeOf(task: () => Promise<unknown>): Promise<number> {
  const from = performance.now();
  await task();
  return performance.now() - from;
}

/**
 * The kernel gives the resident set in kB, so 204800 becomes 200. The read rejects once the
 * process is gone, and a status without that line gives NaN.
 */
async function residentMegabytes(pid: number): Promise<number> {
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(await readFile(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;
}
