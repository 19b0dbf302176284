/*
 * Exercises the settings service through real folders and the rig's server: switches that travel
 * between machines, and moves of the drive from one place to another. The rig lives for the whole
 * file, while each test gets its own temporary place and a freshly started, signed-in set of
 * services. Spies on DriveManager, OldPlace and MovingTree let a test act at a chosen moment of a
 * move, or cut it off there. A further start of the same runs plays the restart of the program,
 * and the results are mostly read back from the disk.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  watch,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { SettingKey } from "@/common/contract/userSettingManager";
import { User } from "@/node/model/db_model/public_domain_model/User";
import type { UserSetting } from "@/node/model/db_model/public_domain_model/UserSetting";
import { encodeFileName } from "@/common/node/encodeFileName";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";
import { MovingTree } from "@/node/service/disk/MovingTree";
import { OldPlace } from "@/node/service/disk/OldPlace";
import { DriveManager } from "@/node/service/sync/DriveManager";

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
  // Signing in does not wait for the drive's folder, and the tests write into it at once.
  await expect.poll(() => existsSync(root())).toBe(true);
});
afterEach(() => {
  runs.stop();
  // The rig outlives the test, so a fault left in place would also hit the next one.
  rig.world.faults.lift();
  rmSync(place, { recursive: true });
});

const settings = () => runs.services.UserSettingManager;
/**
 * Asked anew at each call, so it follows the drive. A test that needs the place from before a move
 * has to keep it first.
 */
const root = (): string => runs.services.loginAccount.getUserInfo().rootDirectory;

test("switches reach the server and the account's other machines; what a page changes meanwhile is kept", async () => {
  await settings().fetchUserSetting(true);
  await settings().updateUserSetting({ [SettingKey.RoomFile]: false, [SettingKey.Shortcut]: false });
  // Read from the local row alone: the switches given as false are stored there as 0.
  expect(await settings().fetchUserSetting(true)).toMatchObject({ roomFileUpdateNotify: 0, showShortcutInFinder: 0 });

  // The same member with services of their own, so a switch that was set above can only arrive
  // here through the server.
  const otherMachine = new ServiceRuns(rig, new FakeShell(rig, rig.world.company.members[0] as Member));
  const { UserSettingManager } = await otherMachine.start();
  await otherMachine.signIn();
  // Holds the server's answer back for 100 ms, so that the two local updates are written while the
  // fetch is still waiting.
  rig.world.faults.add({ peer: "drive", name: "disk/usersetting", misdeed: { kind: "delay", delayMs: 100 } });
  const [fetched] = await Promise.all([
    UserSettingManager.fetchUserSetting(false),
    UserSettingManager.updateUserSettingByLocal({ leftBarWidth: 240 }),
    UserSettingManager.updateUserSettingByLocal({ checkedUpdateVersion: "3.1" }),
  ]);
  // The room file switch came from the server. The shortcut was switched off on the first machine
  // too, but it is not among the switches that are sent, so it is still 1 here.
  expect(fetched).toMatchObject({ roomFileUpdateNotify: 0, roomMemberUpdateNotify: 1, showShortcutInFinder: 1 });
  expect(fetched).toMatchObject({ leftBarWidth: 240, checkedUpdateVersion: "3.1" });
  const foreign: Partial<UserSetting> = { vlUin: "8", id: 8 }; // another account's row
  expect(await UserSettingManager.updateUserSettingByLocal(foreign)).toMatchObject({ vlUin: fetched.vlUin, id: 1 });

  const fetching = UserSettingManager.fetchUserSetting(false); // its answer is from before the change
  await UserSettingManager.updateUserSetting({ [SettingKey.RoomMember]: false });
  await fetching;
  expect(await UserSettingManager.fetchUserSetting(true)).toMatchObject({ roomMemberUpdateNotify: 0 });
  otherMachine.stop();
});

test("the drive moves to another place and is found there after a restart", async () => {
  const old = root();
  mkdirSync(join(old, "公司/空间"), { recursive: true });
  writeFileSync(join(old, "公司/空间/计划.txt"), "plan");
  const next = join(place, User.DefaultDriveFolderName);

  // Without migration the folder is only checked: the answer already names the next location, but
  // the drive stays.
  expect(await settings().updateStorageLocation(place, false)).toEqual({ ret: 0, nextStorageLocation: next });
  expect(root()).toBe(old);
  expect(await settings().updateStorageLocation(place)).toEqual({ ret: 0, nextStorageLocation: next });
  expect(readFileSync(join(next, "公司/空间/计划.txt"), "utf8")).toBe("plan");
  expect(existsSync(old)).toBe(false);
  await runs.start();
  expect(root()).toBe(next);
  expect(await settings().fetchUserSetting(true)).toMatchObject({ storagePath: next });
});

