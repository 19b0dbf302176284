import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Sealer } from "@/common/node/sealer";
import { ProxySetting, ProxySettingController } from "@/node/model/db_model/public_domain_model/ProxySetting";
import { PublicSQLiteOpenHelper } from "@/node/model/db_model/public_domain_model/PublicSQLiteOpenHelper";
import { User, UserController } from "@/node/model/db_model/public_domain_model/User";
import { UserSetting, UserSettingController } from "@/node/model/db_model/public_domain_model/UserSetting";

const folder = mkdtempSync(join(tmpdir(), "public-store-"));
const sealer = new Sealer(folder);
let store: SQLiteHelper;
let users: UserController;

const open = (): Promise<SQLiteHelper> => new PublicSQLiteOpenHelper(join(folder, "public.sqlite"), async () => {}).open();

/** As a version left it that knew neither data ticket nor drive user number, and sealed nothing. */
beforeAll(async () => {
  mkdirSync(folder, { recursive: true }); // of a second try
  const old = await open();
  await old.insertEntity("user", Object.assign(new User(), { vlUin: "7", vlUinPwd: "clear token", lastTimeLoginVid: "7" }));
  await old.insertEntity("usersetting", Object.assign(new UserSetting(), { vlUin: "7", hadShownNewGuidePage: 1 }));
  for (const column of ["vlDataTicket", "nimbraUin"]) await old.exec(`alter table user drop column ${column}`);
  await old.exec('alter table usersetting rename hadShownNewGuidePage to "check"');
  await old.close();
  store = await open();
  users = new UserController(Promise.resolve(store), sealer, ({ vlUin }) => `/drive/${vlUin}`);
});
afterAll(async () => {
  await store.close();
  rmSync(folder, { recursive: true });
});

test("an account of an earlier version keeps its sign-in, which is sealed from the next save on", async () => {
  const user = (await users.getUserByUin("7"))!;
  expect(user).toMatchObject({ vlUinPwd: "clear token", vlDataTicket: "", nimbraUin: "" });
  await users.saveUser(Object.assign(user, { logined: true }));
  const [row, ...others] = await store.query("select * from user");
  expect(others).toEqual([]);
  expect(row).toMatchObject({
    localId: user.localId,
    vlSid: "",
    vlUinPwd: expect.stringMatching(/^sealed:/),
    rootDirectory: "/drive/7",
  });
  expect((await users.getOnlyOneLoginedUser())?.vlUinPwd).toBe("clear token");
});

test("of the accounts that are signed out, the latest comes first", async () => {
  for (const [vlUin, loginTime] of [
    ["8", 10],
    ["9", 30],
    ["10", 20],
  ] as const) {
    await users.saveUser(Object.assign(new User(), { vlUin, loginTime }));
  }
  expect((await users.getAllUnLoginedUsers())?.vlUin).toBe("9");
  expect((await users.getAllUsers()).map(({ vlUin }) => vlUin)).toEqual(["7", "8", "9", "10"]);
});

test("settings of an earlier version go on under their new name, and each account has its own", async () => {
  const settings = new UserSettingController(Promise.resolve(store));
  expect(await settings.getUserSettingByUin("7")).toMatchObject({ hadShownNewGuidePage: 1 });
  await settings.save(UserSetting.init({ vlUin: "8", rootDirectory: "/drive/8" }));
  await settings.setShowShortcutInFinder("8", 0);
  await settings.updateAutoLogin(0);
  const rows = await store.query("select vlUin, autoLogin, showShortcutInFinder as shortcut from usersetting order by id");
  expect(rows).toEqual([
    { vlUin: "7", autoLogin: 0, shortcut: 1 },
    { vlUin: "8", autoLogin: 0, shortcut: 0 },
  ]);
});

test("the proxy's password is nowhere in the file, and a new setting replaces the stored one", async () => {
  const proxies = new ProxySettingController(Promise.resolve(store), sealer);
  expect(await proxies.getOne()).toBeUndefined();
  await proxies.save(Object.assign(new ProxySetting(), { host: "proxy", password: "open sesame" }));
  const { id } = (await proxies.getOne())!;
  await proxies.save(Object.assign(new ProxySetting(), { id, host: "other", password: "open sesame" }));
  expect(await proxies.getOne()).toMatchObject({ id, host: "other", port: 80, password: "open sesame" });
  await store.walCheckpoint();
  expect(readFileSync(join(folder, "public.sqlite"), "latin1")).not.toContain("sesame");
});
