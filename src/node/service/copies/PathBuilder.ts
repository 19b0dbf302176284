import { basename, dirname, join, sep } from "node:path";
import { MSG_FILE } from "@/common/constants/fileItem";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { inChunks } from "@/common/utils/inChunks";
import { encodeFileName } from "@/common/node/encodeFileName";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { WatchEventStore } from "@/node/service/copies/WatchEventStore";
import { chooseFileNames, nameKey, type FindOwners } from "@/node/service/copies/chooseFileNames";
import type { NameRules } from "@/node/service/disk/DiskNames";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { LocalCopies } from "@/node/service/copies/LocalCopies";
import { look } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

const filesAtOnce = 16;
const childColumns = [
  "local_id",
  "space_id",
  "file_type",
  "father_id",
  "file_id",
  "relativeIds",
  "relativePath",
  "diskPath",
  "name",
] as const;

type Child = Pick<FileItem, (typeof childColumns)[number]>;
/** The chains of names and ids that an entry's own continue. */
type Chain = Pick<FileItem, "relativePath" | "relativeIds">;

/** Entries of one folder, whose place is not known without `folder`. */
type Siblings = { readonly items: readonly FileItem[]; readonly folder: Chain | undefined };

const spaceTop: Chain = { relativePath: "", relativeIds: "" };
const nowhere = spaceTop;

