import { open } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { VersionAction, VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { baseColumns, isKnownDigest, type FileBase, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { conflictName } from "@/node/service/fs/conflictName";
import type { DriveTree } from "@/node/service/fs/DriveTree";
import { ExtendedAttributeHelper } from "@/node/service/fs/ExtendedAttributeHelper";
import { pathBelow, type FileUtils } from "@/node/service/fs/FileUtils";
import { look, stateOf, Stats, type FileState } from "@/node/service/fs/Stats";

/** Members save at any moment, also while their last version is being put aside. */
const mostTries = 10;

export type Placed = {
  /** False when the file that went up has changed since: then the row has no copy here. */
  readonly hasCopy: boolean;
  /** Where the member's own version is now, if they had changed the copy that was replaced; else empty. */
  readonly conflictPath: string;
};

/** The copies of the server's files that lie in the drive folder. */
export class LocalCopies {
  private readonly log = new Logger("node/service/LocalCopies");

  constructor(
    private readonly disk: FileUtils,
    private readonly files: FileItemController,
    private readonly tree: DriveTree,
    private readonly member: Pick<Member, "nickname">,
  ) {}

  /**
   * The only way of a finished file into the drive folder. `row` tells of the version whose bytes it has, and is up to date
   * afterwards. A file from ".Temp" moves, one that lies in the space's folder stays and is only noted, any other is copied.
   * `travelled` is what an uploaded file was before its first byte was read. Whatever the member has changed meanwhile stays.
   */
  async place(row: FileItem, file: string, travelled?: FileState): Promise<Placed> {
    if (await this.isOwn(row, file)) return this.noteOwn(row, file, travelled ?? (await Stats.state(file)));
    let source = file;
    if (!this.disk.isTemporary(file)) {
      source = await this.disk.copyToTemp(file);
      if (travelled && !isSame(travelled, await Stats.state(file))) {
        this.log.warn("the file has changed since it went up:", file);
        await this.disk.remove(source);
        return { hasCopy: false, conflictPath: "" };
      }
    }
    await sync(source);
    const state = await Stats.state(source);
    const base = await this.describeBase(row, source, state);
    return this.disk.inTurn(() => this.replace(row, source, base));
  }

  /** Whether the member has changed the copy since it was last equal to the server's file. */
  async hasLocalChange(row: FileItem): Promise<boolean> {
    const path = this.disk.copyPath(row) || this.disk.localPath(row);
    const found = path === "" ? undefined : await look(path);
    if (!found) {
      this.log.warn(`hasLocalChange false, illegal state, file not exist ${path}`);
      return false;
    }
    if (!found.isFile()) return false;
    const state = stateOf(found);
    if (isBase(row, state)) return false;
    if (!(await this.hasBaseContent(row, path, state))) {
      this.log.info(`hasLocalChange ${path}`);
      return true;
    }
    // So that nobody reads it again.
    await this.files.fastUpdateStatIno(Object.assign(row, { localBaseMTime: String(state.mtimeMs), statIno: state.statIno }));
    return false;
  }

  /** A file that lies where one without a copy belongs becomes its copy if it has the same content. */
  async adopt(row: FileItem): Promise<boolean> {
    const path = this.disk.localPath(row);
    const found = path === "" ? undefined : await look(path);
    if (!found?.isFile() || row.diskPath !== "" || !(await this.isOwn(row, path))) return false;
    if (!(await this.disk.checkFileWithSizeAndMd5(path, row.size, row.md5))) return false;
    const state = await Stats.state(path);
    if (!isSame(state, stateOf(found))) return false;
    await this.noteOwn(row, path, state);
    return true;
  }

  /** The member stops keeping the file here. Only what the server has as well is gone at once. */
  async drop(row: FileItem): Promise<void> {
    await this.disk.inTurn(async () => {
      const path = this.disk.copyPath(row);
      if (path !== "" && (await look(path))?.isFile()) {
        this.disk.whiteList.addFileToWhiteList(path);
        const file = await this.disk.taken.take(path);
        if (await this.isUnchanged(row, file)) await this.disk.remove(file);
        else await this.disk.trash.remove(file, undefined, path);
        await this.disk.taken.leave(file);
      }
      row.forgetCopy();
      await this.files.fastUpdateStatIno(row);
    });
  }

  /** The member has deleted the entry: what lies here goes into the private trash, a folder with everything in it. */
  async remove(row: FileItem): Promise<void> {
    // An upload from the drive folder would begin anew if its file stayed.
    const isOwnUpload = row.isUploadingFileItem() && (await this.isOwn(row, row.uploadFilePath));
    const path = isOwnUpload ? row.uploadFilePath : this.disk.copyPath(row);
    if (path === "") return;
    const served = row.baseSize === "" ? undefined : { size: Number(row.baseSize), mtimeMs: Number(row.localBaseMTime) };
    await this.disk.inTurn(async () => {
      this.disk.whiteList.addFileToWhiteList(path);
      await this.disk.remove(path, served);
    });
  }

  /** Somebody has deleted the file on the server. False when the member has changed the copy: it stays, and is a new file. */
  async withdraw(row: FileItem): Promise<boolean> {
    return this.disk.inTurn(async () => {
      const path = this.disk.copyPath(row);
      if (path === "" || !(await look(path))?.isFile()) return true;
      this.disk.whiteList.addFileToWhiteList(path);
      const file = await this.disk.taken.take(path);
      const isUnchanged = await this.isUnchanged(row, file);
      if (isUnchanged) await this.disk.trash.remove(file, await Stats.state(file), path);
      else if (!(await this.disk.taken.give(file, path))) await this.disk.giveFreely(file, path);
      await this.disk.taken.leave(file);
      if (!isUnchanged) this.disk.whiteList.deleteWhiteList(path);
      return isUnchanged;
    });
  }

  /** Brings back what was out of its place when the program ended. */
  finishTaken(): Promise<void> {
    return this.disk.inTurn(async () => {
      const { taken } = this.disk;
      for (const { path, origin } of await taken.list()) {
        try {
          const { statIno } = await Stats.state(path);
          const row = await this.files.getFileItemByStatIno(statIno);
          const place = (row && this.disk.copyPath(row)) || origin;
          const there = await look(place);
          this.log.info(`${path} goes back to ${place}`);
          if (there && stateOf(there).statIno === statIno) await this.disk.remove(path);
          else if (!(await taken.give(path, place))) await this.disk.giveFreely(path, place);
          await taken.leave(path);
        } catch (error) {
          this.log.error("left for the next start:", path, error);
        }
      }
    });
  }

  /** Whether the file lies in the folder of the row's space, and is not the copy of another row. */
  private async isOwn(row: FileItem, file: string): Promise<boolean> {
    const place = pathBelow(this.tree.spaceFolder(row), file);
    if (place === undefined) return false;
    const owner = await this.files.getFileItemByDiskPath(row.space_id, place);
    return owner === null || owner.local_id === row.local_id;
  }

  private async noteOwn(row: FileItem, file: string, state: FileState): Promise<Placed> {
    const base = await this.describeBase(row, file, state);
    const diskPath = relative(this.tree.spaceFolder(row), file);
    await this.disk.inTurn(() => this.write(row, { ...base, diskPath }));
    await ExtendedAttributeHelper.storeFileItemDetailIntoEa(file, row);
    await this.finish(row);
    await this.tree.follow([row]); // the server may have numbered its name
    return { hasCopy: true, conflictPath: "" };
  }

  /** The old copy is out of the way and judged before the new one is known, and that before it has its name. */
  private async replace(row: FileItem, source: string, base: Omit<FileBase, "diskPath">): Promise<Placed> {
    const { disk } = this;
    let conflictPath = "";
    for (let tries = 0; tries < mostTries; tries++) {
      const known = await this.files.getFileItemById(row.local_id!);
      if (!known) throw new Error(`${row.name} is gone`);
      const place = await this.tree.openPlace(known);
      const path = join(this.tree.spaceFolder(known), place);
      disk.whiteList.addFileToWhiteList(path);
      conflictPath = (await this.putAside(known, path, base)) || conflictPath;
      await this.write(row, { ...base, diskPath: place });
      if (!(await disk.taken.give(source, path))) continue;
      await ExtendedAttributeHelper.storeFileItemDetailIntoEa(path, row);
      await this.finish(row);
      return { hasCopy: true, conflictPath };
    }
    throw new Error(`${row.name} does not stop changing`);
  }

  /** Answers the conflict copy's path if the old file becomes one. */
  private async putAside(known: FileItem, path: string, { baseSize, baseMD5 }: Omit<FileBase, "diskPath">): Promise<string> {
    const { taken, trash } = this.disk;
    if (!(await look(path))) return "";
    const file = await taken.take(path);
    const state = await Stats.state(file);
    const hasNewContent = async (): Promise<boolean> =>
      String(state.size) === baseSize && baseMD5 !== "" && (await this.digest(file)) === baseMD5;
    if ((await this.isUnchanged(known, file)) || (await hasNewContent())) {
      await trash.remove(file, state, path);
      await taken.leave(file);
      return "";
    }
    const wanted = join(dirname(path), conflictName(known.name, this.member.nickname, new Date()));
    const conflictPath = (await taken.give(file, wanted)) ? wanted : await this.disk.giveFreely(file, wanted);
    this.log.info(`${path} was changed here and on the server, the member's version is ${conflictPath}`);
    return conflictPath;
  }

  private async isUnchanged(row: FileItem, file: string): Promise<boolean> {
    const state = await Stats.state(file);
    return isBase(row, state) || this.hasBaseContent(row, file, state);
  }

  /** A digest that nobody knows proves nothing: then the file counts as changed. */
  private async hasBaseContent({ baseSize, baseMD5 }: FileItem, path: string, { size }: FileState): Promise<boolean> {
    return baseSize === String(size) && baseMD5 !== "" && (await this.digest(path)) === baseMD5;
  }

  /** In small letters; empty when the file can't be read. */
  private async digest(path: string): Promise<string> {
    const found = await this.disk.checksum.md5(path);
    return found.success ? found.checksum.toLowerCase() : "";
  }

  private async describeBase(row: FileItem, file: string, state: FileState): Promise<Omit<FileBase, "diskPath">> {
    return {
      statIno: state.statIno,
      localBaseMTime: String(state.mtimeMs),
      baseSize: String(state.size),
      baseMD5: isKnownDigest(row.md5) ? row.md5.toLowerCase() : await this.digest(file),
      baseStoreId: row.store_id,
    };
  }

  private async write(row: FileItem, base: FileBase): Promise<void> {
    await this.files.updateColumns(Object.assign(row, base), baseColumns);
  }

  /** Unless the server has a newer version by now. */
  private async finish(row: FileItem): Promise<void> {
    const known = await this.files.getFileItemById(row.local_id!);
    const action = Object.values(VersionAction).find(
      ({ prewState, nextState }) => prewState === row.versionState && nextState === VersionState.Synced_UpToDate,
    );
    if (!action || known?.store_id !== row.store_id) return;
    row.performVersionAction(action);
    await this.files.fastUpdateFileItemState(row);
  }
}

const isSame = (one: FileState, other: FileState): boolean =>
  one.size === other.size && one.mtimeMs === other.mtimeMs && one.statIno === other.statIno;

const isBase = (row: FileItem, { size, mtimeMs, statIno }: FileState): boolean =>
  row.diskPath !== "" && row.baseSize === String(size) && row.localBaseMTime === String(mtimeMs) && row.statIno === statIno;

/** Without this a power cut leaves an empty file under the new name. */
async function sync(path: string): Promise<void> {
  const file = await open(path, process.platform === "win32" ? "r+" : "r");
  await file.sync().finally(() => file.close());
}
