import { lstat } from "node:fs/promises";
import type { FileBase, FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import { isSureIdentity, stateOf, Stats, type FileState } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";

/** What a copy was when it and the server's file were last equal, but for its place. */
export type Base = Omit<FileBase, "diskPath">;

export const isSame = (one: Omit<FileState, "ctimeMs">, other: Omit<FileState, "ctimeMs">): boolean =>
  one.size === other.size && one.mtimeMs === other.mtimeMs && one.statIno === other.statIno;

const isBase = (row: FileItem, { size, mtimeMs, statIno }: FileState): boolean =>
  row.diskPath !== "" && row.baseSize === String(size) && row.localBaseMTime === String(mtimeMs) && row.statIno === statIno;

type KnownFile = Pick<FileBase, "statIno" | "baseSize" | "localBaseMTime">;

/** Whether a file that lies elsewhere is the copy. On a disk that tells no times of birth only one that is as it was can be known again. */
export const isStillCopy = (copy: KnownFile, { statIno, size, mtimeMs }: Omit<FileState, "ctimeMs">): boolean =>
  copy.statIno === statIno &&
  (isSureIdentity(statIno) || (copy.baseSize === String(size) && copy.localBaseMTime === String(mtimeMs)));

type Content = Pick<Base, "baseSize" | "baseMD5">;

/** Tells copies that are as they were from those that the member has changed. */
export class CopyBases {
  constructor(private readonly disk: Pick<FileUtils, "checksum" | "whileTaken">) {}

  /** Reads the file only when something else than its content differs. Times can be put back: this decides nothing about the file. */
  async seemsUnchanged(row: FileItem, file: string): Promise<boolean> {
    return isBase(row, await Stats.state(file)) || this.hasContent(file, row);
  }

  /** What can't be proved counts as another content. */
  async hasContent(file: string, base: Content): Promise<boolean> {
    return (await this.findServed(file, [base]).catch(() => undefined)) !== undefined;
  }

  /** Whether a file that lies elsewhere is the copy, on any disk: some number their files anew each time they are mounted. */
  async isMovedCopy(copy: KnownFile & Content, file: string, state: FileState): Promise<boolean> {
    return isStillCopy(copy, state) && (isSureIdentity(copy.statIno) || this.hasContent(file, copy));
  }

  /**
   * The state in which the file has the content of one of the bases, so that the server has it, too; undefined when it has another one.
   * Fails when it can't be read. A program may write meanwhile, and a large file takes long: what it is afterwards decides.
   */
  async findServed(file: string, bases: readonly Content[]): Promise<FileState | undefined> {
    const found = await lstat(file);
    if (!found.isFile()) return undefined;
    for (let state = stateOf(found); ;) {
      const digests = bases.flatMap(({ baseSize, baseMD5 }) =>
        baseSize === String(state.size) && baseMD5 !== "" ? [baseMD5] : [],
      );
      if (digests.length === 0) return undefined;
      const digest = await this.digest(file);
      if (digest === "") throw new Error(`${file} can't be read`);
      if (!digests.includes(digest)) return undefined;
      const now = await Stats.state(file);
      if (!isSame(state, now)) return undefined;
      if (state.ctimeMs === now.ctimeMs) return now;
      state = now; // its rights or marks alone, or a write that has put the time back
    }
  }

  /**
   * Has the copy out of its place while `act` sees to it, and tells it what `findServed` finds. `served` is what that has answered before
   * the turn: a large file is read then, while others go on.
   */
  async whileTaken<Result>(
    _turn: Turn,
    path: string,
    bases: readonly Content[],
    served: FileState | undefined,
    act: (file: string, served: FileState | undefined) => Promise<Result>,
  ): Promise<Result> {
    const isUntouched = served !== undefined && served.ctimeMs === (await Stats.state(path)).ctimeMs;
    return this.disk.whileTaken(path, async (file) => {
      const isProved = isUntouched && isSame(served, await Stats.state(file));
      return act(file, isProved ? served : await this.findServed(file, bases));
    });
  }

  /** `state` is that of the file when the bytes were read that the server has. */
  async describe(row: FileItem, file: string, state: FileState): Promise<Base> {
    return {
      statIno: state.statIno,
      localBaseMTime: String(state.mtimeMs),
      baseSize: String(state.size),
      baseMD5: isKnownDigest(row.md5) ? row.md5.toLowerCase() : await this.digestOf(file, state),
      baseStoreId: row.store_id,
    };
  }

  /** Empty when the file has changed since. */
  private async digestOf(file: string, state: FileState): Promise<string> {
    const digest = await this.digest(file);
    return isSame(state, await Stats.state(file)) ? digest : "";
  }

  /** In small letters; empty when the file can't be read. */
  private async digest(file: string): Promise<string> {
    const found = await this.disk.checksum.md5(file);
    return found.success ? found.checksum.toLowerCase() : "";
  }
}
