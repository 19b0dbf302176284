import type { Stats } from "node:fs";
import { basename, dirname, extname, join, sep } from "node:path";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { isGoingUp, isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { KnownCopy, PackedCopies } from "@/node/model/db_model/user_domain_model/knownCopy";
import type { LeftPlace } from "@/node/model/db_model/user_domain_model/LeftPlace";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { isCompanionName } from "@/node/service/sync/Disclosure";
import type { DriveThreads } from "@/node/service/sync/DriveThreads";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import { looksOf, matchContents } from "@/node/service/sync/matchContents";
import { foldersAbove, isFolderRow, isInside, type FoundEntry } from "@/node/service/sync/matchFolders";
import type { StrayEntries } from "@/node/service/sync/StrayEntries";
import { traceCopies } from "@/node/service/sync/traceCopies";
import { isStillCopy } from "@/node/service/copies/CopyBases";
import { isPutAsideByOffice } from "@/node/service/disk/DriveFileFilter";
import type { WatchEventStore } from "@/node/service/copies/WatchEventStore";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { isOfKind, isOtherFolder, isSureIdentity, listNames, look } from "@/node/service/disk/Stats";

/** With more folders to look into, all rows of the space are read at once. */
const mostSingleFolders = 100;

export type ComparisonParts = {
  readonly tables: UserTables;
  readonly threads: Pick<DriveThreads, "match">;
  readonly watchEvents: Pick<WatchEventStore, "hasMoveOrRenameEven">;
  /** Hears of entries that can't go up because their names are no text, at each comparison. */
  readonly tellOfNameless: (paths: readonly string[]) => void;
  /** New folders whose content nobody can read. */
  readonly tellOfClosed: (paths: readonly string[]) => void;
  /** A file that gets its name back. */
  readonly tellOfPutBack: (path: string) => void;
  readonly strays: Pick<StrayEntries, "tell">;
  readonly disk: Pick<FileUtils, "findFreePath">;
  /** Something here has still to follow the server. */
  readonly follow: (spaceId: string) => void;
  /** Of a new file; undefined as long as it is not read. */
  readonly digestOf: (entry: FoundEntry) => string | undefined;
};

type ToCompare = {
  readonly room: RoomItem;
  /** The space's folder. */
  readonly top: string;
  /** Where to look; everywhere when it is not given. */
  readonly paths?: readonly string[];
  /** Files that somebody has written to, even if size and time are as before. */
  readonly suspects: ReadonlySet<string>;
  /** Under way, failed or stopped, by the paths of their files. */
  readonly uploads: ReadonlyMap<string, FileItem>;
};

type SpaceDifferences = {
  readonly spaceId: string;
  /** In the order in which they are to be dealt with. */
  readonly events: readonly FsEvent[];
  /** New entries, for which all else need not wait, in this space and in others. */
  readonly added: readonly FsEvent[];
  /** Paths of files whose upload has failed or was stopped. */
  readonly resting: readonly string[];
  /** What has to be looked at once more after the events, because something above it changes its place. */
  readonly again: readonly string[];
  /** Where restricted entries are or may be, without the server's knowing. */
  readonly restrictedPlaces: ReadonlyArray<Omit<LeftPlace, "id">>;
  /** Restricted files that have been saved by way of others, which they are from now on. They count as changed. */
  readonly replaced: ReadonlyArray<Pick<KnownCopy, "local_id" | "statIno" | "localBaseMTime">>;
  /** Files that are to get their names back, with the places where they are now. */
  readonly exchanged: ReadonlyArray<Pick<KnownCopy, "local_id" | "diskPath">>;
  /** What nobody can tell about now. */
  readonly unclear: readonly string[];
  /** Entries that are other ones than they were, or have other numbers, by the keys of their rows. */
  readonly identities: ReadonlyArray<Pick<KnownCopy, "local_id" | "statIno">>;
};

type Move = { readonly row: KnownCopy; readonly from: string; readonly entry: FoundEntry };

const depthOf = (path: string): number => path.split(sep).length;

/** What has become of one space's files on this machine, by what the rows know of them and what is there now. */
export class SpaceComparison {
  private readonly gone = new Map<string, KnownCopy>();
  /** Whether each is older than what was there, and when it was written. */
  private readonly changed = new Map<string, Pick<FsEvent, "isOlder" | "writtenAtMs">>();
  /** Of the changed files, by their present identities. */
  private readonly replaced = new Map<string, FoundEntry & { readonly row: KnownCopy }>();
  /** Known files under new names, while others stand where they were. */
  private readonly twins: Move[] = [];
  /** Restricted files that were renamed and then replaced, by what they are now. */
  private readonly traced = new Map<KnownCopy, FoundEntry>();
  private readonly resting: string[] = [];
  private readonly identities: Array<SpaceDifferences["identities"][number]> = [];
  /**
   * Old and new places of what was in a moved folder or is there now: most has come along, the rest is seen when the folder has moved.
   * Those, too, of what the server has deleted in the same moment: the synchroniser finds it where it is now.
   */
  private readonly following = new Set<string>();
  /** Old and new places of documents that an office program is about to replace: what comes to the old ones is the next version. */
  private readonly aside = new Set<string>();
  /** Nothing is known of them. */
  private fresh: FoundEntry[] = [];
  /** Folders with other numbers than those that were there, by their paths: they may be others, or have been numbered anew. */
  private readonly renumbered = new Map<string, { readonly row: KnownCopy; readonly entry: FoundEntry }>();
  /** Those that are others. Nothing in them is looked at until the server knows where the ones are that were there. */
  private readonly standIns = new Set<string>();
  /** What was not asked about has to tell which. */
  private needsAll = false;
  private readonly unclear = new Set<string>();

  constructor(
    private readonly parts: ComparisonParts,
    private readonly asked: ToCompare,
  ) {}

  async run(): Promise<SpaceDifferences> {
    await this.match();
    const exchanged = await this.findExchanged();
    const moves = await this.findMoves();
    const freshFolders = new Set(this.fresh.filter(({ isFolder }) => isFolder).map(({ path }) => path));
    const targets = new Set(moves.map(({ entry }) => entry.path));
    const sources = new Set(moves.map(({ from }) => from));

    const aboveTargets = new Set([...targets].flatMap((path) => [...foldersAbove(path)]));
    const needed = this.fresh.filter(({ path, isFolder }) => isFolder && !targets.has(path) && aboveTargets.has(path));
    const neededPaths = new Set(needed.map(({ path }) => path));
    const goneFolders = new Set(this.gone.keys());
    const gone = [...this.gone].filter(
      ([path, row]) =>
        isLive.holds(row) &&
        !sources.has(path) &&
        !this.aside.has(path) &&
        !this.following.has(path) &&
        !this.unclear.has(path) &&
        !isInside(path, goneFolders) &&
        !this.parts.watchEvents.hasMoveOrRenameEven(row.file_id),
    );
    // It may be in a folder that nobody has asked about: one that the program has just renamed, say.
    if ((gone.length > 0 || this.needsAll) && this.asked.paths)
      return new SpaceComparison(this.parts, { ...this.asked, paths: undefined }).run();
    const added = this.fresh.filter(
      ({ path }) =>
        !targets.has(path) &&
        !neededPaths.has(path) &&
        !this.aside.has(path) &&
        !this.following.has(path) &&
        !this.unclear.has(path) &&
        !isInside(path, targets) &&
        !isInside(path, freshFolders),
    );
    const takenOut = this.fresh
      .filter(({ path }) => this.following.has(path) && !isInside(path, targets))
      .map(({ path }) => path);
    // The others wait for the synchroniser, or for what is told of here.
    const left = new Set(
      [...moves.map(({ from }) => from), ...gone.map(([path]) => path)].filter((path) => this.standIns.has(path)),
    );
    const inMoved = this.fresh.filter(({ path, isFolder }) => isFolder && isInside(path, targets)).map(({ path }) => path);
    return {
      spaceId: this.asked.room.space_id,
      events: [
        ...needed.sort((one, other) => depthOf(one.path) - depthOf(other.path)).map(({ path }) => this.event("CreateDir", path)),
        ...moves.map(({ from, entry: { path } }) => this.event(dirname(from) === dirname(path) ? "Rename" : "Move", path, from)),
        ...Array.from(this.changed, ([path, age]) => ({ ...this.event("Change", path), ...age })),
        ...gone.map(([path, row]) => {
          const by = this.replaced.get(row.statIno);
          return { ...this.event("Delete", path), ...(by && isStillCopy(row, by) && { movedTo: by.path }) };
        }),
      ],
      added: added.map(({ path, isFolder, mtimeMs }) =>
        isFolder ? this.event("CreateDir", path) : { ...this.event("Create", path), writtenAtMs: mtimeMs },
      ),
      resting: this.resting,
      again: [...targets, ...inMoved, ...takenOut, ...left],
      restrictedPlaces: await this.findRestrictedPlaces(moves),
      replaced: await this.findReplaced(),
      exchanged,
      unclear: [...this.unclear, ...[...this.standIns].filter((path) => !left.has(path))],
      identities: this.identities,
    };
  }

  /**
   * Where restricted entries are by now, or may be: the server doesn't know it yet, and programs may save there by way of other files before it
   * does. Where nothing tells what has become of one, it may be any new entry of its kind.
   */
  private async findRestrictedPlaces(moves: readonly Move[]): Promise<SpaceDifferences["restrictedPlaces"]> {
    const { top, room } = this.asked;
    const [sources, targets] = [new Set(moves.map(({ from }) => from)), new Set(moves.map(({ entry }) => entry.path))];
    const isKnown = (path: string, moved: ReadonlySet<string>): boolean =>
      moved.has(path) || this.following.has(path) || this.aside.has(path) || isInside(path, moved);
    // What is closed or deleted the program itself has just taken away.
    const gone = [...this.gone].filter(([path, row]) => isLive.holds(row) && !isKnown(path, sources));
    const seen = [...moves, ...this.twins].filter(({ entry }) => !entry.isFolder);
    if (gone.length + seen.length === 0) return [];
    const restricted = await this.parts.tables.files.findRestricted(
      [...gone.map(([, row]) => row), ...seen.map(({ row }) => row)].map(({ local_id }) => local_id),
    );
    const isRestricted = ({ row }: Pick<Move, "row">): boolean => restricted.has(row.local_id);
    const tops = new Set(gone.flatMap(([path, row]) => (isRestricted({ row }) ? path : [])));
    const kindOf = (path: string, isFolder: boolean): string => (isFolder ? sep : extname(path));
    const lostKinds = new Set([
      ...gone.flatMap(([path, row]) => (tops.has(path) || isInside(path, tops) ? kindOf(path, isFolderRow(row)) : [])),
      // It was put aside by a program, which has perhaps given the next version a new name.
      ...seen.flatMap((move) =>
        isRestricted(move) && isCompanionName(basename(move.entry.path), basename(move.from)) ? extname(move.from) : [],
      ),
    ]);
    const doubtful = this.fresh.filter(({ path, isFolder }) => !isKnown(path, targets) && lostKinds.has(kindOf(path, isFolder)));
    const describe = (path: string, file_id: string): SpaceDifferences["restrictedPlaces"][number] => ({
      space_id: room.space_id,
      diskPath: path.slice(top.length + 1),
      file_id,
      file_type: Vldiskfilecomm_EntryType.kEntryFile,
    });
    return [
      ...doubtful.map(({ path }) => describe(path, "")),
      ...seen.filter(isRestricted).map(({ row, entry }) => describe(entry.path, row.file_id)),
    ];
  }

  private event(kind: FsEvent["kind"], path: string, oldPath = ""): FsEvent {
    return { kind, path, oldPath, level: FsWatchEventLevel.Item, spaceType: this.asked.room.type };
  }

  private async match(): Promise<void> {
    const { room, top, suspects, uploads } = this.asked;
    const { tables, threads } = this.parts;
    const scope = await this.findScope();
    const folders = scope ? Array.from(scope, (folder) => join(top, folder)) : [top];
    const getKnown = (): Promise<readonly PackedCopies[]> => this.readCopies(scope);
    const matches = await threads.match({ top, folders, isDeep: !scope, getKnown, suspects });
    if (matches.nameless) this.parts.tellOfNameless(matches.nameless);
    for (const path of matches.closed ?? []) this.unclear.add(path);
    const changed = new Map(matches.changed.map((entry) => [entry.path, entry]));
    const places = [...matches.gone, ...Array.from(changed.keys(), (path) => path.slice(top.length + 1))];
    for (const row of await tables.files.getKnownCopies(room.space_id, places)) {
      const path = join(top, row.diskPath);
      const entry = changed.get(path);
      if (!entry) this.gone.set(path, row);
      else if (entry.isFolder) {
        const isSure = isSureIdentity(entry.statIno) && isSureIdentity(row.statIno);
        if (isSure) this.renumbered.set(path, { row, entry });
        else this.identities.push({ local_id: row.local_id, statIno: entry.statIno });
      } else if (isLive.holds(row)) {
        const upload = uploads.get(path);
        if (entry.statIno !== row.statIno) this.replaced.set(entry.statIno, { ...entry, row });
        if (upload && isGoingUp.holds(upload)) continue;
        if (upload) this.resting.push(path);
        this.changed.set(path, { isOlder: entry.mtimeMs < Number(row.localBaseMTime), writtenAtMs: entry.mtimeMs });
      }
    }
    const fresh = [...matches.fresh];
    const inside = scope ? fresh.filter(({ isFolder }) => isFolder).map(({ path }) => path) : [];
    if (inside.length > 0) {
      const below = await threads.match({ top, folders: inside, isDeep: true, getKnown: async () => [], suspects: new Set() });
      if (below.nameless) this.parts.tellOfNameless(below.nameless);
      for (const path of below.closed ?? []) this.unclear.add(path);
      for (const entry of below.fresh) fresh.push(entry);
    }
    this.parts.tellOfClosed(fresh.filter(({ path }) => this.unclear.has(path)).map(({ path }) => path));
    for (const entry of fresh) {
      const upload = entry.isFolder ? undefined : uploads.get(entry.path);
      if (upload && isGoingUp.holds(upload)) continue;
      if (upload) this.resting.push(entry.path);
      this.fresh.push(entry);
    }
  }

  /** Known folders that are there: of what is in others, those above them tell. Below the space's own. */
  private async findScope(): Promise<ReadonlySet<string> | undefined> {
    const { top, paths, room } = this.asked;
    if (!paths) return undefined;
    const places = paths.map((path) => path.slice(top.length + 1));
    // Most are files, and many.
    const copies = await this.parts.tables.files.getKnownCopies(room.space_id, places);
    const folders = new Set(copies.filter(isFolderRow).map(({ diskPath }) => diskPath));
    const known = new Map(places.filter((place) => !folders.has(place)).map((place) => [place, false]));
    known.set("", true);
    const isKnown = async (folder: string): Promise<boolean> => {
      let answer = known.get(folder);
      if (answer === undefined) {
        const row = await this.parts.tables.files.getFileItemByDiskPath(room.space_id, folder);
        const there = await this.look(join(top, folder));
        answer = row !== null && row.isDirectory() && isOfKind(there, true) && !isOtherFolder(there, row.statIno);
        known.set(folder, answer);
      }
      return answer;
    };
    const scope = new Set<string>();
    for (const own of places) {
      if (await isKnown(own)) scope.add(own);
      let above = own;
      do above = above.includes(sep) ? dirname(above) : "";
      while (!(await isKnown(above)));
      scope.add(above);
    }
    return scope;
  }

  /** Undefined also when nobody can tell. */
  private look(path: string): Promise<Stats | undefined> {
    return look(path).catch(() => void this.unclear.add(path));
  }

  /** Disks that take no account of letter case find an entry under its old name, too, or another one: only the list of its folder tells. */
  private async isListed(path: string): Promise<boolean> {
    const names = await listNames(dirname(path)).catch(() => void this.unclear.add(path));
    return names?.includes(basename(path)) ?? false;
  }

  private async readCopies(scope: ReadonlySet<string> | undefined): Promise<readonly PackedCopies[]> {
    const { files } = this.parts.tables;
    const { space_id: spaceId } = this.asked.room;
    if (!scope || scope.size > mostSingleFolders) return files.packCopies(spaceId);
    return (await Promise.all(Array.from(scope, (folder) => files.packCopies(spaceId, folder)))).flat();
  }

  /** New entries that are known from another place, which is empty now. What is in a moved folder comes along. */
  private async findMoves(): Promise<readonly Move[]> {
    const { top, room } = this.asked;
    const found = [...this.fresh, ...Array.from(this.renumbered.values(), ({ entry }) => entry)];
    const identities = found.map(({ statIno }) => statIno);
    const entries = new Map(traceCopies(await this.parts.tables.files.findCopiesByIdentity(room.space_id, identities), found));
    this.findStandIns(entries);
    await this.addSeen(entries);
    const candidates = [...entries.keys()];
    if (!candidates.every(isLive.holds)) this.parts.follow(room.space_id); // or they would be looked at without end
    candidates.sort((one, other) => depthOf(one.diskPath) - depthOf(other.diskPath));
    const moves: Move[] = await this.findRing(entries);
    /** Files whose numbers prove nothing. */
    const numbered: KnownCopy[] = [];
    const [sources, targets] = [new Set<string>(), new Set<string>()];
    for (const row of candidates) {
      const entry = entries.get(row)!;
      const from = join(top, row.diskPath);
      if (targets.has(entry.path)) continue;
      if (this.standIns.has(entry.path) || isInside(entry.path, this.standIns)) {
        this.following.add(from);
        continue;
      }
      if (!entry.isFolder && dirname(from) === dirname(entry.path) && isPutAsideByOffice(basename(from), basename(entry.path))) {
        this.aside.add(from).add(entry.path);
        continue;
      }
      const wasInside = isInside(from, sources);
      const there = wasInside ? undefined : await this.look(from);
      const isOther = there !== undefined && entry.isFolder && isOtherFolder(there, row.statIno);
      const isLeft = isOfKind(there, entry.isFolder) && !isOther && (await this.isListed(from));
      if (isLeft) {
        if (!entry.isFolder) this.twins.push({ row, from, entry }); // another name of it, or it was replaced
        continue;
      }
      if (this.unclear.has(from)) {
        this.unclear.add(entry.path); // perhaps another name of it, perhaps it was moved
        continue;
      }
      const isFollowing = wasInside || isInside(entry.path, targets);
      if (!isFollowing && isLive.holds(row) && !entry.isFolder && !isSureIdentity(row.statIno)) {
        numbered.push(row);
        continue;
      }
      if (!isFollowing) {
        sources.add(from);
        targets.add(entry.path);
      }
      if (isFollowing || !isLive.holds(row)) this.following.add(from).add(entry.path);
      else moves.push({ row, from, entry });
    }
    return [...moves, ...(await this.findByContent(numbered, sources, targets))];
  }

  /** Restricted files that are nowhere by their numbers: where they were seen last, the next version of them stands. */
  private async addSeen(entries: Map<KnownCopy, FoundEntry>): Promise<void> {
    const { top, room } = this.asked;
    const { files, leftPlaces } = this.parts.tables;
    const found = new Set(Array.from(entries.keys(), ({ local_id }) => local_id));
    const isLost = (row: KnownCopy): boolean => !isFolderRow(row) && isLive.holds(row) && !found.has(row.local_id);
    const lost = [...this.gone.values()].filter(isLost);
    if (lost.length === 0 || this.fresh.length === 0) return;
    const restricted = await files.findRestricted(lost.map(({ local_id }) => local_id));
    if (restricted.size === 0) return;
    const fresh = new Map(this.fresh.flatMap((entry) => (entry.isFolder ? [] : [[entry.path, entry]])));
    const places = await leftPlaces.list(room.space_id);
    for (const row of lost.filter(({ local_id }) => restricted.has(local_id))) {
      const seen = places.findLast(({ file_id, diskPath }) => file_id === row.file_id && fresh.has(join(top, diskPath)));
      const entry = seen && fresh.get(join(top, seen.diskPath));
      if (!entry) continue;
      entries.set(row, entry);
      this.traced.set(row, entry);
    }
  }

  /**
   * Files have exchanged their names in one moment, and not the same members may read both. As next versions of each other they would
   * exchange their readers, too: so both go back.
   */
  private async findExchanged(): Promise<SpaceDifferences["exchanged"]> {
    const { top, room } = this.asked;
    const { files } = this.parts.tables;
    const pairs = [...this.replaced.values()].flatMap((one) => {
      const other = this.replaced.get(one.row.statIno);
      return other && other.row.statIno === one.statIno && isSureIdentity(one.statIno) ? [{ one, other }] : [];
    });
    if (pairs.length === 0) return [];
    const placesOf = ({ path }: FoundEntry): readonly string[] =>
      [path, ...foldersAbove(path)].map((place) => place.slice(top.length + 1));
    const copies = await files.getKnownCopies(room.space_id, [...new Set(pairs.flatMap(({ one }) => placesOf(one)))]);
    const restricted = await files.findRestricted(copies.map(({ local_id }) => local_id));
    const closed = new Set(copies.flatMap(({ local_id, diskPath }) => (restricted.has(local_id) ? diskPath : [])));
    const closedOf = (entry: FoundEntry): string =>
      placesOf(entry)
        .filter((place) => closed.has(place))
        .join("\n");
    const found = pairs.filter(({ one, other }) => closedOf(one) !== closedOf(other));
    for (const { one } of found) {
      this.changed.delete(one.path);
      this.replaced.delete(one.statIno);
      this.parts.tellOfPutBack(one.path);
    }
    return found.map(({ one, other }) => ({ local_id: one.row.local_id, diskPath: other.row.diskPath }));
  }

  /** One that has kept size and time would count as unchanged from now on. An older one may come from a backup. */
  private async findReplaced(): Promise<SpaceDifferences["replaced"]> {
    const found = [...this.replaced.values()].filter(({ row, mtimeMs }) => mtimeMs >= Number(row.localBaseMTime));
    if (found.length + this.traced.size === 0) return [];
    const restricted = await this.parts.tables.files.findRestricted(found.map(({ row }) => row.local_id));
    const own = found.filter(({ row }) => restricted.has(row.local_id)).map((entry) => [entry.row, entry] as const);
    return [...own, ...this.traced].map(([{ local_id, baseSize, localBaseMTime }, { statIno, size, mtimeMs }]) => {
      const isAlike = baseSize === String(size) && localBaseMTime === String(mtimeMs);
      return { local_id, statIno, localBaseMTime: isAlike ? "" : localBaseMTime };
    });
  }

  /**
   * Where a known folder was, another one stands: the member has renamed or moved that one, and made this one or put it there. One that is
   * nowhere else has only got another number, or was made anew, and is the same to the server.
   */
  private findStandIns(entries: ReadonlyMap<KnownCopy, FoundEntry>): void {
    const found = new Set(Array.from(entries.keys(), ({ local_id }) => local_id));
    const known = new Set(Array.from(entries.values(), ({ path }) => path));
    const renumbered = [...this.renumbered].sort(([one], [other]) => depthOf(one) - depthOf(other));
    for (const [path, { row, entry }] of renumbered) {
      if (isInside(path, this.standIns)) continue;
      const isElsewhere = found.has(row.local_id);
      this.needsAll ||= !isElsewhere;
      if (isElsewhere || known.has(path)) this.standIns.add(path);
      else this.identities.push({ local_id: row.local_id, statIno: entry.statIno });
      if (!isElsewhere && known.has(path)) this.gone.set(path, row);
    }
    if (this.standIns.size === 0) return;
    this.fresh = this.fresh.filter(({ path }) => !isInside(path, this.standIns));
    for (const paths of [this.gone, this.changed])
      for (const path of paths.keys()) if (isInside(path, this.standIns)) paths.delete(path);
  }

  /**
   * Folders that have exchanged their names wait for one another, and one that was moved into what stands in its place waits for itself. So
   * one of them gets a free name on the server, and the rest shows when that is done.
   */
  private async findRing(entries: ReadonlyMap<KnownCopy, FoundEntry>): Promise<Move[]> {
    const waiting = new Map<string, { readonly move: Move; readonly standIn: string }>();
    for (const [row, entry] of entries) {
      const from = join(this.asked.top, row.diskPath);
      const standIn =
        this.standIns.has(from) && [entry.path, ...foldersAbove(entry.path)].find((path) => this.standIns.has(path));
      if (standIn) waiting.set(from, { move: { row, from, entry }, standIn });
    }
    for (const [from, { move, standIn }] of waiting) {
      let next: string | undefined = standIn;
      for (let count = waiting.size; count > 0 && next !== undefined && next !== from; count--) next = waiting.get(next)?.standIn;
      if (next === from) return [{ ...move, entry: { ...move.entry, path: await this.parts.disk.findFreePath(from) } }];
    }
    return [];
  }

  /** On disks that tell no times of birth. `numbered` have left places that were not asked about, perhaps; folders are dealt with. */
  private async findByContent(
    numbered: readonly KnownCopy[],
    sources: ReadonlySet<string>,
    targets: ReadonlySet<string>,
  ): Promise<readonly Move[]> {
    const { top } = this.asked;
    const isOpen = (path: string, folders: ReadonlySet<string>): boolean =>
      !this.unclear.has(path) && !this.following.has(path) && !this.aside.has(path) && !isInside(path, folders);
    const entries = this.fresh.filter(
      ({ path, isFolder, statIno }) => !isFolder && !isSureIdentity(statIno) && isOpen(path, targets),
    );
    const looks = new Set(entries.map(({ size, mtimeMs }) => looksOf(size, mtimeMs)));
    const goneFolders = new Set([...this.gone].filter(([, row]) => isFolderRow(row)).map(([path]) => path));
    const lost = new Map(numbered.map((row) => [row.local_id, row]));
    for (const [path, row] of this.gone) {
      const isFile = !isFolderRow(row) && isLive.holds(row) && !isSureIdentity(row.statIno);
      if (isFile && isOpen(path, sources) && !isInside(path, goneFolders)) lost.set(row.local_id, row);
    }
    for (const [id, { baseSize, localBaseMTime }] of lost) if (!looks.has(looksOf(baseSize, localBaseMTime))) lost.delete(id);
    if (lost.size === 0) return [];
    const rows = await this.parts.tables.files.getFileItemById([...lost.keys()]);
    const copies = rows.map((row) => ({ ...lost.get(row.local_id!)!, baseMD5: row.baseMD5 }));
    const { moved, unclear } = matchContents(copies, entries, this.parts.digestOf);
    for (const { diskPath } of unclear.copies) this.unclear.add(join(top, diskPath));
    for (const { path } of unclear.entries) this.unclear.add(path);
    return Array.from(moved, ([row, entry]) => {
      if (row.statIno !== entry.statIno) this.identities.push({ local_id: row.local_id, statIno: entry.statIno });
      return { row, from: join(top, row.diskPath), entry };
    });
  }
}
