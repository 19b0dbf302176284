import type { SQLiteHelper } from "@quorvane/nm-db";
import { BaseSQLiteOpenHelper } from "@/node/model/db_model/BaseSQLiteOpenHelper";

/**
 * Opens the one store that belongs to no account. A new field of its rows needs a column both in the text of its table and, for stores
 * that there are, in `onCreate`: without one it is silently not kept.
 */
export class PublicSQLiteOpenHelper extends BaseSQLiteOpenHelper {
  getVersion(): number {
    return 1;
  }

  async onCreate(helper: SQLiteHelper): Promise<void> {
    for (const text of [createUser, createProxySetting, createUserSetting]) await helper.createTable(text);
    await helper.loadTableColumns();
    for (const column of ["vlDataTicket", "nimbraUin"]) {
      const sql = `ALTER TABLE "user" ADD COLUMN "${column}" text NOT NULL DEFAULT ''`;
      await this.ensureHasColumn(helper, "user", column, sql);
    }
    await this.ensureRenameColumn(helper, "usersetting", "check", "hadShownNewGuidePage");
  }
}

const createUser = `CREATE TABLE IF NOT EXISTS user (
  localId integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  vlUin text NOT NULL,
  nimbraUin text NOT NULL,
  vlSid text NOT NULL,
  vlSkey text NOT NULL,
  vlHxticket text NOT NULL,
  vlUinPwd text NOT NULL,
  vlDataTicket text NOT NULL,
  vlGid text NOT NULL,
  roomVid text NOT NULL,
  lastTimeLoginCorpId text NOT NULL,
  lastTimeLoginVid text NOT NULL,
  isPersonalCorp boolean NOT NULL DEFAULT(0),
  sex integer NOT NULL DEFAULT(0),
  nickname text NOT NULL,
  avatar text NOT NULL,
  loginTime datetime NOT NULL DEFAULT(1598356609453),
  logined boolean NOT NULL DEFAULT(0),
  loginSource text NOT NULL DEFAULT('tk'),
  mobile text NOT NULL,
  rootDirectory text NOT NULL
);`;

const createProxySetting = `CREATE TABLE IF NOT EXISTS ProxySetting (
  id integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  switch text NOT NULL DEFAULT('off'),
  type text NOT NULL DEFAULT('http'),
  host text NOT NULL,
  port integer NOT NULL DEFAULT(80),
  username text NOT NULL,
  password text NOT NULL
);`;

const createUserSetting = `CREATE TABLE IF NOT EXISTS usersetting (
  id integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  vlUin text NOT NULL,
  autoLogin integer NOT NULL DEFAULT(1),
  storagePath text NOT NULL,
  inviteAndAuthNotify integer NOT NULL DEFAULT(1),
  uploadFileUpdateNotify integer NOT NULL DEFAULT(1),
  starFileUpdateNotify integer NOT NULL DEFAULT(1),
  roomMemberUpdateNotify integer NOT NULL DEFAULT(1),
  roomFileUpdateNotify integer NOT NULL DEFAULT(1),
  showShortcutInFinder integer NOT NULL DEFAULT(0),
  mainWindowWidth integer NOT NULL DEFAULT(0),
  mainWindowHeight integer NOT NULL DEFAULT(0),
  mainWindowX integer NOT NULL DEFAULT(0),
  mainWindowY integer NOT NULL DEFAULT(0),
  leftBarWidth integer NOT NULL DEFAULT(0),
  checkedUpdateVersion text NOT NULL,
  hadShownNewGuidePage integer NOT NULL DEFAULT(0),
  hasReadWhiteBoardAD integer NOT NULL DEFAULT(0),
  tollanName text NOT NULL,
  tollanTag text NOT NULL
);`;
