/*
 * Opens the store that all accounts share and prepares the way to the store of each account, all
 * in the folder `sqlite3` below the user data. The controllers receive the public store as a
 * promise, so building them does not wait for the disk. An account's store is opened when
 * `openUserStore` is called.
 */
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { driveFolderKey } from "@/common/constants/driveFolderKey";
import { FatalErrorHelper } from "@/common/error/FatalErrorHelper";
import { createMalformedErrorCheck } from "@/node/model/db_model/logger/checkNeedShowMalformedError";
import { createMapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { ProxySettingController } from "@/node/model/db_model/public_domain_model/ProxySetting";
import { PublicSQLiteOpenHelper } from "@/node/model/db_model/public_domain_model/PublicSQLiteOpenHelper";
import { UserController } from "@/node/model/db_model/public_domain_model/User";
import { UserSettingController } from "@/node/model/db_model/public_domain_model/UserSetting";
import { SQLitePathUtils, type StoreOwner } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import type { ServiceHost } from "@/node/service/ServiceHost";
import { PathDamon } from "@/node/service/login/PathDamon";

export type Stores = ReturnType<typeof createStores>;

/** The public store, and the way to those of the accounts. */
export function createStores({ paths, invokeShell, preference, sealer, cleanup }: ServiceHost) {
  const folder = join(paths.userData, "sqlite3");
  const reportDamage = createMalformedErrorCheck(invokeShell, new FatalErrorHelper(preference));
  // One opening shared by all controllers: if it fails, each of them meets the same rejection when
  // it awaits the store.
  const publicStore = new PublicSQLiteOpenHelper(join(folder, "public.sqlite"), reportDamage).open();
  const directoryStores = new MapperConnectionHelper(folder, createMapperLogger);
  cleanup.add(() => void directoryStores.forgetContactTicket());
  // Goes through the promise, so a store that is still being opened is closed as well. Without the
  // `catch`, a failed opening would become an unhandled rejection here.
  cleanup.add(() => void publicStore.then((store) => store.close()).catch(() => {})); // told to those who asked for it
  const userPaths = new SQLitePathUtils(folder, preference);
  return {
    publicStore,
    users: new UserController(
      publicStore,
      sealer,
      (user) => PathDamon.getDriveRoot(user),
      async (vlUin) => invokeShell("mainService.getCookie", [{ name: driveFolderKey(vlUin) }], true),
    ),
    userSettings: new UserSettingController(publicStore),
    proxySettings: new ProxySettingController(publicStore, sealer),
    openUserStore: async (owner: StoreOwner): Promise<SQLiteHelper> => {
      const file = await userPaths.getUserDBFilePath(owner);
      try {
        // The `await` is needed: with a plain `return` a rejection would bypass the `catch` below,
        // and no window would open.
        return await new UserSQLiteOpenHelper(file, reportDamage).open();
      } catch (error) {
        // Every list would fail, as if there were no connection.
        const { code = "", message } = error as NodeJS.ErrnoException;
        // Compares the beginning, so extended codes count too: `SQLITE_READONLY_DIRECTORY`
        // matches, `SQLITE_CORRUPT` does not. An error without a code opens no window.
        if (/^SQLITE_(?:CANTOPEN|PERM|READONLY)/.test(code))
          await invokeShell("mainService.openFatalErrorWindow", ["", `${file}: ${message}`]);
        // The window only informs the member; the caller still has to learn that there is no
        // store.
        throw error;
      }
    },
    directoryStores,
  };
}
