import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { writeSync } from "node:fs";
import fs from "node:fs/promises";
import https from "node:https";
import { syncBuiltinESMExports } from "node:module";
import { createInterface } from "node:readline";
import { setTimeout as delay } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { setLogSink } from "@/common/logsink";
import { shortTimes, waitUntilQuiet } from "@/node/service/sync/drive.fixture";
import { withoutBirthTimes } from "@/node/service/disk/birthTimes.fixture";
import { breakDisk, mendDisk } from "@/node/service/disk/brokenDisk.fixture";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { openControl } from "../../standins/control";
import type { StandinsFile } from "../../standins/profile";

let member: TestMember | undefined;
let callsLeft = Infinity;
let mending: NodeJS.Timeout | undefined;
/** From then on nothing waits for the disk. */
let wholeAt = 0;
/** How far the member's clock is off. */
let clockMs = 0;
const stdout = 1;
const longestWorkMs = 30_000;
/** As seen from `dist`, too. */
const foldingDisk = new URL("../../src/node/service/disk/foldingDisk.mjs", import.meta.url).href;
const quietMs = 100;
/** The member never sends up what may hold something closed. */
const keepHere = "仅保存在本机";

const opened = (): TestMember => {
  if (!member) throw new Error("the member's client is closed");
  return member;
};

/** For logs. */
export const timeOfDay = (): string => new Date().toISOString().slice(14, 23);

/** What a client does when it is told to, in its own process. */
const commands = {
  async open(profile: string, file: StandinsFile): Promise<void> {
    member = await openMemberAt(profile, { file, control: openControl(file.control) }, shortTimes);
    member.answerBox = ({ buttons = [] }) => Math.max(0, buttons.indexOf(keepHere));
    await commands.learnSpaces().catch(() => {}); // those of the last time are known
    await member.drive.start();
  },
  async close(): Promise<void> {
    await member?.signIn.leave(); // first of all, as the account does it
    await member?.close();
    member = undefined;
  },
  async learnSpaces(): Promise<void> {
    await opened().RoomManager.getRoomListExceptTrashRoom({}, false);
  },
  /** As the shell does when it hears that somebody has changed the space. */
  async hear(spaceId: string): Promise<void> {
    const { FileListFetcher: fetcher, corpId } = opened();
    await fetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  },
  /** The member wants the folder on this machine, now and later. */
  async keep(folderId: string): Promise<void> {
    const { MissionManager: missions, tables } = opened();
    const row = await tables.files.getFileItemByRemoteFileId(folderId);
    if (!row) throw new Error("the folder is not listed");
    await missions.downloadDir(row.local_id!);
  },
  /** Does whatever is left to do. Whoever asks finds out whether there was an end to it. */
  async rest(spaceIds: readonly string[]): Promise<void> {
    await delay(Math.max(0, wholeAt - performance.now()));
    for (const spaceId of spaceIds) await commands.hear(spaceId);
    await opened().drive.compareHeld();
    opened().drive.compareAll(); // on a busy machine notices take their time
    await Promise.race([waitUntilQuiet(opened(), quietMs), delay(longestWorkMs)]);
  },
  /** As pages call it. What is not listed yet can't be chosen. */
  async moveInWindow(fileId: string, spaceId: string, folderId: string, name: string): Promise<void> {
    const { FileOperator: operator, corpId, tables } = opened();
    const row = await tables.files.getFileItemByRemoteFileId(fileId);
    if (row && row.father_id !== folderId) await operator.move([fileId], corpId, folderId, spaceId);
    const isThere = row?.space_id === spaceId; // in another space it has another id
    if (isThere && row.name !== name) await operator.rename(fileId, corpId, name);
  },
  async removeInWindow(fileId: string): Promise<void> {
    const { FileOperator: operator, corpId, tables } = opened();
    const row = await tables.files.getFileItemByRemoteFileId(fileId);
    if (row) await operator.delete([row.local_id!], corpId);
  },
  /** Where it lies on this machine; empty when it does not. */
  async copyOf(fileId: string): Promise<string> {
    const row = await opened().tables.files.getFileItemByRemoteFileId(fileId);
    return row ? opened().local.disk.copyPath(row) : "";
  },
  /** Below their spaces: what the member has been asked about, and keeps on this machine. */
  async keptPlaces(spaceIds: readonly string[]): Promise<readonly string[]> {
    const answers = await Promise.all(spaceIds.map((id) => opened().tables.disclosureAnswers.list(id)));
    return answers.flat().flatMap(({ diskPath, mayGoUp }) => (mayGoUp ? [] : diskPath));
  },
  async makeFolderInWindow(name: string, spaceId: string, folderId: string): Promise<void> {
    await opened().FileOperator.createDirectory(name, opened().corpId, spaceId, folderId);
  },
  async jumpClock(byMs: number): Promise<void> {
    clockMs += byMs;
  },
  /** What the client could not do it does at its next look. */
  async breakDisk(folder: string, forMs: number): Promise<void> {
    breakDisk(folder);
    clearTimeout(mending);
    mending = setTimeout(mendDisk, forMs);
    wholeAt = performance.now() + forMs + 2 * shortTimes.watchCheckMs;
  },
  async dieAfter(calls: number): Promise<void> {
    callsLeft = calls;
  },
  async rows(spaceId: string): Promise<readonly string[]> {
    const store = await opened().tables.files.getSqliteHelper();
    const columns =
      "file_id, father_id, name, file_status, relativePath, diskPath, versionState, transformSubState, syncFlag, uploadFilePath";
    return (await store.query(`select ${columns} from File where space_id=?`, [spaceId])).map((row) => JSON.stringify(row));
  },
};