test("spaces that come or get another name while the drive moves have their folders at the new place alone", async () => {
  const { RoomManager, CorpManager } = runs.services;
  const { company, spaces } = rig.world;
  // Not the member who is signed in, who is the first one. The spaces reach that member through
  // the right given to the root department.
  const owner = company.members[1] as Member;
  const toAll = [{ to: "department", id: company.root.id, right: 2 }] as const;
  const listSpaces = () => RoomManager.getRoomListExceptTrashRoom({}, false);
  const findFolders = (folder: string) => readdirSync(folder, { recursive: true }).map((path) => basename(String(path)));
  const { id } = spaces.create(owner, "旧名", toAll);
  await CorpManager.getCorpList(false);
  await listSpaces();
  const old = root();
  // The folder has to exist under its old name before the move, or the later check that this name
  // is gone would prove nothing.
  await expect.poll(() => findFolders(old)).toContain("旧名");

  const next = join(place, User.DefaultDriveFolderName);
  for (let count = 0; count < 2000; count++) writeFileSync(join(old, `${count}.txt`), ""); // for the move to take a while
  const touched: unknown[] = [];
  // Listens at the old place during the move. A folder made there by mistake would be deleted with
  // the rest, and only the watcher would have seen it.
  const watcher = watch(join(old, encodeFileName(company.name)), (_kind, name) => touched.push(name));
  const moving = settings().updateStorageLocation(place);
  // This folder exists only while the move is under way. The interval is 1 ms because the changes
  // below must fall into that time.
  await vi.waitUntil(() => existsSync(`${next}.moving`), { interval: 1 });
  spaces.create(owner, "新来的", toAll);
  spaces.rename(owner, id, "新名");
  await listSpaces();
  await moving;
  watcher.close();
  expect(touched).not.toContain("新来的");
  await expect.poll(() => findFolders(next)).toEqual(expect.arrayContaining(["新来的", "新名"]));
  expect(findFolders(next)).not.toContain("旧名");
  expect(existsSync(old)).toBe(false);
});

test("what is saved at the old place while the drive moves comes along, also after a sudden end, and nothing else comes back", async () => {
  const old = root();
  const next = join(place, User.DefaultDriveFolderName);
  // The sync drive is at work: what starts it again is the move.
  await expect.poll(() => readdirSync(old).filter((name) => !name.startsWith("."))).toHaveLength(1);
  // One file for each case: changed at the old place alone, changed at both, renamed at the new
  // place and deleted at the new place.
  for (const name of ["edited", "twice", "renamed", "deleted"]) writeFileSync(join(old, name), "old");
  const starting = vi.spyOn(DriveManager.prototype, "start");
  // The old place can't be cleared, so it is still there with its files at the next start, as
  // after a sudden end.
  const clearing = vi.spyOn(OldPlace.prototype, "clear").mockRejectedValue(new Error("killed"));
  onTestFinished(() => [starting, clearing].forEach((spy) => spy.mockRestore()));
  // Takes the place of the drive's first start after the move, so these files are saved when the
  // copy is already made.
  starting.mockImplementationOnce(async () => {
    for (const name of ["edited", "twice", "new"]) {
      // Saving to a draft and renaming it puts a new file under the name, as many editors do,
      // instead of writing into the existing one.
      writeFileSync(join(old, "draft"), "saved at the old place");
      renameSync(join(old, "draft"), join(old, name));
    }
  });
  await settings().updateStorageLocation(place);
  renameSync(join(next, "renamed"), join(next, "other name"));
  rmSync(join(next, "deleted"));
  rmSync(join(next, "twice"));
  writeFileSync(join(next, "twice"), "saved at the new place");
  // Lifted before the restart, which has to be able to clear the old place.
  clearing.mockRestore();
  await runs.start();
  await runs.signIn();
  // The old place goes after its files have been taken over, so the new one is complete from here
  // on.
  await expect.poll(() => existsSync(old)).toBe(false);
  const entries = readdirSync(next, { withFileTypes: true }); // the company's folder is among them
  const files = entries.filter((entry) => entry.isFile() && !entry.name.startsWith(".")).map(({ name }) => name);
  // The text in parentheses varies, so it is replaced by a fixed word before comparing.
  const texts = files.map((name) => `${name.replace(/ \(.*\)/, " (conflict)")}: ${readFileSync(join(next, name), "utf8")}`);
  // Neither "deleted" nor "renamed" returns, as nobody changed them at the old place during the
  // move. A space sorts before a colon, which puts the conflict first.
  expect(texts.toSorted()).toEqual([
    "edited: saved at the old place",
    "new: saved at the old place",
    "other name: old",
    "twice (conflict): saved at the old place",
    "twice: saved at the new place",
  ]);
});

