import { randomUUID } from "node:crypto";
import type { Stats } from "node:fs";
import { access, mkdtemp, rmdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { MessageBox } from "@/common/contract/mainService";
import type { StorageAnswer } from "@/common/contract/userSettingManager";
import { Logger } from "@/common/logsink";
import { liesBelow } from "@/common/node/liesBelow";
import type { Preference } from "@/common/node/Preference";
import { User } from "@/node/model/db_model/public_domain_model/User";
import type { DriveManager } from "@/node/service/sync/DriveManager";
import { conflictName } from "@/node/service/disk/conflictName";
import { tempFolderName } from "@/node/service/disk/DriveRoot";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { isFolder } from "@/node/service/disk/isFolder";
import { originOf } from "@/node/service/disk/PrivateTrash";
import { copyEntry, MovingTree } from "@/node/service/disk/MovingTree";
import { OldPlace, type CopiedEntry, type LeftEntry } from "@/node/service/disk/OldPlace";
import { keepsNames } from "@/node/service/disk/keepsNames";
import { PathDamon } from "@/node/service/login/PathDamon";
import { look, stateOf } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import type { SseManager } from "@/node/service/sse/SseManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { InvokeShell } from "@/node/lib/invoke";
import { waitingTimes } from "@/node/lib/waitingTimes";

export type StorageMoveNeeds = {
  readonly sseManager: Pick<SseManager, "broadcast">;
  readonly disk: FileUtils;
  readonly missions: Pick<MissionManager, "tryToStopAllMissionsAndReset">;
  readonly driveManager: Pick<DriveManager, "start" | "stop" | "compareSoon">;
};

/** Until the old place is looked at again: programs may have been saving there when the drive moved. */
const firstPauseMs = 2_000;

const cutOffBox: MessageBox = {
  type: "warning",
  buttons: ["确认"],
  message: "修改存储目录",
  detail: "文件迁移失败，所有文件仍在原来的位置",
};

/** Brings the account's drive folder to another place. */
export class StorageMove {
  private readonly log = new Logger("node/service/StorageMove");
  /** Holds where the drive lay, until the member can have heard how its move has ended. */
  private readonly begunKey: string;
  private running?: Promise<boolean>;
  private clearing?: Promise<void>;
  private timer?: NodeJS.Timeout;

  constructor(
    private readonly signIn: SignIn,
    private readonly needs: StorageMoveNeeds,
    private readonly host: { readonly invokeShell: InvokeShell; readonly preference: Preference },
  ) {
    this.begunKey = `drive_moved_from_${signIn.vlUin}`;
    signIn.onEnd(() => clearTimeout(this.timer));
    signIn.onEnd(() => Promise.all([this.running, this.clearing]));
  }

  /** Whether the drive can get a folder of its own below `folder`, and which. */
  async check(folder: string): Promise<StorageAnswer> {
    const name = User.DefaultDriveFolderName;
    if (!isAbsolute(folder) || !(await isFolder(folder)))
      return { ret: -1003, message: `该文件夹不存在${folder}，请修改或选择其他文件夹。` };
    if (await exists(join(folder, name)))
      return { ret: -1000, message: `当前路径已存在名称为${name}的文件夹，请修改或选择其他文件夹。` };
    if (!(await this.isWritable(folder)))
      return { ret: -1001, message: "因系统权限限制，该文件夹不可设为存储位置，请选择其他文件夹。" };
    if (!(await keepsNames(folder))) return { ret: -1001, message: "该磁盘会更改文件名称，不可设为存储位置，请选择其他文件夹。" };
    const { vlUin, driveRoot } = this.signIn;
    if (await liesBelow(driveRoot, join(folder, name)))
      return { ret: -1002, message: "该文件夹不可设为默认存储位置，请选择其他文件夹" };
    // Below the home folder lies the common one, in which each account has its own.
    const rootDirectory = join(folder, name);
    return { ret: 0, nextStorageLocation: PathDamon.getDriveRoot({ vlUin, rootDirectory }) };
  }

  /** The old place is whole until everything is at the new one and the account knows it. */
  async run(to: string): Promise<void> {
    if (this.running) throw new Error("the drive is being moved already");
    const { sseManager } = this.needs;
    const from = this.signIn.driveRoot;
    sseManager.broadcast({ type: SSE_TYPE.MIGRATE_START });
    this.running = this.move(from, to).catch((error: unknown) => {
      this.log.error("migrate fail", error);
      return false;
    });
    const isMoved = await this.running;
    this.running = undefined;
    sseManager.broadcast({ type: SSE_TYPE.MIGRATE_COMPLETE, data: { ret: isMoved ? 0 : -1 } });
    if (!this.signIn.signal.aborted) await this.host.preference.remove(this.begunKey);
    if (!isMoved) throw new Error(`fail to migreate from ${from} to ${to} `);
  }

  /** For a start: the last run may have ended in the middle of a move. Never fails. */
  async tellOfCutOff(): Promise<void> {
    const { invokeShell, preference } = this.host;
    try {
      const from = await preference.get<string>(this.begunKey);
      if (!from || (await invokeShell("mainService.findSessionInUse", [], true))) return; // the window asks for the move again by itself
      if (from === this.signIn.driveRoot) await invokeShell("mainService.showMessageBox", [null, cutOffBox], true);
      await preference.remove(this.begunKey);
    } catch (error) {
      this.log.warn("nobody is told of a move that was cut off", error);
    }
  }

  private async move(from: string, to: string): Promise<boolean> {
    const { disk, missions, driveManager } = this.needs;
    const { signal } = this.signIn;
    await this.host.preference.set(this.begunKey, from);
    const tree = new MovingTree(from, to, signal);
    await this.clearOldPlaces();
    await missions.tryToStopAllMissionsAndReset();
    await driveManager.stop(); // it would take the missing files for deleted ones
    try {
      await disk.alone(async () => {
        // Gone with its disk, perhaps: then the drive begins anew, and nobody touches what lies there.
        await ((await isFolder(from)) ? tree.copy() : PathDamon.openDriveRoot(to));
        await this.signIn.moveDrive(to).catch(async (error: unknown) => {
          await tree.removeCopy();
          throw error;
        });
      });
    } finally {
      if (!signal.aborted) void driveManager.start();
    }
    await this.clearOldPlaces();
    return true;
  }

  /**
   * Empties the places where the drive folder lay before. What members have saved there since comes along, also when the program has ended
   * meanwhile. Never fails: what is left is looked at again later.
   */
  clearOldPlaces(pauseMs = firstPauseMs): Promise<void> {
    clearTimeout(this.timer);
    this.clearing ??= this.clearAll(pauseMs).finally(() => (this.clearing = undefined));
    return this.clearing;
  }

  private async clearAll(pauseMs: number): Promise<void> {
    const { signal, driveRoot } = this.signIn;
    const { changeMs, retryMs } = waitingTimes;
    const bring = (entry: LeftEntry): Promise<CopiedEntry | undefined> => this.bring(entry, driveRoot);
    let isClear = true;
    try {
      for (const place of await OldPlace.list(driveRoot)) isClear = (await place.clear(bring, changeMs, signal)) && isClear;
    } catch (error) {
      this.log.warn("old places of the drive folder are emptied later", error);
      isClear = false;
    }
    if (isClear || signal.aborted) return;
    const nextPauseMs = Math.min(2 * pauseMs, retryMs);
    this.timer = setTimeout(() => void this.clearOldPlaces(nextPauseMs), pauseMs).unref();
  }

  private async bring(entry: LeftEntry, driveRoot: string): Promise<CopiedEntry | undefined> {
    const { disk, driveManager } = this.needs;
    const { copied } = entry;
    const isOwn = entry.place.split(sep)[0] === tempFolderName;
    // Of the program's own alone what a program has saved into a file that had to make way.
    const place = copied?.broughtTo ?? (isOwn ? originOf(entry.place) : entry.place);
    if (place === "" || (isOwn && !copied)) return undefined;
    if (copied?.md5 !== undefined && (await this.isStillCopy(String(entry.path), copied))) return undefined;
    const path = join(driveRoot, place);
    const brought = await disk.inTurn(async () => {
      await disk.mkdir(entry.stats.isDirectory() ? path : dirname(path));
      return entry.stats.isDirectory() ? undefined : this.place(entry, path);
    });
    driveManager.compareSoon([path]);
    return brought && { ...brought, broughtTo: relative(driveRoot, brought.broughtTo) };
  }

  /** Where somebody has changed it there as well, under a name of its own. */
  private async place({ path: from, stats, copied }: LeftEntry, path: string) {
    const { disk } = this.needs;
    const there = await look(path);
    if (there?.isFile() && (await this.isSameFile(String(from), stats, path, there))) return undefined;
    const draft = join(await disk.ensureDownloadTempDir(), randomUUID());
    const brought = await copyEntry(from, Buffer.from(draft), stats);
    const outdated = (await this.isStillCopy(path, copied)) ? await disk.findCopy(path, false) : undefined;
    if (outdated) await disk.trash.withdraw(path, stateOf(outdated), path); // it may be open here, too
    const isTaken = there !== undefined && !outdated;
    const wanted = isTaken ? join(dirname(path), conflictName(basename(path), this.signIn.nickname, new Date())) : path;
    return { ...brought, broughtTo: await disk.giveFreely(draft, wanted) };
  }

  /** Whether the file has the content that was copied. Without its digest its times have to tell. */
  private async isStillCopy(path: string, copied: LeftEntry["copied"]): Promise<boolean> {
    if (copied?.md5 !== undefined) return this.needs.disk.checkFileWithSizeAndMd5(path, String(copied.size), copied.md5);
    const found = await look(path);
    return found?.isFile() === true && copied?.size === found.size && copied.mtimeMs === found.mtimeMs;
  }

  private async isSameFile(one: string, stats: Stats, other: string, there: Stats): Promise<boolean> {
    if (stats.ino === there.ino && stats.dev === there.dev) return true;
    if (stats.size !== there.size) return false;
    const [first, second] = [await this.needs.disk.checksum.md5(one), await this.needs.disk.checksum.md5(other)];
    return first.success && second.success && first.checksum === second.checksum;
  }

  /** By trying: not every system tells it by the folder's rights. */
  private async isWritable(folder: string): Promise<boolean> {
    try {
      await rmdir(await mkdtemp(join(folder, ".Nimbra-")));
      return true;
    } catch (error) {
      this.log.error("accessSync error", error);
      return false;
    }
  }
}

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
