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

/** A network disk can stand still for as long as it likes, and the store waits for whoever asks. */
const patienceMs = 1_000;
/** The first time it may have to wake up. */
const firstPatienceMs = 10_000;

type Asked = { readonly identity: string; readonly sinceMs: number; readonly rules: Promise<NameRules> };

/** Finds out what the disk of the drive folder makes of names. */
export class DiskNames {
  /** Of the last drive folder that could be tried. */
  private tried = { identity: "", platform: process.platform };

  /** What the disk was asked and has not answered yet: each question keeps one of the few threads for files. */
  private asked?: Asked;
  /** Of the last drive folder that somebody held. */
  private known?: { readonly identity: string; readonly rules: NameRules };

  constructor(private readonly root: DriveRoot) {}

  /** A disk that does not answer is as it was. Fails when nobody knows that: names by other rules would be renamed later. */
  async read(): Promise<NameRules> {
    const { identity } = this.root;
    // As long as nobody holds the folder, that path may be an empty mount point.
    const known = identity !== "" && this.known?.identity === identity ? this.known.rules : undefined;
    if (this.asked?.identity !== identity) this.asked = this.ask(identity);
    const { sinceMs, rules } = this.asked;
    const endMs = sinceMs + (known ? patienceMs : firstPatienceMs);
    const answer = (await within(endMs - performance.now(), rules)) ?? known;
    if (!answer) throw new Error("the disk of the drive folder does not answer");
    return answer;
  }

  private ask(identity: string): Asked {
    const find = async (): Promise<NameRules> => {
      try {
        const platform = await this.findPlatform();
        const rules = { foldsNames: await this.foldsNames(), platform };
        if (identity !== "" && identity === this.root.identity) this.known = { identity, rules };
        return rules;
      } finally {
        if (this.asked === asked) this.asked = undefined;
      }
    };
    const asked = { identity, sinceMs: performance.now(), rules: find() };
    return asked;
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

/** Undefined when there is no answer by then. */
async function within<Answer>(limitMs: number, answer: Promise<Answer>): Promise<Answer | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>((resolve) => (timer = setTimeout(() => resolve(undefined), limitMs)));
  try {
    return await Promise.race([answer, late]);
  } finally {
    clearTimeout(timer);
  }
}
