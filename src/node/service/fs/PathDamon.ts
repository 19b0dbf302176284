import { randomUUID } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";
import { encodeFileName } from "@/common/node/encodeFileName";
import { markerName } from "@/node/service/fs/FileUtils";
import { isFolder } from "@/node/service/fs/isFolder";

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
   * Makes the drive folder if it is missing, and answers its mark. The mark moves with the folder; one that takes its place,
   * because its disk is away or somebody has deleted it, has another.
   */
  static async openDriveRoot(root: string): Promise<string> {
    const isCommon = dirname(root) === new User().rootDirectory;
    // A disk that is away takes its mount point along. What is made there instead would be in its way when it comes back.
    if (!(await isFolder(root))) await mkdir(root, { recursive: isCommon });
    const marker = join(root, markerName);
    const known = await readFile(marker, "utf8").catch(() => "");
    const mark = known || randomUUID();
    if (!known) await writeFile(marker, mark);
    return mark;
  }

  /** Also for an account that signs in for the first time and has no row yet. */
  async ensureDriveRootExist(vlUin: string): Promise<void> {
    await PathDamon.openDriveRoot(PathDamon.getDriveRoot(await this.users.getOrMakeUser(vlUin)));
  }
}