type Commands = typeof commands;
type Question = { readonly id: number; readonly name: keyof Commands; readonly args: readonly unknown[] };
type Answer = { readonly id: number; readonly value?: unknown; readonly error?: string };

/** Every call that leaves something behind is a moment at which the process may end. */
function countCalls(): void {
  const count = (): void => {
    if (--callsLeft <= 0) process.kill(process.pid, "SIGKILL");
  };
  const watch = (owner: object, names: readonly string[]): void => {
    const functions = owner as Record<string, (...args: unknown[]) => unknown>;
    for (const name of names) {
      const real = functions[name]!;
      functions[name] = function (this: unknown, ...args) {
        count();
        return real.apply(this, args);
      };
    }
  };
  watch(fs, ["appendFile", "copyFile", "link", "mkdir", "open", "rename", "rm", "rmdir", "unlink", "writeFile"]);
  watch(https, ["request"]);
  watch(Worker.prototype, ["postMessage"]);
  syncBuiltinESMExports();
}

function letClockJump(): void {
  const { now } = Date;
  const jumped = (): number => now() + clockMs;
  globalThis.Date = new Proxy(Date, {
    construct: (date, args, self) => Reflect.construct(date, args.length === 0 ? [jumped()] : args, self) as object,
    get: (date, name) => (name === "now" ? jumped : Reflect.get(date, name)),
  });
}

export function serveMember(): void {
  countCalls();
  letClockJump();
  // At once, so that a killed one has told all: neither a full disk nor a busy reader loses a line.
  setLogSink(({ msg }) => {
    if (!msg[1]?.includes("TimingLogger")) writeSync(stdout, `${timeOfDay()} ${msg.slice(1).join(" ").replaceAll("\n", " ")}\n`);
  }, process.pid);
  process.on("disconnect", () => process.exit());
  process.on("message", ({ id, name, args }: Question) => {
    const run = commands[name] as (...args: readonly unknown[]) => Promise<unknown>;
    const answer = (more: Omit<Answer, "id">): void => void process.send?.({ id, ...more });
    run(...args).then(
      (value) => answer({ value }),
      (error: Error) => answer({ error: error.stack ?? error.message }),
    );
  });
}

/** The client died before it could answer. */
export class Died extends Error {}

/** A member's client in a process of its own, which can be killed. */
export class MemberProcess {
  private readonly child: ChildProcess;
  private readonly waiting = new Map<number, (answer: Answer | undefined) => void>();
  private count = 0;
  hasDied = false;

  get pid(): number {
    return this.child.pid!;
  }

  /** `log` is what the client has told of its work. */
  constructor(entry: string, log: string[], { hasBirthTimes = true, foldsNames = false } = {}) {
    const disks = [...(hasBirthTimes ? [] : [withoutBirthTimes]), ...(foldsNames ? [foldingDisk] : [])];
    const stdio = ["ignore", "pipe", "ignore", "ipc"] as const;
    const execArgv = disks.flatMap((disk) => ["--import", disk]);
    this.child = fork(entry, ["member"], { execArgv, env: { ...process.env, NB_STRICT: "1" }, stdio: [...stdio] });
    createInterface(this.child.stdout!).on("line", (line) => log.push(line));
    this.child.on("message", (answer: Answer) => this.waiting.get(answer.id)?.(answer));
    this.child.once("exit", () => {
      this.hasDied = true;
      for (const done of this.waiting.values()) done(undefined);
    });
  }

  async ask<Name extends keyof Commands>(
    name: Name,
    ...args: Parameters<Commands[Name]>
  ): Promise<Awaited<ReturnType<Commands[Name]>>> {
    if (this.hasDied) throw new Died();
    const id = ++this.count;
    const answer = await new Promise<Answer | undefined>((done) => {
      this.waiting.set(id, done);
      this.child.send({ id, name, args } satisfies Question, () => {}); // a dead one answers by its exit
    });
    this.waiting.delete(id);
    if (!answer) throw new Died();
    if (answer.error !== undefined) throw new Error(`${name}: ${answer.error}`);
    return answer.value as Awaited<ReturnType<Commands[Name]>>;
  }

  async end(): Promise<void> {
    if (this.hasDied) return;
    const exited = once(this.child, "exit");
    this.child.disconnect();
    await exited;
  }
}
