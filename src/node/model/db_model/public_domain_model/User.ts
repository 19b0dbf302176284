import { homedir } from "node:os";
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import type { User as UserRow } from "@/common/contract/account";
import type { Sealer } from "@/common/sealer";

/** One row for each account that has signed in on this machine; its fields are the columns. */
export class User implements UserRow {
  localId?: number;
  vlUin = "";
  nimbraUin = "";
  vlSid = "";
  vlSkey = "";
  vlHxticket = "";
  vlUinPwd = "";
  vlDataTicket = "";
  vlGid = "";
  roomVid = "";
  lastTimeLoginCorpId = "";
  lastTimeLoginVid = "";
  isPersonalCorp = false;
  sex = 0;
  nickname = "";
  avatar = "";
  loginTime = Date.now();
  logined = false;
  loginSource = "tk";
  mobile = "";
  rootDirectory = join(homedir(), "NimbraLocal");
}

const sealedFields = ["vlSid", "vlSkey", "vlHxticket", "vlUinPwd", "vlDataTicket"] as const;

/** Reads and writes the rows. Credentials are plain outside and sealed in the file. */
export class UserController {
  constructor(
    private readonly repository: Promise<SQLiteHelper>,
    private readonly sealer: Sealer,
  ) {}

  /** Replaces the row that the record was read from; a new record adds a row and gets its key. */
  async saveUser(user: User): Promise<User> {
    const row = Object.assign(new User(), user);
    for (const field of sealedFields) row[field] = this.sealer.seal(user[field]);
    await (await this.repository).insertEntity("user", row);
    user.localId = row.localId;
    return user;
  }

  async getUserByUin(vlUin: string): Promise<User | undefined> {
    const user = await (await this.repository).queryEntity(User, "select *from user where vlUin=?", [vlUin]);
    if (!user) return undefined;
    for (const field of sealedFields) user[field] = this.sealer.unseal(user[field]);
    user.isPersonalCorp = Boolean(user.isPersonalCorp);
    user.logined = Boolean(user.logined);
    return user;
  }
}
