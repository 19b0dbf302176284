import { basename, dirname, join, relative, sep } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { isLive, isRestricted } from "@/node/model/db_model/user_domain_model/fileRules";
import { isEmptyFolder, pathBelow, type FileUtils } from "@/node/service/disk/FileUtils";
import { isFolder } from "@/node/service/disk/isFolder";
import { listNames, look } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

/**
 * Lies beside the company's folder, where nothing goes up. What the program would make a new file of in the space is open to all who see
 * its folder: so there goes what was made of an entry that is not.
 */
export class PrivateFolder {
  constructor(
    private readonly disk: FileUtils,
    private readonly files: Pick<FileItemController, "getFileItemByRemoteFileIds">,
  ) {}

  /** Whether a new file with what the member has made of the entry belongs here. `folder` is where it would lie, if not beside that. */
  async isMeantFor(row: FileItem, folder?: string): Promise<boolean> {
    if (isRestricted.holds(row)) return true;
    if (isLive.holds(row) && folder === undefined) return false;
    const isLeft = (above: FileItem): boolean => {
      const place = this.disk.localPath(above);
      return !isLive.holds(above) || (folder !== undefined && folder !== place && pathBelow(place, folder) === undefined);
    };
    const above = await this.files.getFileItemByRemoteFileIds(row.allParentIds.filter((id) => id !== row.file_id));
    return above.some((one) => isLeft(one) && isRestricted.holds(one));
  }

  holds(path: string): boolean {
    return this.placeOf(path) === path;
  }

  /** As a member reads it. */
  describe(path: string): string {
    return relative(this.disk.getDriveRoot(), path);
  }

  /** Where it goes from a place in the drive folder. */
  placeOf(path: string): string {
    const [company = "", ...names] = relative(this.disk.getDriveRoot(), path).split(sep);
    return join(this.disk.getDriveRoot(), company.endsWith(mark) ? company : company + mark, ...names);
  }

  /** A file or a folder with all that is in it, which joins what has come from there before. Answers where it is. */
  async take(path: string, turn: Turn): Promise<string> {
    if (!(await look(path))?.isDirectory()) return this.disk.whileTaken(path, (file) => this.give(file, path, turn));
    const place = await this.open(path);
    if (!(await look(place)) && (await this.disk.rename(path, place)) === "done") return place;
    for (const name of await listNames(path)) if (name !== markerName) await this.take(join(path, name), turn);
    if (await isEmptyFolder(path)) await this.disk.remove(path);
    return place;
  }

  /** A file that has been taken from its place, `origin`. */
  async give(file: string, origin: string, _turn: Turn): Promise<string> {
    return this.disk.giveFreely(file, await this.open(origin));
  }

  /** Answers the place, and its folder is there. A file may have come before from where that folder was since: then it is the one above. */
  private async open(origin: string): Promise<string> {
    const place = this.placeOf(origin);
    let folder = dirname(place);
    await this.disk.mkdir(folder).catch(() => {});
    while (!(await isFolder(folder))) folder = dirname(folder);
    return join(folder, basename(place));
  }
}

/** "This machine alone". */
const mark = "（仅本机）";
