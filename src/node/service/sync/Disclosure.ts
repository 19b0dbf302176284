import type { Stats } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { basename, dirname, extname, join, relative, sep } from "node:path";
import { Logger } from "@/common/logsink";
import type { DisclosureAnswer } from "@/node/model/db_model/user_domain_model/DisclosureAnswer";
import { isRestricted } from "@/node/model/db_model/user_domain_model/fileRules";
import type { LeftPlace } from "@/node/model/db_model/user_domain_model/LeftPlace";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import { identityOf, look } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { isFolderRow } from "@/node/service/sync/matchFolders";
import type { ServedFolder } from "@/node/service/sync/PathParser";

/** What comes in one moment is asked about together. */
const gatheringMs = 300;

type DisclosureParts = {
  readonly signIn: Pick<SignIn, "tables" | "signal">;
  readonly local: Pick<LocalFiles, "disk" | "privateFolder">;
  readonly boxes: Pick<DriveBoxes, "askWhetherOpen">;
  readonly fileEvents: Pick<FileEvents, "emit">;
};

type Entry = { readonly path: string; readonly place: string; readonly found: Stats };
type Asked = Omit<Entry, "found"> & { readonly spaceId: string };

/** What tells of the new entries of one folder. Places are below the space's folder. */
type Facts = {
  /** Where restricted entries of the space have been. */
  readonly left: readonly LeftPlace[];
  readonly answers: readonly DisclosureAnswer[];
  /** Of restricted files that are or were in the folder. */
  readonly names: readonly string[];
  /** The folder and those above it: their places, with their identities. */
  readonly folders: ReadonlyMap<string, string>;
  /** Their ids on the server: what is restricted with one of them stays so there. */
  readonly folderIds: ReadonlySet<string>;
  /** Paths of files that are on their way already, or have failed to go. */
  readonly begun: ReadonlySet<string>;
};

/**
 * A new file is open to all who see its folder. So whatever the sync drive takes for new is asked about here first: can we be sure that it
 * holds nothing restricted? Where nobody can tell, the entry stays in its place, and the member decides.
 */
export class Disclosure {
  private readonly log = new Logger("Disclosure");
  /** Paths about which the member has not answered yet. A later start asks again. */
  private readonly asked = new Set<string>();
  private readonly waiting: Asked[] = [];
  private asking: Promise<void> = Promise.resolve();

  constructor(private readonly parts: DisclosureParts) {}

  /** Those of the new entries of a folder that may go up. */
  async findOpen(paths: readonly string[], folder: ServedFolder): Promise<ReadonlySet<string>> {
    const { tables } = this.parts.signIn;
    if (paths.length === 0 || !(await tables.files.hasRestricted())) return new Set(paths);
    const room = await tables.rooms.getRoomByRoomId(folder.spaceId);
    const top = room ? this.parts.local.disk.localPath(room) : "";
    const facts = await this.gatherFacts(folder, top, dirname(paths[0]!));
    const open = new Set<string>();
    for (const path of paths) {
      const found = await look(path);
      const entry = found && { path, place: relative(top, path), found };
      if (!entry || (await this.isKept(entry, folder, facts)) || isCompanion(entry, facts)) continue;
      if (isAllowed(entry, facts) || !(await this.isDoubtful(entry, facts))) open.add(path);
      else this.ask({ path, place: entry.place, spaceId: folder.spaceId });
    }
    return open;
  }

  private async gatherFacts({ spaceId, id }: ServedFolder, top: string, folder: string): Promise<Facts> {
    const { disclosureAnswers, files, leftPlaces } = this.parts.signIn.tables;
    const places = await leftPlaces.list(spaceId);
    const rows = await files.getFileItemByRemoteFileIds(places.map(({ file_id }) => file_id));
    const opened = new Set(rows.flatMap((row) => (isRestricted.holds(row) ? [] : row.file_id)));
    const left = places.filter(({ file_id }) => !opened.has(file_id));
    const restricted = (await files.listRestricted(id)).map((row) => row.diskPath || row.relativePath);
    const leftHere = left.flatMap((one) =>
      !isFolderRow(one) && join(top, dirname(one.diskPath)) === folder ? one.diskPath : [],
    );
    const folders = new Map<string, string>();
    for (let path = folder; path.startsWith(top + sep); path = dirname(path)) {
      const found = await look(path);
      if (found) folders.set(relative(top, path), identityOf(found));
    }
    return {
      left,
      answers: await disclosureAnswers.list(spaceId),
      names: [...restricted, ...leftHere].map((place) => basename(place)),
      folders,
      folderIds: new Set((await files.getFileItemByRemoteFileId(id))?.allParentIds),
      begun: new Set((await files.getUploadsFrom(folder)).map(({ uploadFilePath }) => uploadFilePath)),
    };
  }

