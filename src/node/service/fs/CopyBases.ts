import type { FileBase, FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileUtils } from "@/node/service/fs/FileUtils";
import { isKnownDigest } from "@/node/model/db_model/user_domain_model/FileItem";
import { isSureIdentity, Stats, type FileState } from "@/node/service/fs/Stats";

/** What a copy was when it and the server's file were last equal, but for its place. */
export type Base = Omit<FileBase, "diskPath">;

export const isSame = (one: FileState, other: FileState): boolean =>
  one.size === other.size && one.mtimeMs === other.mtimeMs && one.statIno === other.statIno;

const isBase = (row: FileItem, { size, mtimeMs, statIno }: FileState): boolean =>
  row.diskPath !== "" && row.baseSize === String(size) && row.localBaseMTime === String(mtimeMs) && row.statIno === statIno;

type KnownFile = Pick<FileBase, "statIno" | "baseSize" | "localBaseMTime">;

/** Whether a file that lies elsewhere is the copy. On a disk that tells no times of birth only one that is as it was can be known again. */
export const isStillCopy = (copy: KnownFile, { statIno, size, mtimeMs }: Omit<FileState, "ctimeMs">): boolean =>
  copy.statIno === statIno &&
  (isSureIdentity(statIno) || (copy.baseSize === String(size) && copy.localBaseMTime === String(mtimeMs)));

/** Tells copies that are as they were from those that the member has changed. */
export class CopyBases {
  constructor(private readonly disk: Pick<FileUtils, "checksum">) {}

  /** Reads the file only when something else than its content differs. What can't be proved counts as changed. */
  async isUnchanged(row: FileItem, file: string): Promise<boolean> {
    return isBase(row, await Stats.state(file)) || this.hasContent(file, row);
  }

  async hasContent(file: string, { baseSize, baseMD5 }: Pick<Base, "baseSize" | "baseMD5">): Promise<boolean> {
    if (baseMD5 === "" || String((await Stats.state(file)).size) !== baseSize) return false;
    return (await this.digest(file)) === baseMD5;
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