type Needs = {
  readonly files: FileItemController;
  readonly disk: FileUtils;
  readonly tree: DriveTree;
  readonly copies: LocalCopies;
  readonly watchEvents: Pick<WatchEventStore, "hasMoveOrRenameEven">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/**
 * Knows where files and folders belong in the drive folder, and keeps `relativePath` and `relativeIds` in step with the server's
 * folders. Both are empty while a folder above an entry is not known: such a row has no place on the disk.
 */
export class PathBuilder {
  private readonly log = new Logger("PathBuilder");

  constructor(private readonly needs: Needs) {}

  // Places of rows

  /** Everything below a space or a folder, level by level. */
  async buildForDir(id: string): Promise<void> {
    const { files } = this.needs;
    const timer = new TimingLogger(`buildForDir ${id}`);
    const top = await files.getFileItemByRemoteFileId(id);
    const rules = await this.needs.disk.names.read();
    const seen = new Set([id]);
    let level: ReadonlyArray<Chain & Pick<FileItem, "file_id">> = [{ ...(top ?? spaceTop), file_id: id }];
    let count = 0;
    for (let depth = 1; level.length > 0; depth++) {
      const changed: Child[] = [];
      const folders: Child[] = [];
      const lists = await files.listFileFieldsByParentIds(
        childColumns,
        level.map(({ file_id }) => file_id),
      );
      for (const folder of level) {
        const children: readonly Child[] = lists.get(folder.file_id) ?? [];
        const names = await chooseFileNames(children, rules);
        for (const [at, child] of children.entries()) {
          const isPlaced = folder.relativePath !== "" || child.father_id === child.space_id;
          if (setPlace(child, isPlaced ? folder : undefined, names[at]!)) changed.push(child);
          if (child.file_type !== 1 || seen.has(child.file_id)) continue;
          seen.add(child.file_id);
          folders.push(child);
        }
        count += children.length;
      }
      await files.updateColumns(changed, ["relativeIds", "relativePath"]);
      timer.addSplit(`level ${depth}`);
      level = folders;
    }
    this.log.info(`buildForDir ${id}, ${count} entries`);
    timer.dumpToLog();
  }

  async buildForFileItem(item: FileItem | null, save = true): Promise<void> {
    if (!item) return this.log.error("buildForFileItem quit!, you can't pass a null item");
    await this.placeOne(item, await this.findFolder(item));
    if (save) await this.save([item]);
  }

  /** What the entry would be called on the disk if the server called it so. */
  async findLocalName(item: FileItem, name: string): Promise<string> {
    const renamed = Object.assign(new FileItem(), item, { name });
    await this.buildForFileItem(renamed, false);
    return basename(renamed.relativePath) || encodeFileName(name);
  }

  /** By way of all folders above it. */
  async buildForFileItemFromRoot(item: FileItem, save = true): Promise<void> {
    await this.placeOne(item, await this.walkUp(item));
    if (save) await this.save([item]);
  }

  /** Without a parent it lies at the top of the space. */
  async buildForFileItemFromParent(item: FileItem, parent: Chain | null, save = true): Promise<void> {
    await this.placeOne(item, parent ?? spaceTop);
    if (save) await this.save([item]);
  }

  /** Entries whose folders may be among them, not all stored yet. */
  async buildForBatchFileItems(items: readonly FileItem[]): Promise<void> {
    await this.placeAll(items);
    await this.save(items);
  }

  /**
   * Entries that a listing or a move has brought here, changed or renamed, with all that lies below them. They need not be stored
   * before `save`, which stores their places.
   */
  async buildPathForFileItems(items: readonly FileItem[], save = (): Promise<void> => this.save(items)): Promise<void> {
    if (items.length === 0) return;
    const { files } = this.needs;
    const before = new Map(items.map((item) => [item, item.relativePath + item.relativeIds]));
    await this.placeAll(items);
    const moved = items.filter((item) => item.isDirectory() && before.get(item) !== item.relativePath + item.relativeIds);
    const holders = await files.findHolders(moved.map(({ file_id }) => file_id));
    await save();
    for (const { father_id, file_id } of moved)
      if (holders.has(file_id) && !holders.has(father_id)) await this.buildForDir(file_id);
  }

  /** Gives entries the server's names that had to wait for them: one list may tell of a new file before it tells that the old one has left. */
  async dropNumbers(spaceId: string): Promise<void> {
    const numbered = await this.needs.files.getNumberedFileItems(spaceId);
    const before = numbered.map(({ relativePath }) => relativePath);
    await this.buildPathForFileItems(numbered, () =>
      this.save(numbered.filter(({ relativePath }, at) => relativePath !== before[at])),
    );
  }

  /** Gives entries names that the disk takes: the drive folder may have lain on another one when they got theirs. */
  async fitNames(): Promise<void> {
    const { platform } = await this.needs.disk.names.read();
    if (platform !== "win32" || process.platform === "win32") return;
    const odd = (await this.needs.files.getFileItemsWithOddNames()).filter(({ relativePath }) => {
      const name = basename(relativePath);
      return encodeFileName(name, platform) !== name;
    });
    await this.buildPathForFileItems(odd);
  }

  // Folders on the disk

  /** Whether the folder is another one than before. The row is written. What can't be made yet is made with the first thing in it. */
  async mkdirForFileItem(item: FileItem): Promise<boolean> {
    const { disk, tree, watchEvents } = this.needs;
    if (!item.isDirectory() || item.relativePath === "" || item.space_id === RoomItem.ReportRoomId) return false;
    if (!item.isRootItem() && dirname(item.relativePath) === ".") {
      this.log.error("illegal relative path", item.file_id, item.relativePath);
      return false;
    }
    if (watchEvents.hasMoveOrRenameEven(item.file_id)) return false; // the member is at it
    const path = disk.localPath(item);
    // The member has perhaps removed the folder above it. That of the space is made with the first one in it.
    if (path === "" || !(item.isRootItem() || (await disk.exists(dirname(path)).catch(() => false)))) return false;
    const { statIno } = item;
    const open = async (turn: Turn): Promise<void> => {
      // Read in the turn: somebody may just have noted which folder it is.
      const known = await this.needs.files.getFileItemById(item.local_id!);
      if (!known || watchEvents.hasMoveOrRenameEven(item.file_id)) return;
      // If that is not at its place the member has just taken it elsewhere: one made anew there would be another one beside it.
      if (known.diskPath === "") await tree.openFolder(known, turn);
      Object.assign(item, { diskPath: known.diskPath, statIno: known.statIno });
    };
    await disk.inTurn(open).catch((error: unknown) => this.log.error("a folder is not here yet", item.file_id, error));
    return item.statIno !== statIno;
  }

  /** After a listing: makes folders that are missing, and takes files that lie here already for the copies that they are. */
  async mkdirAndUpdateInode(items: readonly FileItem[]): Promise<void> {
    const { copies, disk, broadcast } = this.needs;
    for (const item of items) if (item.isDirectory()) await this.mkdirForFileItem(item);
    const found: FileItem[] = [];
    const missing = items.filter((item) => item.isFile() && item.isNeverSync() && item.diskPath === "" && !item.isSyncing);
    for (const part of inChunks(missing, filesAtOnce)) {
      const isCopy = async (item: FileItem): Promise<boolean> =>
        (await look(disk.localPath(item))) !== undefined && copies.adopt(item);
      // What can't be read now the comparison finds once it can.
      const areCopies = await Promise.all(part.map((item) => isCopy(item).catch(() => false)));
      found.push(...part.filter((_item, at) => areCopies[at]));
    }
    if (found.length > 0) broadcast({ type: MSG_FILE.FILE_UPDATE, data: found });
  }

  // Steps

  /** Folders before what is in them, and all of one depth together: there may be thousands. */
  private async placeAll(items: readonly FileItem[]): Promise<void> {
    const groups = new Map<string, FileItem[]>();
    for (const item of items) {
      const group = groups.get(item.father_id);
      if (group) group.push(item);
      else groups.set(item.father_id, [item]);
    }
    const placed = new Set(items.map(({ local_id }) => local_id));
    const listed = new Set(items.map(({ file_id }) => file_id));
    const tops = [...groups.values()].filter(([first]) => !listed.has(first!.father_id));
    const known = await this.needs.files.getChains(tops.map(([first]) => first!.father_id));
    const rules = await this.needs.disk.names.read();
    let level: Siblings[] = [];
    for (const group of tops)
      level.push({ items: group, folder: known.get(group[0]!.father_id) ?? (await this.findFolder(group[0]!)) });
    while (level.length > 0) {
      await this.placeLevel(level, rules, placed);
      for (const { items: siblings } of level) groups.delete(siblings[0]!.father_id);
      const folders = level.flatMap(({ items: siblings }) => siblings.filter(({ file_id }) => groups.has(file_id)));
      level = folders.map((folder) => ({
        items: groups.get(folder.file_id)!,
        folder: folder.relativePath === "" ? undefined : folder,
      }));
    }
    for (const group of groups.values()) for (const item of group) Object.assign(item, nowhere); // in a ring of folders
  }

  private async placeOne(item: FileItem, folder: Chain | undefined): Promise<void> {
    await this.placeLevel([{ items: [item], folder }], await this.needs.disk.names.read());
  }

  /** What those of `placed` were called is free: one may have left its folder, and another have got its name. */
  private async placeLevel(
    level: readonly Siblings[],
    rules: NameRules,
    placed: ReadonlySet<number | undefined> = new Set(),
  ): Promise<void> {
    const ownersIn = await this.findOwners(level, rules);
    for (const { items, folder } of level) {
      if (!folder) {
        this.log.info("found not complete path", items.length, items[0]?.file_id);
        for (const item of items) Object.assign(item, nowhere);
        continue;
      }
      const findOwners = ownersIn(items[0]!, folder);
      const findOthers: FindOwners = async (name) => (await findOwners(name)).filter((id) => !placed.has(id));
      const names = await chooseFileNames(items, rules, findOthers);
      for (const [at, item] of items.entries()) setPlace(item, folder, names[at]!);
    }
  }

  /** Who has which name in the folders already. */
  private async findOwners(
    level: readonly Siblings[],
    { foldsNames, platform }: NameRules,
  ): Promise<(item: FileItem, folder: Chain) => FindOwners> {
    const { files } = this.needs;
    if (foldsNames) {
      const lists = await files.listFileFieldsByParentIds(
        childColumns,
        level.map(({ items }) => items[0]!.father_id),
      );
      return ({ father_id }) => {
        const siblings = (lists.get(father_id) ?? []).filter(
          ({ relativePath, file_id }) => relativePath !== "" && file_id !== "",
        );
        const owners = collect(
          siblings.map(({ relativePath, local_id = 0 }) => [nameKey(basename(relativePath), true), local_id]),
        );
        return (name) => owners.get(nameKey(name, true)) ?? [];
      };
    }
    const asked = new Set<string>();
    for (const { items, folder } of level) {
      if (!folder) continue;
      for (const { name, relativePath } of items) {
        asked.add(join(folder.relativePath, encodeFileName(name, platform)));
        if (relativePath !== "") asked.add(join(folder.relativePath, basename(relativePath)));
      }
    }
    const read = async (paths: readonly string[]) => {
      const owners = await files.getOwnersOfRelativePaths(paths);
      return collect(owners.map(({ space_id, relativePath, local_id }) => [space_id + sep + relativePath, local_id]));
    };
    const known = await read([...asked]);
    return ({ space_id }, folder) =>
      async (name) => {
        const path = join(folder.relativePath, name);
        return (asked.has(path) ? known : await read([path])).get(space_id + sep + path) ?? [];
      };
  }

  private async findFolder(item: FileItem): Promise<Chain | undefined> {
    if (item.isRootItem()) return spaceTop;
    const parent = await this.needs.files.getFileItemByRemoteFileId(item.father_id);
    return parent && parent.relativePath !== "" ? parent : this.walkUp(item);
  }

  /** Undefined when a folder is missing, or when they lie in a ring: both is so for a moment, between two pages of a listing. */
  private async walkUp(item: FileItem): Promise<Chain | undefined> {
    const above: FileItem[] = [];
    const seen = new Set([item.file_id]);
    for (let at = item; !at.isRootItem(); at = above[0]!) {
      const parent = await this.needs.files.getFileItemByRemoteFileId(at.father_id);
      if (!parent || seen.has(parent.file_id)) return undefined;
      seen.add(parent.file_id);
      above.unshift(parent);
    }
    const { platform } = await this.needs.disk.names.read();
    const names = above.map(({ name, relativePath }) => basename(relativePath) || encodeFileName(name, platform));
    return { relativePath: join(...names), relativeIds: above.map(({ file_id }) => file_id).join(FileItem.RelativeIdSep) };
  }

  private save(items: readonly FileItem[]): Promise<void> {
    return this.needs.files.updatePlaces(items);
  }
}

function collect<Key>(entries: ReadonlyArray<readonly [Key, number]>): ReadonlyMap<Key, readonly number[]> {
  const collected = new Map<Key, number[]>();
  for (const [key, value] of entries) {
    const list = collected.get(key);
    if (list) list.push(value);
    else collected.set(key, [value]);
  }
  return collected;
}

/** Whether anything has changed. An entry is never placed below itself. */
function setPlace(item: Chain & Pick<FileItem, "file_id">, folder: Chain | undefined, name: string): boolean {
  const { relativePath, relativeIds } = item;
  const isInRing = folder?.relativeIds.split(FileItem.RelativeIdSep).includes(item.file_id) && item.file_id !== "";
  if (!folder || isInRing) Object.assign(item, nowhere);
  else {
    item.relativePath = join(folder.relativePath, name);
    item.relativeIds = folder.relativeIds === "" ? item.file_id : folder.relativeIds + FileItem.RelativeIdSep + item.file_id;
  }
  return item.relativePath !== relativePath || item.relativeIds !== relativeIds;
}
