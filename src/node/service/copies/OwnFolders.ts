import { readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { orNothing } from "@/common/node/orNothing";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";
import { isEmptyFolder, markerName, type FileUtils } from "@/node/service/disk/FileUtils";
import { hasIdentity, identityOf, isSureIdentity, listNames, look } from "@/node/service/disk/Stats";

export type FoundFolder = { readonly path: string; readonly statIno: string };

/** Finds the folders of companies and spaces. They are the program's own, but members rename and move them all the same. */
export class OwnFolders {
  constructor(
    private readonly tables: Pick<UserTables, "corps">,
    private readonly disk: FileUtils,
  ) {}

  /** Where the folder is now, if it is near its place; an empty path when it is gone. */
  async find(path: string, statIno: string): Promise<FoundFolder> {
    const there = await look(path);
    if (there?.isDirectory()) return { path, statIno: identityOf(there) };
    if (statIno === "") return { path: "", statIno };
    for (const folder of [dirname(path), dirname(dirname(path))]) {
      const name = await this.findIn(folder, statIno);
      if (name !== undefined) return { path: join(folder, name), statIno };
    }
    return { path: "", statIno };
  }

  /** The name that it has there now. */
  async findIn(folder: string, statIno: string): Promise<string | undefined> {
    const name = await this.disk.findFileInDirByInode(folder, statIno);
    if (name === null || !(await look(join(folder, name)))?.isDirectory()) return undefined;
    // The member's next new folder may have got the number.
    return isSureIdentity(statIno) || (await this.holdsSpace(join(folder, name))) ? name : undefined;
  }

  /** The folder of a space, or of a company. */
  private async holdsSpace(folder: string): Promise<boolean> {
    if ((await this.readOwner(folder)) !== "") return true;
    for (const name of await listNames(folder)) if ((await this.readOwner(join(folder, name))) !== "") return true;
    return false;
  }

  /**
   * Whether the folder in the space's place is another's: one of the member's own, or that of a space of the same name which they have
   * lost. What is in it is none of the others' business.
   */
  async isOthers(room: RoomItem): Promise<boolean> {
    const path = this.disk.localPath(room);
    const there = await look(path);
    if (!there?.isDirectory() || hasIdentity(there, room.statIno)) return false;
    const owner = await this.readOwner(path);
    if (owner === room.roomId) return false;
    // Some disks give their folders other identities each time, and marks may be missing.
    if (owner === "" && room.statIno !== "") return false;
    return !(await isEmptyFolder(path));
  }

  /** Whether something beside the spaces' folders is none that the program has made or put aside, and holds anything. */
  async isMembersOwn(path: string): Promise<boolean> {
    if (basename(path).startsWith(".") || !(await DriveFileFilter.filter(path))) return false;
    const there = await look(path);
    if (!there?.isDirectory()) return there !== undefined;
    return (await this.readOwner(path)) === "" && !(await isEmptyFolder(path));
  }

  /** So that no other space takes the folder for its own. */
  async mark(room: RoomItem): Promise<void> {
    const path = this.disk.localPath(room);
    if (!(await look(path))?.isDirectory()) return;
    if ((await this.readOwner(path)) !== room.roomId) await this.disk.createFolderHidedFile(path, room.roomId);
  }

  /** The space that the folder was made for; empty when its mark does not tell. */
  private async readOwner(path: string): Promise<string> {
    const mark = (await readFile(join(path, markerName), "utf8").catch(orNothing)) ?? "";
    return mark.includes("\n") ? mark.slice(mark.lastIndexOf("\n") + 1) : "";
  }

  /** Whether the space's folder, or its company's, is somewhere else just now. It gets its place back: one made anew would be in its way. */
  async isElsewhere(room: RoomItem): Promise<boolean> {
    const path = this.disk.localPath(room);
    if (path === "" || (await look(path))) return false;
    if ((await this.find(path, room.statIno)).path !== "") return true;
    if (await look(dirname(path))) return false;
    const corp = await this.tables.corps.getCorpByCorpId(room.corpId);
    return corp !== null && (await this.find(dirname(path), corp.statIno)).path !== "";
  }
}
