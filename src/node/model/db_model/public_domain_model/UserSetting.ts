import type { SQLiteHelper } from "@quorvane/nm-db";

/** An account's settings on this machine, with the columns of `PublicSQLiteOpenHelper`. Switches are 1 or 0. */
export class UserSetting {
  id?: number;
  vlUin = "";
  autoLogin = 1;
  storagePath = "";
  inviteAndAuthNotify = 1;
  uploadFileUpdateNotify = 1;
  starFileUpdateNotify = 1;
  roomMemberUpdateNotify = 1;
  roomFileUpdateNotify = 1;
  showShortcutInFinder = 1;
  mainWindowWidth = 0;
  mainWindowHeight = 0;
  mainWindowX = 0;
  mainWindowY = 0;
  leftBarWidth = 0;
  checkedUpdateVersion = "";
  hadShownNewGuidePage = 0;
  hasReadWhiteBoardAD = 0;
  tollanName = "";
  tollanTag = "";

  static init({ vlUin, rootDirectory }: { readonly vlUin: string; readonly rootDirectory: string }): UserSetting {
    return Object.assign(new UserSetting(), { vlUin, storagePath: rootDirectory });
  }
}

export class UserSettingController {
  constructor(private readonly repository: Promise<SQLiteHelper>) {}

  /** Replaces the row that the record was read from; a new record adds a row and gets its key. */
  async save(setting: UserSetting): Promise<void> {
    await (await this.repository).insertEntity("usersetting", setting);
  }

  async getUserSettingByUin(vlUin: string): Promise<UserSetting | undefined> {
    return (await this.repository).queryEntity(UserSetting, "select *from usersetting where vlUin=?", [vlUin]);
  }

  async isAnyUserSettingExist(): Promise<boolean> {
    return (await (await this.repository).queryOne("select 1 from usersetting")) !== undefined;
  }

  /** For every account: it decides before anybody is signed in. */
  async updateAutoLogin(value: number): Promise<void> {
    await (await this.repository).update("update usersetting set autoLogin=?", [value]);
  }

  async setShowShortcutInFinder(vlUin: string, value: number): Promise<void> {
    await (await this.repository).update("update usersetting set showShortcutInFinder=? where vlUin=?", [value, vlUin]);
  }
}
