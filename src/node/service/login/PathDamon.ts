import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";
import { encodeFileName } from "@/common/node/encodeFileName";
import { readDriveMark, writeDriveMark } from "@/node/service/disk/DriveMark";
import { isUnmounted } from "@/node/service/disk/DriveRoot";
import { isFolder } from "@/node/service/disk/isFolder";

/** Knows where each account's drive folder lies. */
export class PathDamon {
  constructor(private readonly users: Pick<UserController, "getOrMakeUser">) {}

  /**
   * The folder that the member has chosen, else one of the account's own below the common one: what one account left there
   * must never be taken up into the spaces of the next.
   */
  static getDriveRoot({ rootDirectory, vlUin }: Pick<User, "rootDirectory" | "vlUin">): string {
    const common = new User().rootDirectory;
    return rootDirectory && rootDirectory !== common ? rootDirectory : join(common, encodeFileName(vlUin));
  }

  /**
   * Makes the drive folder if it is missing, and answers its mark. The mark moves with the folder; one that takes its place because
   * somebody has deleted it has another. Fails while its disk is away: `volume` tells where that was mounted.
   */
  static async openDriveRoot(root: string, volume = ""): Promise<string> {
    const { id } = await readDriveMark(root);
    if (id !== "") return id;
    // What is made in the mount point would be hidden when the disk comes back, or be in its way.
    if (!isCommon(root) && (await isUnmounted(volume, root))) throw new Error(`the disk of ${volume} is away`);
    if (!(await isFolder(root))) await mkdir(root, { recursive: isCommon(root) });
    const mark = { id: randomUUID(), counts: {} };
    await writeDriveMark(root, mark);
    return mark.id;
  }

  /**
   * Also for an account that signs in for the first time and has no row yet. One that is missing where the member has put it may lie on a
   * disk that is away: the sync drive knows that, and makes it if it does not.
   */
  async ensureDriveRootExist(vlUin: string): Promise<void> {
    const root = PathDamon.getDriveRoot(await this.users.getOrMakeUser(vlUin));
    if (isCommon(root)) await PathDamon.openDriveRoot(root);
  }
}

const isCommon = (root: string): boolean => dirname(root) === new User().rootDirectory;