  /**
   * A file that the member keeps here is kept in its place, also once it was saved by way of another one. A folder is kept with all that is in
   * it, as long as it is the same: a colleague may make one of that name.
   */
  private async isKept({ place, found }: Entry, { spaceId }: ServedFolder, { answers, folders }: Facts): Promise<boolean> {
    const kept = answers.filter(({ mayGoUp }) => !mayGoUp);
    if (kept.some(({ diskPath, statIno }) => folders.get(diskPath) === statIno)) return true;
    const own = kept.find(({ diskPath }) => diskPath === place);
    const statIno = identityOf(found);
    if (!own || own.statIno === statIno) return own !== undefined;
    // Under another name it is known by that.
    if (found.isFile())
      await this.parts.signIn.tables.disclosureAnswers.save([{ space_id: spaceId, diskPath: place, statIno, mayGoUp: false }]);
    return found.isFile();
  }

  private async isDoubtful({ path, place, found }: Entry, { left, answers, names, folders, folderIds }: Facts): Promise<boolean> {
    const { files } = this.parts.signIn.tables;
    const earlier = left.filter(
      ({ diskPath, file_id }) => (diskPath === place || folders.has(diskPath)) && !folderIds.has(file_id),
    );
    if (earlier.length > 0) {
      const owner = await files.getFileByLocalPath(path); // perhaps what was there has only been taken away here
      if (earlier.some(({ file_id }) => file_id !== owner?.file_id)) return true;
    }
    const identities = new Set([identityOf(found), ...folders.values()]);
    if (answers.some(({ mayGoUp, statIno }) => !mayGoUp && identities.has(statIno))) return true; // kept under another name
    if (found.isDirectory()) return false;
    if (names.some((name) => isNamedAfter(basename(path), name))) return true;
    const mark = await ExtendedAttributeHelper.getEaFileId(path);
    if (mark === "") return false;
    const marked = await files.getEverExistFileItemByRemoteFileId(mark);
    return marked
      ? this.parts.local.privateFolder.isMeantFor(marked, dirname(path))
      : left.some(({ file_id }) => file_id === mark);
  }

  private ask(entry: Asked): void {
    if (this.asked.has(entry.path)) return;
    this.asked.add(entry.path);
    if (this.waiting.push(entry) === 1) this.asking = this.asking.then(() => this.askAll());
  }

  /** Never fails. */
  private async askAll(): Promise<void> {
    await delay(gatheringMs);
    while (this.waiting.length > 0) {
      const entries = this.waiting.splice(0);
      await this.decide(entries).catch((error: unknown) => this.log.error("an answer is lost", entries[0]!.path, error));
      for (const { path } of entries) this.asked.delete(path);
    }
  }

  private async decide(entries: readonly Asked[]): Promise<void> {
    const { boxes, fileEvents, signIn } = this.parts;
    const { disclosureAnswers, leftPlaces } = signIn.tables;
    const mayGoUp = await boxes.askWhetherOpen(entries.map(({ path }) => path));
    if (mayGoUp === undefined || signIn.signal.aborted) return; // a box that ends with the program is no answer
    const answers: Array<Omit<DisclosureAnswer, "id">> = [];
    for (const { path, place: diskPath, spaceId: space_id } of entries) {
      const found = await look(path); // it may have been saved while the box was open
      if (found) answers.push({ space_id, diskPath, statIno: identityOf(found), mayGoUp });
    }
    await disclosureAnswers.save(answers);
    if (!mayGoUp) return;
    for (const { space_id, diskPath } of answers) await leftPlaces.forgetAround(space_id, diskPath);
    fileEvents.emit(
      "PLACES_DOUBTED",
      entries.map(({ path }) => path),
    );
  }
}

/** Allowed once: the entry is known to the server from then on. Until it is there, programs may save it by way of another one. */
const isAllowed = ({ path, place, found }: Entry, { answers, begun }: Facts): boolean =>
  answers.some(
    ({ diskPath, statIno, mayGoUp }) => mayGoUp && diskPath === place && (statIno === identityOf(found) || begun.has(path)),
  );

const stemOf = (name: string): string => basename(name, extname(name));

/**
 * What programs keep beside a file is called so: "k.txt~", "k.txt.old", "books.gnucash.2027.log", but also "k.bak". Beside one without a
 * suffix ("Report") people go on like that, too: "Report 2.docx".
 */
export const isCompanionName = (name: string, original: string): boolean => {
  const signs = extname(original) === "" ? /^~/ : /^\P{L}/u;
  return (name.startsWith(original) && signs.test(name.slice(original.length))) || name === `${stemOf(original)}.bak`;
};

/** Nobody is asked about them. */
const isCompanion = ({ place, found }: Entry, { names }: Facts): boolean =>
  found.isFile() && names.some((name) => isCompanionName(basename(place), name));

/** As people call another state of it: "Plan 2026.txt", "2027 k.txt". A short name says little, and a number nothing. */
function isNamedAfter(name: string, original: string): boolean {
  const [own, other] = [stemOf(name), stemOf(original)];
  if (other.length > 2) return own.includes(other);
  return /\p{L}/u.test(other) && own.split(/[^\p{L}\p{N}]+/u).includes(other);
}
