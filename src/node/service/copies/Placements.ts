import { chmod } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { VersionState } from "@/common/constants/fileItem";
import { foldName } from "@/common/foldName";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { isNameRefused } from "@/common/node/isNameRefused";
import { baseColumns, type FileBase, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { conflictName } from "@/node/service/disk/conflictName";
import type { Base, CopyBases } from "@/node/service/copies/CopyBases";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import type { PrivateFolder } from "@/node/service/copies/PrivateFolder";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { identityOf, look, type FileState } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

/** Members save at any moment, also while their last version is being put aside. */
const mostTries = 10;
const placesAtOnce = 128;

/** A complete file on its way to the place of its row. */
type Placement = {
  readonly row: FileItem;
  readonly file: string;
  readonly base: Base;
  /** The state in which the copy that it replaces was known to the server. */
  readonly served?: FileState;
  /** Set when it lies in its place already. */
  readonly ownPlace?: string;
  /** What it had then when its content was read. */
  readonly ctimeMs?: number;
  tries: number;
  conflictPath: string;
  readonly done: (outcome: Outcome) => void;
  readonly failed: (error: unknown) => void;
};

type Outcome = {
  /** False when the member has saved again after their version was put aside. Their program is perhaps still at it. */
  readonly isPlaced: boolean;
  /** Where the member's own version is now, if they had changed the copy that was replaced; else empty. */
  readonly conflictPath: string;
};

type Aimed = {
  readonly placement: Placement;
  readonly place: string;
  readonly path: string;
  /** What was known of the copy here before. */
  readonly earlier?: FileBase;
};

/**
 * Puts files in their places, those together that come together: each write of the store waits for the disk. For every file the order
 * holds, wherever the program ends: the old copy is taken and judged, the base of the new one is written, it gets its name, the row is
 * up to date.
 */
export class Placements {
  private readonly log = new Logger("node/service/Placements");
  private waiting: Placement[] = [];

  constructor(
    private readonly disk: FileUtils,
    private readonly files: FileItemController,
    private readonly tree: DriveTree,
    private readonly bases: CopyBases,
    private readonly privateFolder: PrivateFolder,
    private readonly member: Pick<Member, "nickname">,
  ) {}

  add(placement: Pick<Placement, "row" | "file" | "base" | "served" | "ownPlace" | "ctimeMs">): Promise<Outcome> {
    return new Promise((done, failed) => {
      this.waiting.push({ ...placement, tries: 0, conflictPath: "", done, failed });
      if (this.waiting.length > 1) return; // the turn of the first takes all that wait
      this.disk
        .inTurn((turn) => this.work(turn))
        .catch((error: unknown) => {
          for (const { failed: fail } of this.waiting.splice(0)) fail(error);
        });
    });
  }

  private async work(turn: Turn): Promise<void> {
    const batch = this.waiting;
    this.waiting = [];
    for (const part of inChunks(batch, placesAtOnce)) {
      for (let left = part; left.length > 0;) left = await this.placeAll(left, turn);
    }
  }

  /** Answers those whose place was taken again meanwhile. */
  private async placeAll(placements: readonly Placement[], turn: Turn): Promise<readonly Placement[]> {
    const aimed = new Map<string, Aimed>();
    const left: Placement[] = [];
    const take = async (placement: Placement): Promise<void> => {
      try {
        const aim = await this.aim(placement, turn);
        if (!aim) return placement.done({ isPlaced: true, conflictPath: "" });
        if (aimed.has(aim.path)) left.push(placement);
        else aimed.set(aim.path, aim);
      } catch (error) {
        placement.failed(error);
      }
    };
    const { first, others } = splitByFolder(placements);
    for (const placement of first) await take(placement);
    await Promise.all(others.map(take));
    const aims = [...aimed.values()];
    try {
      await this.disk.checkRoot(); // what was seen there meanwhile may be another one's
      await this.files.updateColumns(
        aims.map(({ placement: { row, base }, place }) => Object.assign(row, base, { diskPath: place })),
        baseColumns,
      );
      // From now on they stay until their copies are gone, too. A colleague may have deleted some just before.
      const stored = await this.files.findStoredIds(aims.map(({ placement: { row } }) => row.local_id!));
      const placed: Placement[] = [];
      await Promise.all(
        aims.map(async (aim) => {
          try {
            const { row, ownPlace } = aim.placement;
            if (ownPlace === undefined && !stored.has(row.local_id)) throw new Error(`${row.name} is gone`);
            if (await this.give(aim)) placed.push(aim.placement);
            else if (aim.placement.conflictPath === "") left.push(aim.placement);
            else await this.leaveToMember(aim.placement);
          } catch (error) {
            // Another of them has brought the folder to its new place. Else others come all the same.
            if (!(await look(dirname(aim.path)).catch(() => true))) return void left.push(aim.placement);
            if (isNameRefused(error) || (await this.isStillOld(aim))) await this.takeBack(aim);
            aim.placement.failed(error);
          }
        }),
      );
      await this.files.noteCopies(placed.map(({ row }) => row));
      for (const { done, conflictPath } of placed) done({ isPlaced: true, conflictPath });
      return left;
    } catch (error) {
      for (const { failed } of placements) failed(error); // those that are done stay so
      return [];
    }
  }

  /** Clears the place. Undefined when the file is there already: a transfer that was started twice ends twice, with one file. */
  private async aim(placement: Placement, turn: Turn): Promise<Aimed | undefined> {
    const { row, base, ownPlace, file } = placement;
    if (ownPlace !== undefined) {
      // Before this turn a list may have noted it, and it has made way for the colleague's file whose name it had.
      const noted = await this.files.getFileItemById(row.local_id!);
      const place = noted && noted.diskPath !== "" && noted.statIno === base.statIno ? noted.diskPath : ownPlace;
      const path = join(this.tree.spaceFolder(row), place);
      this.disk.whiteList.addFileToWhiteList(path); // it gets its marks
      return { placement, place, path };
    }
    if (++placement.tries > mostTries) throw new Error(`${row.name} does not stop changing`);
    const known = await this.files.getFileItemById(row.local_id!);
    if (!known) throw new Error(`${row.name} is gone`);
    const { diskPath: place, found: old } = await this.tree.openPlace(known, turn);
    // It must not make way for nothing.
    if (old && !(await look(file))) {
      if (identityOf(old) === base.statIno) return undefined;
      throw new Error(`${file} is gone`);
    }
    const path = join(this.tree.spaceFolder(known), place);
    this.disk.whiteList.addFileToWhiteList(path);
    if (old?.isFile()) await chmod(file, old.mode & 0o777).catch(() => {}); // a script stays one; some volumes have no rights
    if (old)
      placement.conflictPath = (await this.putAside(known, path, turn, placement.served, [base])) || placement.conflictPath;
    return { placement, place, path, earlier: known };
  }

  /** What lies there now is no copy of the server's file, which is still to come. */
  private async leaveToMember({ row, conflictPath, done }: Placement): Promise<void> {
    row.forgetCopy();
    await this.files.fastUpdateStatIno(row);
    done({ isPlaced: false, conflictPath });
  }

  /** Whether what the row told of before lies there after all, or the new file never gets there. The old one would count as an edit of it. */
  private async isStillOld({ placement: { file }, path, earlier }: Aimed): Promise<boolean> {
    try {
      const [coming, there] = await Promise.all([look(file), look(path)]);
      return !coming || (there !== undefined && identityOf(there) === earlier?.statIno);
    } catch {
      return false; // the place was empty a moment ago
    }
  }

  /** Of a copy that is missing where its row has it one would think that it is still to come: this one never does. */
  private async takeBack({ placement: { row }, earlier }: Aimed): Promise<void> {
    for (const column of baseColumns) row[column] = earlier?.[column] ?? "";
    await this.files.fastUpdateStatIno(row);
  }

  private async give({ placement: { row, file, ownPlace, ctimeMs }, path }: Aimed): Promise<boolean> {
    if (ownPlace === undefined && !(await this.disk.taken.give(file, path))) return false;
    await this.disk.markCopy(path, row, ctimeMs);
    return true;
  }

  /** Answers the conflict copy's path if the file becomes one: that has neither the content of `known` nor of those in `bases`. */
  async putAside(
    known: FileItem,
    path: string,
    turn: Turn,
    served: FileState | undefined,
    bases: readonly Base[] = [],
  ): Promise<string> {
    // First the row: should the new version not get there, nobody takes the old one for removed by the member.
    if (known.hasWholeCopy())
      await this.files.updateColumns({ local_id: known.local_id, versionState: VersionState.Synced_OutOfDate }, ["versionState"]);
    const isPrivate = await this.privateFolder.isMeantFor(known);
    return this.bases.whileTaken(turn, path, [known, ...bases], served, async (file, state) => {
      if (state) {
        await this.disk.trash.withdraw(file, state, isPrivate ? this.privateFolder.placeOf(path) : path);
        return "";
      }
      const wanted = join(dirname(path), conflictName(basename(path), this.member.nickname, new Date()));
      const conflictPath = isPrivate ? await this.privateFolder.give(file, path, turn) : await this.disk.giveFreely(file, wanted);
      this.log.info(`${path} was changed here and on the server, the member's version is ${conflictPath}`);
      return conflictPath;
    });
  }
}

/**
 * The first file that comes into a folder brings that into its place, and a copy that is here already may have to move. The others
 * change nothing on their way, so they need not wait for one another.
 */
function splitByFolder(placements: readonly Placement[]): Record<"first" | "others", readonly Placement[]> {
  const [first, others]: [Placement[], Placement[]] = [[], []];
  const known = new Set<string>();
  for (const placement of placements) {
    const { space_id, father_id, relativePath, diskPath } = placement.row;
    const [folder, place] = [`${space_id} ${father_id}`, `${space_id} ${father_id} ${foldName(basename(relativePath))}`];
    const isNew = known.has(folder) && !known.has(place) && diskPath === "" && relativePath !== "";
    (isNew ? others : first).push(placement);
    known.add(folder).add(place);
  }
  return { first, others };
}