test("what programs save into files that they hold open while the drive moves to another disk comes along", async () => {
  // A file system in memory, apart from the one of the temporary folder. Files can't be renamed
  // across, so they are copied, and open descriptors go on writing into the old ones.
  const memory = mkdtempSync("/dev/shm/nb-place-");
  onTestFinished(() => rmSync(memory, { recursive: true, force: true }));
  const [old, next] = [root(), join(memory, User.DefaultDriveFolderName)];
  await expect.poll(() => readdirSync(old).filter((name) => !name.startsWith("."))).toHaveLength(1);
  const replaced = ".Temp/.trash/1/removal/replaced"; // by a colleague's version
  mkdirSync(dirname(join(old, replaced)), { recursive: true });
  for (const name of ["held", "ended", "touched", "deleted", replaced]) {
    writeFileSync(join(old, name), "old");
    // A fixed modification time, 1000 seconds after the epoch, that can be set again after a later
    // write.
    utimesSync(join(old, name), 1000, 1000);
  }
  // "r+" keeps the content and writes from the start, so "new" replaces "old" exactly.
  const open = (name: string): number => openSync(join(old, name), "r+");
  const [ended, held] = [open("ended"), ["held", "deleted", replaced].map(open)];
  const starting = vi.spyOn(DriveManager.prototype, "start");
  onTestFinished(() => starting.mockRestore());
  starting.mockImplementationOnce(async () => {
    writeSync(ended, "new");
    closeSync(ended);
    writeFileSync(join(old, "touched"), "new");
    // "old" and "new" are equally long, and the time is set back as well: neither size nor
    // modification time tells that these two have changed.
    for (const name of ["ended", "touched"]) utimesSync(join(old, name), 1000, 1000);
  });
  await settings().updateStorageLocation(memory);
  rmSync(join(next, "deleted"));
  // These are "held" and the replaced file. Nothing is written into "deleted", so its removal at
  // the new place has to stand.
  for (const file of [held[0]!, held[2]!]) writeSync(file, "new");
  held.forEach((file) => closeSync(file));
  // Waits until the old place is given up, which comes after the programs have closed their files.
  await expect.poll(() => existsSync(old), { timeout: 20_000 }).toBe(false);
  const files = readdirSync(next, { withFileTypes: true }).filter((entry) => entry.isFile() && !entry.name.startsWith("."));
  const texts = files.map(({ name }) => `${name}: ${readFileSync(join(next, name), "utf8")}`);
  // The replaced file lay deep in the old place's trash, but what was saved into it turns up at
  // the top of the drive.
  expect(texts.toSorted()).toEqual(["ended: new", "held: new", "replaced: new", "touched: new"]);
});

test("what a program goes on saving at the old place is the next version of what it has saved there before", async () => {
  const memory = mkdtempSync("/dev/shm/nb-place-");
  onTestFinished(() => rmSync(memory, { recursive: true, force: true }));
  const [old, next] = [root(), join(memory, User.DefaultDriveFolderName)];
  await expect.poll(() => readdirSync(old).filter((name) => !name.startsWith("."))).toHaveLength(1);
  for (const name of ["open", "plan", "twice"]) writeFileSync(join(old, name), "old");
  const open = openSync(join(old, "open"), "r+"); // so that the old place stays
  onTestFinished(() => closeSync(open));
  await settings().updateStorageLocation(memory);
  // Makes "twice" differ at both places, so what comes from the old one has to stand beside it as
  // a conflict.
  writeFileSync(join(next, "twice"), "saved at the new place");
  const texts = (): readonly string[] => {
    const files = readdirSync(next, { withFileTypes: true }).filter((entry) => entry.isFile() && !entry.name.startsWith("."));
    return files
      .map(({ name }) => `${name.replace(/ \(.*\)/, " (conflict)")}: ${readFileSync(join(next, name), "utf8")}`)
      .toSorted();
  };
  // Each round saves the same names again. If a save counted as a new file instead of the next
  // version, the second round would leave a second conflict and the comparison would fail.
  for (const text of ["first", "second", "third"]) {
    for (const name of ["new", "plan", "twice"]) {
      writeFileSync(join(old, "draft"), text);
      renameSync(join(old, "draft"), join(old, name));
    }
    // In the second round this gives "new: second", "open: old", "plan: second" and "twice
    // (conflict): second".
    const expected = ["new", "open", "plan", "twice (conflict)"].map((name) => `${name}: ${name === "open" ? "old" : text}`);
    await expect.poll(texts, { timeout: 90_000 }).toEqual([...expected, "twice: saved at the new place"]);
  }
});

