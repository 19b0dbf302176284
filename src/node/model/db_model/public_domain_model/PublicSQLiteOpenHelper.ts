import { SQLiteOpenHelper, type SQLiteHelper } from "@quorvane/nm-db";

/** Opens the one store that belongs to no account. */
export class PublicSQLiteOpenHelper extends SQLiteOpenHelper {
  getVersion(): number {
    return 1;
  }

  async onCreate(helper: SQLiteHelper): Promise<void> {
    await helper.exec(createUser);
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
