import { dirname, sep } from "node:path";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { FsEvent } from "@/node/service/sync/fsEvents";
import type { FoundEntry } from "@/node/service/sync/matchFolders";
import { SpaceComparison, type ComparisonParts } from "@/node/service/sync/SpaceComparison";
import { SpaceFolderCheck } from "@/node/service/sync/SpaceFolderCheck";
import { pathBelow, type FileUtils } from "@/node/service/disk/FileUtils";
import { look } from "@/node/service/disk/Stats";

export type Differences = {
  /** In the order in which they are to be dealt with. */
  readonly events: readonly FsEvent[];
  /** Paths of files whose upload has failed or was stopped. */
  readonly resting: ReadonlySet<string>;
  /** Uploads of new files that are no longer where they were. */
  readonly orphans: readonly FileItem[];
  /** What has to be looked at once more after the events. */
  readonly again: readonly string[];
  /** What nobody can tell about now. */
  readonly unclear: readonly string[];
};

type Scope = {
  /** Where to look; everywhere when it is not given. */
  readonly paths?: readonly string[];
  /** Files that somebody has written to, even if size and time are as before. */
  readonly suspects: ReadonlySet<string>;
};

/** With more of them the whole space is looked through: to find out about each by itself takes longer. */
const mostPlaces = 1_000;

/** Finds out what the member has done in the drive folder. It only reads, and it does so while nobody else changes places there. */
export class DriveComparison {
  private readonly folders: SpaceFolderCheck;

  constructor(
    private readonly corpId: string,
    private readonly disk: FileUtils,
    private readonly parts: ComparisonParts,
  ) {
    this.folders = new SpaceFolderCheck(parts.tables, disk, parts.strays);
  }

  /** Undefined while the drive folder is away. */
  async run({ paths, suspects }: Scope): Promise<Differences | undefined> {
    const { root } = this.disk;
    const { files } = this.parts.tables;
    if (!(await root.isThere())) return undefined;
    return this.disk.inTurn(async () => {
      const { rooms, events, unclear } = await this.folders.run(this.corpId);
      const found = await files.getUploadsFrom(this.disk.getDriveRoot());
      const uploads = new Map(found.map((row) => [row.uploadFilePath, row]));
      const tops = new Map(rooms.map((room) => [room.space_id, this.disk.localPath(room)]));
      const spaces = [];
      for (const room of rooms) {
        const top = tops.get(room.space_id)!;
        const inside = paths?.filter((path) => path === top || path.startsWith(top + sep));
        if (inside?.length === 0) continue;
        const places = inside && inside.length <= mostPlaces ? inside : undefined;
        if (!paths && (await files.getDeletedCopies(room.space_id)).length > 0) this.parts.follow(room.space_id);
        spaces.push(await new SpaceComparison(this.parts, { room, top, paths: places, suspects, uploads }).run());
      }
      const asked = paths && new Set(paths.flatMap((path) => [path, dirname(path)]));
      const isAsked = ({ uploadFilePath: path }: FileItem): boolean => !asked || asked.has(path) || asked.has(dirname(path));
      const newFiles = found.filter((row) => row.isUploadingFileItem() && isAsked(row));
      const areOrphans = await Promise.all(newFiles.map((row) => this.isOrphan(row, tops.get(row.space_id) ?? "")));
      if (!(await root.isThere())) return undefined; // its disk may have gone meanwhile: then nothing in it is gone
      await files.updateColumns(
        spaces.flatMap(({ identities }) => identities),
        ["statIno"],
      );
      await files.updateColumns(
        spaces.flatMap(({ replaced }) => replaced),
        ["statIno", "localBaseMTime"],
      );
      await files.updateColumns(
        spaces.flatMap(({ exchanged }) => exchanged),
        ["diskPath"],
      );
      await this.parts.tables.leftPlaces.note(spaces.flatMap(({ restrictedPlaces }) => restrictedPlaces));
      for (const { spaceId, identities, exchanged } of spaces)
        if (identities.length + exchanged.length > 0) this.parts.follow(spaceId); // a folder was none of the row's
      return {
        events: [...events, ...spaces.flatMap((space) => space.events), ...spaces.flatMap(({ added }) => added)],
        resting: new Set(spaces.flatMap(({ resting }) => resting)),
        orphans: newFiles.filter((_row, at) => areOrphans[at]),
        again: spaces.flatMap(({ again }) => again),
        unclear: [...unclear, ...spaces.flatMap((space) => space.unclear)],
      };
    });
  }

  /** Entries in the space's folder whose places nobody knows. */
  findUnknown(room: RoomItem): Promise<readonly FoundEntry[]> {
    return this.disk.inTurn(async () => {
      const top = this.disk.localPath(room);
      const getKnown = () => this.parts.tables.files.packCopies(room.space_id);
      const { fresh, closed } = await this.parts.threads.match({
        top,
        folders: [top],
        isDeep: true,
        getKnown,
        suspects: new Set(),
      });
      if (closed || !(await look(top))) throw new Error("they may be where nobody can look now");
      await this.disk.checkRoot();
      return fresh;
    });
  }

  /** Whether the upload of a new file has lost that file, in whose place the server's may have come, or its folder. */
  private async isOrphan(upload: FileItem, spaceFolder: string): Promise<boolean> {
    const { files } = this.parts.tables;
    const { space_id: spaceId, father_id: folderId, uploadFilePath: path } = upload;
    const found = await look(path).catch(() => null);
    if (found === null) return false; // nobody can tell now
    if (!found?.isFile()) return true;
    // The server has deleted the folder, and the member's files in it have made a new one.
    if (!upload.isSyncing && folderId !== spaceId && !(await files.getFileItemByRemoteFileId(folderId))) return true;
    const spelled = await this.disk.findSpelling(path).catch(() => path);
    const place = pathBelow(spaceFolder, spelled);
    const owner = place === undefined ? null : await files.getFileItemByDiskPath(spaceId, place);
    return owner !== null && owner.local_id !== upload.local_id; // the upload itself may have ended meanwhile
  }
}
