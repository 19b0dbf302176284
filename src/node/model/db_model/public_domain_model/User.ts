import { homedir } from "node:os";
import { join } from "node:path";
import type { Params, SQLiteHelper } from "@quorvane/nm-db";
import { AppUtils } from "@/common/AppUtils";
import type { User as UserRow } from "@/common/contract/account";
import { Logger } from "@/common/logsink";
import { platformBranch } from "@/common/platformBranch";
import type { Sealer } from "@/common/node/sealer";

/** One row for each account that has signed in on this machine, with the columns of `PublicSQLiteOpenHelper`. */
export class User implements UserRow {
  static readonly DefaultDriveFolderName = AppUtils.isDev() ? "NimbraLocalDebug" : "NimbraLocal";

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
  rootDirectory = join(homedir(), User.DefaultDriveFolderName);
}

const sealedFields = ["vlSid", "vlSkey", "vlHxticket", "vlUinPwd", "vlDataTicket"] as const;

/** Reads and writes the rows. Credentials are plain outside and sealed in the file. */
export class UserController {
  private readonly log = new Logger("User");

  constructor(
    private readonly repository: Promise<SQLiteHelper>,
    private readonly sealer: Sealer,
    private readonly getDriveRoot: (user: User) => string,
    /** Where the drive folder of an account without a row lies, as far as somebody else knows. */
    private readonly findDriveFolder: (vlUin: string) => Promise<string> = async () => "",
  ) {}

  /** Replaces the row that the record was read from; a new record adds a row and gets its key. */
  async saveUser(user: User): Promise<User> {
    if (platformBranch() === "mac" || user.lastTimeLoginVid !== "") user.rootDirectory = this.getDriveRoot(user);
    const row = Object.assign(new User(), user);
    this.log.info("_saveUser, user is: ", row);
    for (const field of sealedFields) row[field] = this.sealer.seal(user[field]);
    await (await this.repository).insertEntity("user", row);
    user.localId = row.localId;
    return user;
  }

  async updateRootDirectory(vlUin: string, folder: string): Promise<void> {
    await (await this.repository).update("update user set rootDirectory=? where vlUin=?", [folder, vlUin]);
  }

  getUserByUin(vlUin: string): Promise<User | undefined> {
    return this.readOne("select *from user where vlUin=?", [vlUin]);
  }

  /** A record of its own for an account that has no row, or none any more. */
  async getOrMakeUser(vlUin: string): Promise<User> {
    const known = await this.getUserByUin(vlUin);
    if (known) return known;
    const user = Object.assign(new User(), { vlUin });
    const folder = await this.findDriveFolder(vlUin).catch((error: unknown) =>
      this.log.error("the drive folder is unknown", error),
    );
    return Object.assign(user, folder && { rootDirectory: folder });
  }

  /** The one that was signed in last. */
  getAllUnLoginedUsers(): Promise<User | undefined> {
    return this.readOne("select *from user where logined=? order by loginTime desc", [false]);
  }

  getOnlyOneLoginedUser(): Promise<User | undefined> {
    return this.readOne("select *from user where logined=?", [true]);
  }

  async getAllUsers(): Promise<User[]> {
    return (await (await this.repository).queryEntityList(User, "select *from user")).map((user) => this.unseal(user));
  }

  private async readOne(sql: string, params: Params): Promise<User | undefined> {
    const user = await (await this.repository).queryEntity(User, sql, params);
    return user && this.unseal(user);
  }

  private unseal(user: User): User {
    for (const field of sealedFields) user[field] = this.sealer.unseal(user[field]);
    user.isPersonalCorp = Boolean(user.isPersonalCorp);
    user.logined = Boolean(user.logined);
    return user;
  }
}
