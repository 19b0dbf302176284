import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";
import { encodeFileName } from "@/node/service/fs/encodeFileName";

/** Knows where each account's drive folder lies. */
export class PathDamon {
  constructor(private readonly users: Pick<UserController, "getUserByUin">) {}

  /**
   * The folder that the member has chosen, else one of the account's own below the common one: what one account left there
   * must never be taken up into the spaces of the next.
   */
  static getDriveRoot({ rootDirectory, vlUin }: Pick<User, "rootDirectory" | "vlUin">): string {
    const common = new User().rootDirectory;
    return rootDirectory && rootDirectory !== common ? rootDirectory : join(common, encodeFileName(vlUin));
  }

  /** Also for an account that signs in for the first time and has no row yet. */
  async ensureDriveRootExist(vlUin: string): Promise<void> {
    const user = (await this.users.getUserByUin(vlUin)) ?? Object.assign(new User(), { vlUin });
    await mkdir(PathDamon.getDriveRoot(user), { recursive: true });
  }
}
