import { access, mkdtemp, rmdir } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { StorageAnswer } from "@/common/contract/userSettingManager";
import { Logger } from "@/common/logsink";
import { liesBelow } from "@/common/node/liesBelow";
import { User } from "@/node/model/db_model/public_domain_model/User";
import type { DriveManager } from "@/node/service/drive/DriveManager";
import type { FileUtils } from "@/node/service/fs/FileUtils";
import { isFolder } from "@/node/service/fs/isFolder";
import { MovingTree } from "@/node/service/fs/MovingTree";
import { PathDamon } from "@/node/service/fs/PathDamon";
import type { SignIn } from "@/node/service/login/SignIn";
import type { SseManager } from "@/node/service/sse/SseManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

export type StorageMoveNeeds = {
  readonly sseManager: Pick<SseManager, "broadcast">;
  readonly disk: Pick<FileUtils, "folderTurns">;
  readonly missions: Pick<MissionManager, "tryToStopAllMissionsAndReset">;
  readonly driveManager: Pick<DriveManager, "start" | "stop">;
};

/** Brings the account's drive folder to another place. */
export class StorageMove {
  private readonly log = new Logger("node/service/UserSettingManager");
  private running?: Promise<boolean>;

  constructor(
    private readonly signIn: SignIn,
    private readonly needs: StorageMoveNeeds,
  ) {
    signIn.onEnd(() => this.running);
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
    if (!isMoved) throw new Error(`fail to migreate from ${from} to ${to} `);
  }

  private async move(from: string, to: string): Promise<boolean> {
    const { disk, missions, driveManager } = this.needs;
    const { signal } = this.signIn;
    const tree = new MovingTree(from, to, signal);
    await missions.tryToStopAllMissionsAndReset();
    await driveManager.stop(); // it would take the missing files for deleted ones
    try {
      await disk.folderTurns.add(async () => {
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
    await tree.removeOriginal();
    return true;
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
