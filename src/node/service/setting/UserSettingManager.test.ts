import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { SettingKey } from "@/common/contract/userSettingManager";
import { User } from "@/node/model/db_model/public_domain_model/User";
import { registerNeighbour } from "@/node/service/neighbours";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";

let rig: DriveServerRig;
let runs: ServiceRuns;
/** Another place for the drive. */
let place: string;

beforeAll(async () => void (rig = await DriveServerRig.start("settings")));
afterAll(() => rig.stop());
beforeEach(async () => {
  place = mkdtempSync(join(tmpdir(), "nb-place-"));
  runs = new ServiceRuns(rig, new FakeShell(rig, rig.world.company.members[0] as Member));
  await runs.start();
  await runs.signIn();
  await expect.poll(() => existsSync(root())).toBe(true);
});
afterEach(() => {
  runs.stop();
  rig.world.faults.lift();
  rmSync(place, { recursive: true });
});

const settings = () => runs.services.UserSettingManager;
const root = (): string => runs.services.loginAccount.getUserInfo().rootDirectory;

test("switches reach the server and the account's other machines; what a page changes meanwhile is kept", async () => {
  await settings().fetchUserSetting(true);
  await settings().updateUserSetting({ [SettingKey.RoomFile]: false, [SettingKey.Shortcut]: false });
  expect(await settings().fetchUserSetting(true)).toMatchObject({ roomFileUpdateNotify: 0, showShortcutInFinder: 0 });

  const otherMachine = new ServiceRuns(rig, new FakeShell(rig, rig.world.company.members[0] as Member));
  const { UserSettingManager } = await otherMachine.start();
  await otherMachine.signIn();
  rig.world.faults.add({ peer: "drive", name: "disk/usersetting", misdeed: { kind: "delay", delayMs: 100 } });
  const [fetched] = await Promise.all([
    UserSettingManager.fetchUserSetting(false),
    UserSettingManager.updateUserSettingByLocal({ leftBarWidth: 240 }),
    UserSettingManager.updateUserSettingByLocal({ checkedUpdateVersion: "3.1", vlUin: "8" }),
  ]);
  expect(fetched).toMatchObject({ roomFileUpdateNotify: 0, roomMemberUpdateNotify: 1, showShortcutInFinder: 1 });
  expect(fetched).toMatchObject({ leftBarWidth: 240, checkedUpdateVersion: "3.1" });
  otherMachine.stop();
});

test("the drive moves to another place and is found there after a restart", async () => {
  const old = root();
  mkdirSync(join(old, "公司/空间"), { recursive: true });
  writeFileSync(join(old, "公司/空间/计划.txt"), "plan");
  const next = join(place, User.DefaultDriveFolderName);

  expect(await settings().updateStorageLocation(place, false)).toEqual({ ret: 0, nextStorageLocation: next });
  expect(root()).toBe(old);
  expect(await settings().updateStorageLocation(place)).toEqual({ ret: 0, nextStorageLocation: next });
  expect(readFileSync(join(next, "公司/空间/计划.txt"), "utf8")).toBe("plan");
  expect(existsSync(old)).toBe(false);
  await runs.start();
  expect(root()).toBe(next);
  expect(await settings().fetchUserSetting(true)).toMatchObject({ storagePath: next });
});

test("a move that fails leaves the drive where it was, whole", async () => {
  const old = root();
  writeFileSync(join(old, "计划.txt"), "plan");
  const next = join(place, User.DefaultDriveFolderName);
  registerNeighbour("DriveManager.stop", async () => void mkdirSync(join(next, "taken by somebody"), { recursive: true }));
  const moved = expect(settings().updateStorageLocation(place)).rejects.toThrow("fail to migreate from");
  await moved.finally(() => registerNeighbour("DriveManager.stop", async () => {}));
  expect(readFileSync(join(old, "计划.txt"), "utf8")).toBe("plan");
  expect(root()).toBe(old);
  expect(readdirSync(place)).toEqual([User.DefaultDriveFolderName]);
});

const refusals = [
  { name: "is missing", folder: () => join(place, "none"), ret: -1003 },
  { name: "holds a drive folder", folder: () => (mkdirSync(join(place, User.DefaultDriveFolderName)), place), ret: -1000 },
  { name: "can't be written", folder: () => "/proc", ret: -1001 },
  { name: "is the drive itself", folder: () => root(), ret: -1002 },
  {
    name: "lies in the drive, behind a link",
    folder: () => (symlinkSync(root(), join(place, "link")), join(place, "link")),
    ret: -1002,
  },
];
test.each(refusals)("the drive does not move into a folder that $name", async ({ folder, ret }) => {
  expect(await settings().updateStorageLocation(folder())).toMatchObject({ ret, message: expect.any(String) as string });
});

test("a neighbour of the drive, whose name begins alike, can hold it", async () => {
  const neighbour = `${root()}-neu`;
  mkdirSync(neighbour);
  expect(await settings().updateStorageLocation(neighbour)).toMatchObject({ ret: 0 });
});
