import { execFileSync } from "node:child_process";
import {
  closeSync,
  fstatSync,
  futimesSync,
  readSync,
  utimesSync,
  constants,
  cpSync,
  existsSync,
  ftruncateSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { basename, dirname, extname, join, parse, relative } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { isCompanionName } from "@/node/service/sync/Disclosure";
import { findSpelled } from "@/node/service/disk/findSpelled.mjs";
import { identityOf } from "@/node/service/disk/Stats";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import type { Member } from "../../standins/company/company";
import { startStandins, type Standins } from "../../standins";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import type { Seat } from "../../standins/seats";
import { ClosedTexts } from "./ClosedTexts";
import { Contents, digestOf } from "./Contents";
import { Died, MemberProcess, timeOfDay } from "./memberProcess";
import { fileNames, keptFolders, type Act, type Step, type Who } from "./steps";

const firstFiles = ["docs/x.txt", "docs/y.txt", "plans/x.txt"];
const kindOfFolder = 1;
const mostRounds = 12;
const mostLooks = 4;
const filesToUnpack = 15;

type Client = {
  readonly who: Who;
  readonly profile: string;
  readonly seat: Seat;
  process: MemberProcess;
  /** What it has told of its work in this round, with the steps. */
  readonly log: string[];
  isOpen: boolean;
  isDiskFull: boolean;
  /** The whole drive folder was away or could not be read for a while. */
  wasBroken: boolean;
  /** How far the machine's clock is off. */
  clockMs: number;
  /** Whether its disk tells them. */
  readonly hasBirthTimes: boolean;
  /** Its disk takes names for the same that differ in letter case alone. */
  readonly foldsNames: boolean;
  /** The file that a program keeps open. */
  held?: number;
  /** What the member has taken out last, and from where. */
  taken?: { readonly at: string; readonly from: string };
  /** By their identities: files that look as they were, though somebody has saved them. */
  readonly timeKept: Set<string>;
};
type Space = { readonly id: string; readonly name: string };
type Entry = { readonly id: string; readonly isFolder: boolean };
/** Digests by path; of folders an empty text. */
type Tree = ReadonlyMap<string, string>;

/** Two members with a drive folder each, a colleague of theirs, and the servers between them. */
export class SyncWorld {
  /** Nothing has gone wrong since the clients were new. */
  private isSound = false;
  private roundCount = 0;
  /** How long it took until all was quiet after the last steps, with both clients open. */
  restedAfterMs = 0;
  /** By the folders in them that are kept in step. */
  private readonly spaces = new Map<string, Space>();
  private contents = new Contents("");
  private closed: ClosedTexts;
  /** Ends when the servers can be reached again. */
  private cutOff: Promise<void> = Promise.resolve();
  private outside = 0;
  /** Which of them has taken something out of the folder: it is no longer kept there. */
  private readonly removers = new Set<Who>();
  /** By their paths: what the server still has of it. */
  private readonly removed = new Map<string, Uint8Array>();
  /** By their identities: files that members have moved, and those that have taken the place of others. */
  private readonly moved = new Set<string>();
  private readonly replacing = new Set<string>();
  /** What only a backup had when that came back: it is not to go up again. */
  private readonly past = new Set<string>();
  /** A client has changed a file in the very moment in which its member did: nobody can say what should be left. */
  private isUnclear = false;
  private isClosed = false;
  /** What is being unpacked while other things happen. */
  private unpacking: Array<Promise<void>> = [];

  private constructor(
    private readonly folder: string,
    private readonly standins: Standins,
    private readonly clients: readonly [Client, Client],
    private readonly colleague: string,
    /** Sees what is open to everybody. */
    private readonly third: Member,
    private readonly entry: string,
  ) {
    this.closed = new ClosedTexts(standins.company, third);
  }

  /** The second client's disk may be another one. Without times of birth it gives the number of a deleted file to the next new one. `entry` is the program whose processes serve members. Both clients can be machines of the same one. */
  static async open(
    folder: string,
    entry: string,
    { areOneMember = false, haveBirthTimes = true, foldsNames = false } = {},
  ): Promise<SyncWorld> {
    const standins = await startStandins({ profile: join(folder, "0") });
    const openClient = async (who: Who): Promise<Client> => {
      const profile = join(folder, String(who));
      mkdirSync(profile, { recursive: true });
      const seat = who === 0 || areOneMember ? standins : await standins.join(profile);
      const log: string[] = [];
      const disk = { hasBirthTimes: who === 0 || haveBirthTimes, foldsNames: who === 1 && foldsNames };
      return {
        who,
        profile,
        seat,
        log,
        process: new MemberProcess(entry, log, disk),
        isOpen: false,
        isDiskFull: false,
        wasBroken: false,
        clockMs: 0,
        ...disk,
        timeKept: new Set(),
      };
    };
    const clients = [await openClient(0), await openClient(1)] as const;
    const own = await Promise.all(clients.map(async ({ seat }) => (await seat.control.halyx()).vid));
    const members = await standins.control.members();
    const [colleague, third] = members.map(({ vid }) => vid).filter((vid) => !own.includes(vid));
    dropSampleSpaces(standins);
    return new SyncWorld(folder, standins, [...clients], colleague!, standins.company.member(BigInt(third!))!, entry);
  }

  async close(): Promise<void> {
    this.isClosed = true;
    for (const { process } of this.clients) await process.end();
    await this.standins.close();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }

  /** Answers what is not as it should be afterwards. */
  async run(steps: readonly Step[]): Promise<readonly string[]> {
    await this.begin();
    this.isSound = false;
    const faults = await this.work(steps);
    this.isSound = faults.length === 0 && !this.isUnclear;
    return this.isUnclear ? [] : faults;
  }

  private async work(steps: readonly Step[]): Promise<readonly string[]> {
    for (const { log } of this.clients) log.length = 0;
    for (const step of steps) {
      for (const { log } of this.clients) log.push(`${timeOfDay()} === ${JSON.stringify(step)}`);
      if (!this.closed.isEmpty) for (const client of this.clients) this.closed.notePlaces(companyFolder(client));
      await this.act(step);
      await delay(step.pauseMs);
    }
    await this.endUnpacking();
    await this.cutOff;
    await this.control.behave();
    for (const client of this.clients) await this.leaveAlone(client);
    await Promise.all(this.clients.map((client) => this.start(client)));
    const beganAt = performance.now();
    let faults: readonly string[] = [];
    // On a busy machine something may still be on its way though all seems quiet.
    for (let tries = 0; tries < mostLooks; tries++) {
      const tree = await this.settle();
      await this.giveUpDeleted();
      this.restedAfterMs = performance.now() - beganAt;
      faults = tree ? await this.check(tree) : ["restless: one more round always changes something"];
      if (tree && faults.length === 0) return this.roundCount % 8 === 0 ? this.checkRestart(tree) : []; // a start takes its time
      await delay(1000);
    }
    return faults;
  }

  private get control(): Standins["control"] {
    return this.standins.control;
  }

  // The beginning

  private async begin(): Promise<void> {
    const { control, colleague, clients, spaces } = this;
    await control.behave();
    for (const { id } of spaces.values()) await control.removeSpace(colleague, id);
    this.roundCount++;
    this.contents = new Contents(`round ${this.roundCount}`);
    this.closed = new ClosedTexts(this.standins.company, this.third);
    this.removers.clear();
    this.removed.clear();
    this.moved.clear();
    this.replacing.clear();
    this.past.clear();
    for (const { profile } of clients) rmSync(join(profile, "backup"), { recursive: true, force: true });
    this.isUnclear = false;
    for (const client of clients) client.taken = undefined;
    const folderIds: string[] = [];
    for (const folder of keptFolders) {
      const name = `${folder} ${this.roundCount}`;
      const id = await control.addSpace(colleague, name);
      spaces.set(folder, { id, name });
      this.closed.watch(this.standins.company.space(id)!);
      const folderId = await control.addFile(colleague, id, folder, { kind: kindOfFolder });
      folderIds.push(folderId);
      for (const at of firstFiles.filter((file) => topOf(file) === folder))
        await control.putFile(colleague, id, basename(at), Buffer.from(this.contents.make("c")), { folderId });
    }
    await Promise.all(
      clients.map(async (client) => {
        if (!this.isSound) await this.wipe(client);
        await this.start(client);
        await client.process.ask("learnSpaces");
        for (const { id } of spaces.values()) await client.process.ask("hear", id);
        for (const folderId of folderIds) await client.process.ask("keep", folderId);
      }),
    );
    if (!(await this.settle())) throw new Error("the beginning does not settle");
  }

  /** No more faults, and nobody writes any more. */
  private async leaveAlone(client: Client): Promise<void> {
    this.letGo(client);
    await this.orDead(client.process.ask("dieAfter", Number.MAX_SAFE_INTEGER));
    if (!client.process.hasDied) limitFileSize("unlimited", client.process.pid);
    if (client.isDiskFull || client.wasBroken) this.touchKept(client); // it could not be noted, or nobody was watching
    client.isDiskFull = false;
    client.wasBroken = false;
  }

  /** What went wrong is not to go on. */
  private async wipe(client: Client): Promise<void> {
    await this.quit(client);
    for (const name of readdirSync(client.profile))
      if (name === "drive" || name.startsWith("member.sqlite")) rmSync(join(client.profile, name), { recursive: true });
  }

  private async quit(client: Client): Promise<void> {
    if (client.isOpen) await this.orDead(client.process.ask("close"));
    client.isOpen = false;
  }

  /** Tried again where the client dies meanwhile, or meets a fault before its sign-in. */
  private async start(client: Client): Promise<void> {
    if (client.process.hasDied) client.isOpen = false;
    if (!client.isOpen) this.touchKept(client);
    for (let tries = 0; !client.isOpen; tries++) {
      if (this.isClosed) throw new Error("the world is closed");
      if (client.process.hasDied) client.process = new MemberProcess(this.entry, client.log, client);
      try {
        await client.process.ask("open", client.profile, client.seat.file);
        client.isOpen = true;
      } catch (error) {
        if (tries === mostRounds) throw error;
        if (!client.process.hasDied) limitFileSize("unlimited", client.process.pid); // who can't open their store makes room
        await delay(150); // a disk that fails is whole again soon
      }
    }
  }

  /** Nobody can notice such a save while no client runs. The member saves once more. */
  private touchKept(client: Client): void {
    for (const path of filesBelow(join(client.profile, "drive"))) {
      const found = statSync(path, { throwIfNoEntry: false }); // the client may just have tried out what the disk can do
      if (found && client.timeKept.has(identityOf(found))) utimesSync(path, new Date(), new Date());
    }
    client.timeKept.clear();
  }

  private async orDead(task: Promise<unknown>): Promise<void> {
    await task.catch((error: unknown) => {
      if (!(error instanceof Died)) throw error;
    });
  }

  // What happens

  private async act(step: Act): Promise<void> {
    try {
      if ("who" in step) await this.actAs(this.clients[step.who], step);
      else if (step.do === "fail") await this.control.misbehave(step.fault);
      else if (step.do === "settle") await this.settle(3);
      else if (step.do === "cutLine") await this.cutLine(step.forMs);
      else if (step.do === "close") await this.closeServed(step.at);
      else await this.actOnServer(step);
    } catch (error) {
      ifQuicker(error);
    }
  }

  private async actAs(client: Client, step: Extract<Act, { who: Who }>): Promise<void> {
    const { process } = client;
    if (step.do === "quit") return this.quit(client);
    if (step.do === "start") return this.start(client);
    if (step.do === "unplug") return this.unplug(client, step.forMs);
    if (step.do === "backUp") return this.backUp(client);
    if (step.do === "restore") return this.restore(client, step.how);
    if (step.do === "hear" || step.do === "kill" || step.do === "fillDisk" || step.do === "jumpClock") {
      if (step.do === "jumpClock") client.clockMs += step.byMs;
      if (!client.isOpen || process.hasDied) return;
      if (step.do === "fillDisk") {
        client.isDiskFull = true;
        return limitFileSize(step.leftBytes, process.pid);
      }
      if (step.do === "kill") return this.orDead(process.ask("dieAfter", step.calls));
      if (step.do === "jumpClock") return this.orDead(process.ask("jumpClock", step.byMs));
      for (const { id } of this.spaces.values()) await process.ask("hear", id).catch(() => {}); // a fault, or its end
      return;
    }
    if (step.do === "moveInWindow" || step.do === "removeInWindow" || step.do === "makeFolderInWindow")
      return this.actInWindow(client, step);
    if (step.do === "breakDisk") {
      const folder = step.at === "" ? join(client.profile, "drive") : this.pathOf(client, step.at);
      if (client.isOpen) await this.orDead(process.ask("breakDisk", folder, step.forMs));
      client.wasBroken ||= step.at === "";
      return;
    }
    if (step.do === "putBack") return this.putBack(client);
    const path = this.pathOf(client, step.at);
    if (step.do !== "remove" && step.do !== "takeOut") this.giveUpRemoved("to" in step ? this.pathOf(client, step.to) : path);
    if (step.do === "save") await this.save(client, path, step.how);
    else if (step.do === "unpack") this.unpacking.push(this.unpack(client, path));
    else if (step.do === "writeOn") this.writeOn(client, path);
    else if (step.do === "makeFolder") mkdirSync(path, { recursive: true });
    else if (step.do === "keepEarlier") {
      const { dir, name, ext } = parse(path);
      this.move(client, path, step.how === ".old" ? `${path}.old` : join(dir, `${name} 2026${ext}`), false);
      await this.save(client, path, "write");
    } else if (step.do === "remove" || step.do === "takeOut") {
      const gone = join(client.profile, `gone${++this.outside}`);
      renameSync(path, gone); // in one moment, so that it is known what went
      if (step.do === "takeOut") client.taken = { at: gone, from: path };
      this.removers.add(client.who);
      const served = new Set((await this.readServed()).values()); // what is there stays: nothing that a member does in the folder deletes it
      for (const file of filesBelow(gone)) {
        const bytes = readFileSync(file);
        if (served.has(digestOf(bytes))) this.removed.set(join(path, relative(gone, file)), bytes);
        else this.contents.giveUp(bytes);
      }
    } else if (step.do === "copy") {
      const bytes = readFileSync(path);
      writeFileSync(this.pathOf(client, step.to), bytes, { flag: "wx" });
      this.contents.copy(bytes);
      this.closed.open(bytes);
    } else {
      // A folder becomes the one that the server has there: that of its old place is no longer kept.
      if (statSync(path).isDirectory() && (await this.listServed()).has(step.to)) this.removers.add(client.who);
      const target = this.pathOf(client, step.to);
      this.retake(step.to);
      const isSpelling = target === path; // one disk takes another letter case for another name, the other only a rename
      this.move(client, path, isSpelling ? join(dirname(path), basename(step.to)) : target, topOf(step.at) !== topOf(step.to));
    }
  }

  private async unplug(client: Client, forMs: number): Promise<void> {
    const { profile } = client;
    await this.endUnpacking();
    const drive = join(profile, "drive");
    renameSync(drive, `${drive}-away`);
    await delay(forMs);
    for (;;) {
      if (existsSync(drive)) renameSync(drive, join(profile, `gone${++this.outside}`));
      try {
        renameSync(`${drive}-away`, drive);
        client.wasBroken = true; // it takes a moment until somebody watches again
        return this.touchKept(client);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "ENOTEMPTY") throw error; // the program has just made another one
      }
    }
  }

  private putBack({ who, taken }: Client): void {
    if (!taken || existsSync(taken.from)) return;
    mkdirSync(dirname(taken.from), { recursive: true });
    renameSync(taken.at, taken.from);
    for (const path of filesBelow(taken.from)) this.contents.copy(readFileSync(path)); // the server may have it elsewhere by now
    this.removers.add(who);
  }

  private async cutLine(forMs: number): Promise<void> {
    await this.cutOff;
    for (const peer of ["drive", "storage"] as const) await this.control.misbehave({ peer, misdeed: { kind: "cut" } });
    this.cutOff = delay(forMs).then(() => this.control.behave());
  }

  /** Before and afterwards the members' clients come to rest: what they don't know yet to be closed they can't keep so. */
  private async closeServed(at: string): Promise<void> {
    const { clients, colleague, control } = this;
    await this.cutOff;
    await control.behave();
    const isFile = fileNames.includes(basename(at));
    await this.makeServedFolder(isFile ? dirname(at) : at);
    const isInside = (path: string): boolean => path === at || path.startsWith(`${at}/`);
    const listInside = async (): Promise<readonly string[]> =>
      Array.from(await this.listServed()).flatMap(([path, { isFolder }]) => (isInside(path) && !isFolder ? [path] : []));
    if ((await listInside()).length === 0) await this.put(isFile ? at : join(at, fileNames[0]!));
    await this.settle(3);
    const entry = (await this.listServed()).get(at);
    if (!entry) return; // a member has moved it meanwhile
    const vids = await Promise.all(clients.map(async ({ seat }) => (await seat.control.halyx()).vid));
    await control.limitFile(colleague, entry.id, Object.fromEntries(vids.map((vid) => [vid, AuthType.kEdit])));
    const texts: Uint8Array[] = [];
    for (const path of await listInside()) texts.push((await this.put(path))!);
    await this.settle(3);
    this.closed.close(
      texts,
      clients.map((client) => this.pathOf(client, at)).filter((path) => existsSync(path)),
    );
  }

  private async makeServedFolder(at: string): Promise<string> {
    const found = (await this.listServed()).get(at);
    if (found) return found.id;
    const folderId = await this.makeServedFolder(dirname(at));
    return this.control.addFile(this.colleague, this.spaces.get(topOf(at))!.id, basename(at), { folderId, kind: kindOfFolder });
  }

  private backUp({ profile }: Client): void {
    rmSync(join(profile, "backup"), { recursive: true, force: true });
    copyTree(join(profile, "drive"), join(profile, "backup"));
  }

  /** Everything else is quiet: whatever has gone up by then stays, and nothing older goes up. */
  private async restore(client: Client, how: "over" | "instead"): Promise<void> {
    const { profile, held } = client;
    const [drive, backup] = [join(profile, "drive"), join(profile, "backup")];
    if (!existsSync(backup)) return;
    await this.endUnpacking();
    await this.settle(3);
    const served = new Set((await this.readServed()).values());
    const digestsIn = (folder: string): string[] => filesBelow(folder).map((path) => digestOf(readFileSync(path)));
    const here = new Set(digestsIn(join(drive, "Acme")));
    for (const digest of [...here, ...digestsIn(backup)]) if (!served.has(digest)) this.contents.giveUp({ md5: digest });
    for (const digest of digestsIn(join(backup, "Acme"))) if (!served.has(digest) && !here.has(digest)) this.past.add(digest);
    if (how === "instead") renameSync(drive, join(profile, `gone${++this.outside}`));
    copyTree(backup, drive);
    if (held !== undefined && fstatSync(held).nlink === 0) this.letGo(client); // it was removed for the one of the backup
    await this.settle(3); // what is saved before goes aside if it looks like a file of the backup
  }

  private move(client: Client, from: string, to: string, isToOtherSpace: boolean): void {
    if (from === to) return;
    const isReplaced = existsSync(to);
    if (!isReplaced) mkdirSync(dirname(to), { recursive: true });
    const moved = filesBelow(from).map((file) => readFileSync(file));
    for (const file of filesBelow(from)) {
      const identity = identityOf(statSync(file));
      this.moved.add(identity);
      if (this.replacing.has(identity)) this.removers.add(client.who);
    }
    this.rename(client, from, to);
    this.closed.move(to, isToOtherSpace || isReplaced);
    if (!isSame(moved, to)) this.isUnclear = true;
    if (!isReplaced && !isToOtherSpace && client.hasBirthTimes) return;
    // The server keeps it in its old place, too: nothing that a member does in the folder deletes there.
    for (const bytes of moved) this.contents.copy(bytes);
    this.removers.add(client.who);
  }

  /** The client may be just as quick. */
  private rename(client: Client, from: string, to: string): void {
    if (!existsSync(to)) return renameSync(from, to);
    const file = openSync(to, "r"); // fails for a folder as the renaming would
    try {
      const replaced = readFileSync(file);
      this.replacing.add(identityOf(statSync(from)));
      renameSync(from, to);
      const old = fstatSync(file);
      if (old.nlink === 0) {
        this.contents.giveUp(replaced);
        const { held } = client;
        if (held !== undefined && identityOf(fstatSync(held)) === identityOf(old)) this.letGo(client); // nobody could keep what is written on there
      } else this.isUnclear = true; // it was another one
      // Moved and replaced before its client has looked, the file is gone from its old place, and a new one is here.
      if (this.moved.has(identityOf(old))) this.removers.add(client.who);
    } finally {
      closeSync(file);
    }
  }

  private letGo(client: Client): void {
    if (client.held !== undefined) closeSync(client.held);
    client.held = undefined;
  }

  private async actInWindow(client: Client, step: Extract<Act, { do: `${string}InWindow` }>): Promise<void> {
    if (!client.isOpen) return;
    const entries = await this.listServed();
    const target = "to" in step ? step.to : step.at;
    const folder = entries.get(dirname(target));
    const found = entries.get(step.at);
    const spaceId = this.spaces.get(topOf(target))!.id;
    let task: Promise<void> | undefined;
    if (step.do === "makeFolderInWindow") {
      this.retake(target);
      if (folder && !found) task = client.process.ask("makeFolderInWindow", basename(target), spaceId, folder.id);
    } else if (step.do === "removeInWindow") {
      if (!found) return;
      // A colleague may have moved it just now: then the copy lies where it was.
      const copy = await client.process.ask("copyOf", found.id).catch(() => "");
      const place = copy || this.pathOf(client, step.at);
      for (const path of filesBelow(place)) {
        this.contents.giveUp(readFileSync(path));
        // The member has just moved it there: the server still has it where it was, and it is no longer kept here.
        if (!entries.has(join(step.at, relative(place, path)))) this.removers.add(client.who);
      }
      // What is being unpacked there goes along.
      task = client.process.ask("removeInWindow", found.id).finally(() => this.giveUpTrashed(client, place));
    } else if (found && folder && !entries.has(target) && !`${target}/`.startsWith(`${step.at}/`)) {
      this.retake(target);
      if (!this.closed.staysClosed(found.id, spaceId))
        for (const [path, { id, isFolder }] of entries)
          if (!isFolder && `${path}/`.startsWith(`${step.at}/`)) this.closed.openFile(id);
      task = client.process.ask("moveInWindow", found.id, spaceId, folder.id, basename(target));
    }
    await task?.catch(() => {}); // the page says so
  }

  /** Some programs delete a file and write it anew: what comes to its place is its next version. */
  private giveUpRemoved(path: string): void {
    const bytes = this.removed.get(path);
    if (bytes) this.contents.giveUp(bytes);
  }

  private giveUpTrashed({ profile }: Client, place: string): void {
    const drive = join(profile, "drive");
    const trashed = filesBelow(join(drive, ".Temp", ".trash")).filter((path) => path.includes(`/${relative(drive, place)}/`));
    for (const path of trashed) this.contents.giveUp(readFileSync(path));
  }

  /** Into the same file as before, though it may have been moved, replaced or removed meanwhile. */
  private writeOn(client: Client, path: string): void {
    client.held ??= openSync(path, constants.O_RDWR | constants.O_CREAT);
    const text = this.contents.make("ab"[client.who]!);
    const size = fstatSync(client.held).size;
    const replaced = Buffer.alloc(size);
    readSync(client.held, replaced, 0, size, 0);
    this.closed.save(path, Buffer.from(text), replaced);
    ftruncateSync(client.held, 0);
    writeSync(client.held, text, 0);
    this.contents.hide(text);
    if (size > 0) this.contents.giveUp(replaced);
  }

  private async save(client: Client, path: string, how: Extract<Act, { do: "save" }>["how"]): Promise<void> {
    const { who, clockMs } = client;
    const bytes = Buffer.from(this.contents.make("ab"[who]!));
    const savedAt = (Date.now() + clockMs) / 1000;
    mkdirSync(dirname(path), { recursive: true });
    if (how === "replace") {
      const draft = `${path}.part`;
      this.closed.save(path, bytes, existsSync(path) ? readFileSync(path) : Buffer.of());
      writeFileSync(draft, bytes);
      if (clockMs !== 0) utimesSync(draft, savedAt, savedAt);
      return this.rename(client, draft, path);
    }
    const file = openSync(path, constants.O_RDWR | constants.O_CREAT);
    try {
      const replaced = readFileSync(file);
      this.closed.save(path, bytes, replaced);
      if (how === "backUp" && replaced.length > 0) this.keepBackups(client, path, replaced);
      const [own, reference] = [`/proc/${process.pid}/fd/${file}`, join(client.profile, "time")];
      const keepsTime = how === "keepTime" && replaced.length > 0;
      if (keepsTime) execFileSync("touch", ["-r", own, reference]); // with all its digits
      ftruncateSync(file, 0);
      const firstBytes = how === "slowly" ? 20 : bytes.length;
      writeSync(file, bytes, 0, firstBytes, 0);
      const { ino } = fstatSync(file);
      if (statSync(path, { throwIfNoEntry: false })?.ino !== ino) this.contents.hide(bytes); // the client was just as quick
      if (how === "slowly") {
        this.contents.halve(bytes, firstBytes);
        await delay(150);
        writeSync(file, bytes, firstBytes, bytes.length - firstBytes, firstBytes);
      }
      if (keepsTime) {
        execFileSync("touch", ["-r", reference, own]);
        client.timeKept.add(identityOf(fstatSync(file)));
      } else if (clockMs !== 0) futimesSync(file, savedAt, savedAt);
      if (replaced.length > 0) this.contents.giveUp(replaced);
    } finally {
      closeSync(file);
    }
  }

  /** Under names of the program's own, as bookkeeping programs do it. */
  private keepBackups({ who }: Client, path: string, replaced: Uint8Array): void {
    const log = Buffer.from(this.contents.make("ab"[who]!));
    const count = ++this.outside;
    this.closed.save(path, log, replaced);
    this.contents.copy(replaced);
    writeFileSync(`${path}.${count}${extname(path)}`, replaced);
    writeFileSync(`${path}.${count}.log`, log);
  }

  /** New folders with files in them, one after the other, wherever the folder is meanwhile. */
  private async unpack(client: Client, path: string): Promise<void> {
    const name = `new${++this.outside}`;
    for (let count = 0; count < filesToUnpack; count++) {
      await this.save(client, join(path, name, `${count % 3}`, `${count}.txt`), "write").catch(ifQuicker);
      await delay(10);
    }
  }

  private async endUnpacking(): Promise<void> {
    await Promise.all(this.unpacking.splice(0));
  }

  private async actOnServer(step: Extract<Act, { do: "put" | "removeServed" | "moveServed" }>): Promise<void> {
    const { closed, control, colleague } = this;
    if (step.do === "put") {
      await this.put(step.at);
      return;
    }
    const entries = await this.listServed();
    const found = entries.get(step.at);
    if (step.do === "removeServed") {
      if (found) await control.removeFile(colleague, found.id);
      return;
    }
    const folderId = entries.get(dirname(step.to))?.id;
    const spaceId = this.spaces.get(topOf(step.to))!.id;
    if (!found || !folderId || entries.has(step.to) || `${step.to}/`.startsWith(`${step.at}/`)) return;
    if (!closed.staysClosed(found.id, spaceId)) return;
    this.retake(step.to);
    const isMoved = dirname(step.at) !== dirname(step.to);
    const id = isMoved ? await control.moveFile(colleague, found.id, spaceId, folderId) : found.id;
    await control.renameFile(colleague, id, basename(step.to));
  }

  /** Answers what the colleague has written; nothing when there is no place for it. */
  private async put(at: string): Promise<Uint8Array | undefined> {
    const { control, colleague } = this;
    const entries = await this.listServed();
    const found = entries.get(at);
    const folderId = entries.get(dirname(at))?.id;
    if (found?.isFolder || !folderId) return undefined;
    const bytes = Buffer.from(this.contents.make("c"));
    if (found) {
      // Both begin with the version of this moment.
      const [replaced] = await Promise.all([control.contentOf(found.id), control.putVersion(colleague, found.id, bytes)]);
      this.contents.giveUp(replaced);
      this.closed.follow(bytes, replaced);
    } else {
      this.retake(at);
      await control.putFile(colleague, this.spaces.get(topOf(at))!.id, basename(at), bytes, { folderId });
    }
    return bytes;
  }

  /** What was closed there before says nothing about what is there now. */
  private retake(at: string): void {
    for (const client of this.clients) this.closed.retake(this.pathOf(client, at));
  }

  /** Nobody deletes on the server but by a step. What has come into a folder meanwhile goes with it. */
  private async giveUpDeleted(): Promise<void> {
    for (const { id } of this.spaces.values())
      for (const { id: fileId, isFolder, deletion } of this.standins.company.space(id)!.entries.values())
        if (!isFolder && deletion && !deletion.isFinal) this.contents.giveUp(await this.control.contentOf(fileId));
  }

  // The end

  /** Completes when one more round has changed nothing: no file, and not a byte sent. Undefined when it never does. */
  private async settle(rounds = mostRounds): Promise<Tree | undefined> {
    await this.cutOff;
    let last = "";
    for (let round = 0; round < rounds; round++) {
      await Promise.all(
        this.clients.map(async (client) => {
          await this.start(client);
          await this.orDead(
            client.process.ask(
              "rest",
              [...this.spaces.values()].map(({ id }) => id),
            ),
          );
        }),
      );
      const tree = await this.readServed();
      const now = await this.describe(tree);
      if (now === last) return tree;
      last = now;
    }
    return undefined;
  }

  private async check(served: Tree): Promise<string[]> {
    const faults: string[] = [];
    for (const client of this.clients) {
      const name = "ab"[client.who]!;
      const local = new Set(this.copiesOf(client).keys());
      const kept = new Set(this.closed.isEmpty ? [] : await this.listKept(client));
      for (const path of local) {
        const own = digestOf(readFileSync(this.pathOf(client, path)));
        const theirs = served.get(path);
        if (theirs === undefined && kept.has(path)) continue;
        if (theirs === undefined) faults.push(`apart: only ${name} has ${path}, ${this.contents.nameOf(own)}`);
        else if (own !== theirs)
          faults.push(`apart: ${name} has ${this.contents.nameOf(own)} as ${path}, the server ${this.contents.nameOf(theirs)}`);
      }
      const temporary = join(client.profile, "drive", ".Temp");
      for (const path of filesBelow(temporary).map((file) => relative(temporary, file)))
        if (!path.startsWith(".trash/")) faults.push(`left: ${name} has ${path} in .Temp`);
      if (this.removers.has(client.who)) continue;
      for (const [path, digest] of served)
        if (digest !== "" && !local.has(path)) faults.push(`apart: ${name} lacks ${path}, ${this.contents.nameOf(digest)}`);
    }
    // Somebody may have written on into a file that they had removed.
    const isFilePlace = (name: string): boolean => name === "drive" || name.startsWith("gone");
    const withdrawn = new Set(this.clients.flatMap(listWithdrawn)); // the member has not removed these
    const isSomewhere = (digest: string): boolean =>
      this.clients.some(({ profile }) =>
        readdirSync(profile)
          .filter(isFilePlace)
          .flatMap((name) => filesBelow(join(profile, name)))
          .some((path) => !withdrawn.has(path) && digestOf(readFileSync(path)) === digest),
      );
    for (const [path, digest] of served)
      if (this.past.has(digest)) faults.push(`set back: ${path} is ${this.contents.nameOf(digest)} from a backup again`);
    for (const [digest, name] of this.closed.findRead())
      faults.push(`told: a third member could read ${this.contents.nameOf(digest)} as ${name}`);
    const isHere = (digest: string): boolean => !this.closed.isEmpty && this.isInSight(digest);
    return [...faults, ...this.contents.check([...served.values()].filter(Boolean), isSomewhere, isHere)];
  }

  /** What may hold something closed stays here: the member was asked about it, or programs keep such files beside others. */
  private async listKept(client: Client): Promise<readonly string[]> {
    const ids = [...this.spaces.values()].map(({ id }) => id);
    const answered = await client.process.ask("keptPlaces", ids);
    const isCompanion = (path: string): boolean => fileNames.some((name) => isCompanionName(basename(path), name));
    const isAnswered = (path: string): boolean => answered.some((place) => `${path}/`.startsWith(`${place}/`));
    return [...this.copiesOf(client).keys()].filter((path) => isCompanion(path) || isAnswered(path));
  }

  /** In a folder of the company: that of what goes up, or that beside it. */
  private isInSight(digest: string): boolean {
    return this.clients.some(({ profile }) => {
      const drive = join(profile, "drive");
      const folders = readdirSync(drive).filter((name) => name.startsWith("Acme"));
      return folders.some((name) => filesBelow(join(drive, name)).some((path) => digestOf(readFileSync(path)) === digest));
    });
  }

  private async checkRestart(served: Tree): Promise<string[]> {
    const before = await this.describe(served);
    for (const client of this.clients) {
      client.timeKept.clear(); // they are on the server
      await this.quit(client);
    }
    const tree = await this.settle();
    const after = tree && (await this.describe(tree));
    return after === before ? [] : [`restless: a start changes\n${before}\nto\n${after}`];
  }

  private pathOf({ profile, foldsNames }: Client, at: string): string {
    const path = join(profile, "drive", "Acme", this.spaces.get(topOf(at))!.name, at);
    return foldsNames ? findSpelled(path) : path;
  }

  /** Where they lie, by their paths below the space. */
  private copiesOf(client: Client): ReadonlyMap<string, string> {
    const copies = new Map<string, string>();
    for (const folder of keptFolders) {
      const top = dirname(this.pathOf(client, folder));
      for (const path of filesBelow(top)) copies.set(relative(top, path), path);
    }
    return copies;
  }

  /** Tells whether anybody has done anything meanwhile. */
  private async describe(served: Tree): Promise<string> {
    const lastTransfer = (await this.control.requests({ peer: "storage" })).at(-1)?.number; // the stand-ins forget the first ones
    const copies = this.clients.map((client) =>
      Array.from(this.copiesOf(client), ([at, path]) => {
        const { ino, size, mtimeMs } = statSync(path);
        return `${at} ${ino} ${size} ${mtimeMs}`;
      }),
    );
    return JSON.stringify([lastTransfer, [...served], copies]);
  }

  private async listServed(): Promise<ReadonlyMap<string, Entry>> {
    const found = new Map<string, Entry>();
    for (const { id: spaceId } of this.spaces.values()) {
      const entries = await this.control.filesOf(this.colleague, spaceId);
      const byId = new Map(entries.map((entry) => [entry.id, entry]));
      const pathOf = (id: string): string => {
        const entry = byId.get(id);
        return entry ? join(pathOf(entry.parentId), entry.name) : "";
      };
      for (const { id, kind } of entries) found.set(pathOf(id), { id, isFolder: kind === kindOfFolder });
    }
    return found;
  }

  private async readServed(): Promise<Tree> {
    const tree = new Map<string, string>();
    for (const [path, { id, isFolder }] of await this.listServed())
      tree.set(path, isFolder ? "" : (await this.control.contentOf(id)).md5);
    return new Map([...tree].toSorted(([one], [other]) => one.localeCompare(other)));
  }

  /** What each side has, for whoever looks into a failure. */
  async tell(): Promise<string> {
    const served = await this.readServed();
    const lines = [...served].map(([path, digest]) => `  ${path} ${digest && this.contents.nameOf(digest)}`);
    for (const client of this.clients) {
      const drive = join(client.profile, "drive");
      lines.push(`${"ab"[client.who]}:`);
      for (const path of filesBelow(drive)) {
        const digest = existsSync(path) ? digestOf(readFileSync(path)) : ""; // the private trash makes room at any moment
        if (this.contents.has(digest)) lines.push(`  ${relative(drive, path)} ${this.contents.nameOf(digest)}`);
      }
      for (const { id } of this.spaces.values())
        lines.push(...(await client.process.ask("rows", id).catch((error: unknown) => [String(error)])));
      lines.push(...client.log);
    }
    return ["server:", ...lines].join("\n");
  }
}