test("a drive whose disk is gone begins anew at another place", async () => {
  rmSync(root(), { recursive: true });
  // With the folder gone there is nothing to carry over, yet the move succeeds and makes a new
  // folder.
  expect(await settings().updateStorageLocation(place)).toMatchObject({ ret: 0 });
  expect(root()).toBe(join(place, User.DefaultDriveFolderName));
  expect(existsSync(root())).toBe(true);
});

test("a move that fails leaves the drive where it was, whole", async () => {
  const old = root();
  writeFileSync(join(old, "计划.txt"), "plan");
  const next = join(place, User.DefaultDriveFolderName);
  const stop = vi.spyOn(DriveManager.prototype, "stop");
  onTestFinished(() => stop.mockRestore());
  // The target is free when it is checked and gets taken only when the drive is stopped, so the
  // move fails after it has begun.
  stop.mockImplementation(async () => void mkdirSync(join(next, "taken by somebody"), { recursive: true }));
  await expect(settings().updateStorageLocation(place)).rejects.toThrow("fail to migreate from");
  expect(readFileSync(join(old, "计划.txt"), "utf8")).toBe("plan");
  expect(root()).toBe(old);
  // Only the other party's folder is left: the failed move has cleared away what it had made
  // beside it.
  expect(readdirSync(place)).toEqual([User.DefaultDriveFolderName]);
});

test("when the program ends in the middle of a move, the next start alone tells that the drive is where it was", async () => {
  const told: unknown[] = [];
  const copy = vi.spyOn(MovingTree.prototype, "copy");
  onTestFinished(() => copy.mockRestore());
  for (const [start, isCutOff] of [true, false, true].entries()) {
    const [old, target] = [root(), mkdtempSync(join(place, "target-"))];
    // A copy that never settles leaves the move hanging in the middle, as if the program had ended
    // there. Without this the spy lets the real copy run.
    if (isCutOff) copy.mockReturnValueOnce(new Promise(() => {}));
    const moving = settings().updateStorageLocation(target);
    // Each round copies once, the complete one too, so round 2 waits for the third call.
    await (isCutOff ? expect.poll(() => copy.mock.calls).toHaveLength(start + 1) : moving);
    runs.shell.answers["mainService.showMessageBox"] = async (_owner, { detail }) => told.push([start, detail]);
    await runs.start();
    await runs.signIn();
    expect(root()).toBe(isCutOff ? old : join(target, User.DefaultDriveFolderName));
    if (isCutOff) await expect.poll(() => told.at(-1)).toEqual([start, "文件迁移失败，所有文件仍在原来的位置"]);
  }
  // Rounds 0 and 2 were cut off and told once each. Round 1, after a complete move, repeated
  // nothing.
  expect(told).toHaveLength(2);
});

/**
 * The folders are functions because the place and the root exist only once a test has been set up,
 * long after this table is built.
 */
const refusals = [
  { name: "is missing", folder: () => join(place, "none"), ret: -1003 },
  { name: "holds a drive folder", folder: () => (mkdirSync(join(place, User.DefaultDriveFolderName)), place), ret: -1000 },
  { name: "can't be written", folder: () => "/proc", ret: -1001 },
  { name: "is the drive itself", folder: () => root(), ret: -1002 },
  {
    name: "lies in the drive, behind a link",
    // The link's own path is outside the drive; only the resolved path shows that it leads into
    // it.
    folder: () => (symlinkSync(root(), join(place, "link")), join(place, "link")),
    ret: -1002,
  },
];
test.each(refusals)("the drive does not move into a folder that $name", async ({ folder, ret }) => {
  expect(await settings().updateStorageLocation(folder())).toMatchObject({ ret, message: expect.any(String) as string });
});

test("a neighbour of the drive, whose name begins alike, can hold it", async () => {
  // Its path starts with the whole path of the drive, so a comparison of plain prefixes would take
  // it for a folder inside.
  const neighbour = `${root()}-neu`;
  mkdirSync(neighbour);
  expect(await settings().updateStorageLocation(neighbour)).toMatchObject({ ret: 0 });
});
