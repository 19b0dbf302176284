import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { markerName } from "@/common/node/encodeFileName";
import { askTogether } from "@/node/lib/askTogether";
import type { DriveRoot } from "@/node/service/disk/DriveRoot";
import { look } from "@/node/service/disk/Stats";

/** What a disk makes of names. */
export type NameRules = {
  /** It takes names for the same that differ in letter case or in the form of accents. */
  readonly foldsNames: boolean;
  /** The system for whose names it is made: one for Windows takes no ":" or "?" on any other, either. */
  readonly platform: NodeJS.Platform;
};

/** Always the same: what is left when the disk goes away meanwhile goes with the next try. */
const triedName = ".names";
/** No ending on Windows. */
const oddEnding = ".a:b?";

/** Finds out what the disk of the drive folder makes of names. */
export class DiskNames {
  /** Of the last drive folder that could be tried. */
  private tried = { identity: "", platform: process.platform };

  constructor(private readonly root: DriveRoot) {}

  async read(): Promise<NameRules> {
    const [foldsNames, platform] = await Promise.all([this.foldsNames(), this.findPlatform()]);
    return { foldsNames, platform };
  }

  /** Asked for each of many files. */
  readonly foldsNames = askTogether(async (asked: readonly void[]) => {
    const foldsNames = await this.findFolding();
    return asked.map(() => foldsNames);
  });

  private async findFolding(): Promise<boolean> {
    if (process.platform === "darwin") return true;
    const root = this.root.getPath();
    if (!(await look(join(root, markerName)))) return process.platform === "win32";
    return (await look(join(root, markerName.toUpperCase()))) !== undefined;
  }

  private async findPlatform(): Promise<NodeJS.Platform> {
    if (process.platform === "win32") return "win32";
    const identity = await this.root.identify();
    // Before somebody has said which folder it is, the disk may be away, and this its empty mount point.
    if (identity !== "" && identity !== this.tried.identity && identity === this.root.identity) {
      const takesAll = await this.takesOddNames();
      if (takesAll !== undefined) this.tried = { identity, platform: takesAll ? process.platform : "win32" };
    }
    return this.tried.platform;
  }

  /** By trying: systems and their drivers differ in how they tell. Undefined when the disk takes nothing at all now, or has just gone away. */
  private async takesOddNames(): Promise<boolean | undefined> {
    const folder = this.root.tempFolder;
    const file = join(folder, triedName);
    const odd = file + oddEnding;
    await mkdir(folder).catch(() => {}); // is there already
    try {
      await writeFile(file, "");
    } catch {
      return undefined;
    }
    const isTaken = await rename(file, odd).then(
      () => true,
      async () => ((await look(file)) ? false : undefined),
    );
    await rm(isTaken ? odd : file, { force: true });
    return isTaken;
  }
}