/** Somebody else was, as it happens to members. */
function ifQuicker(error: unknown): void {
  const { code = "" } = error as NodeJS.ErrnoException;
  if (!["ENOENT", "EEXIST", "ENOTDIR", "EISDIR", "ENOTEMPTY", "EINVAL"].includes(code)) throw error;
}

function isSame(contents: readonly Buffer[], path: string): boolean {
  try {
    const now = filesBelow(path).map((file) => readFileSync(file));
    return now.length === contents.length && now.every((bytes, at) => bytes.equals(contents[at]!));
  } catch {
    return false; // something is on its way elsewhere
  }
}

const companyFolder = ({ profile }: Client): string => join(profile, "drive", "Acme");

/** With the times, as tools for backups do it. */
const copyTree = (from: string, to: string): void => cpSync(from, to, { recursive: true, force: true, preserveTimestamps: true });

const topOf = (at: string): string => at.split("/", 1)[0]!;

/** Copies in the private trash that had to make way for what somebody else has done. */
function listWithdrawn({ profile }: Client): readonly string[] {
  const trash = join(profile, "drive", ".Temp", ".trash");
  return (existsSync(trash) ? readdirSync(trash) : []).flatMap((day) => {
    const notes = join(trash, day, "served");
    const lines = existsSync(notes) ? readFileSync(notes, "utf8").split("\n").slice(0, -1) : [];
    const parsed = lines.map((line) => JSON.parse(line) as { readonly path: string; readonly isWithdrawn?: true });
    return parsed.filter(({ isWithdrawn }) => isWithdrawn).map(({ path }) => join(trash, day, path));
  });
}

/** Every comparison looks into all spaces. */
function dropSampleSpaces({ company }: Standins): void {
  for (const member of company.members)
    for (const space of company.spacesOf(member)) if (space.type === SpaceType.spaceNormal) company.removeSpace(space);
}

const markers = new Set([".Nimbra", ".lock", "served", "date"]);

function filesBelow(path: string): readonly string[] {
  if (!existsSync(path)) return [];
  if (lstatSync(path).isFile()) return [path];
  try {
    return readdirSync(path, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !markers.has(entry.name))
      .map((entry) => join(entry.parentPath, entry.name))
      .toSorted();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return filesBelow(path); // a client at work has just taken a folder away
  }
}
