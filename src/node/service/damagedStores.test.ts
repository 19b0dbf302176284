/*
 * Checks that a damaged store is put aside and replaced, both the public one and that of an
 * account. The rig serves all tests, while each test gets a fresh shell and fresh runs, signed in
 * and with the spaces listed once, so that there is something to lose. `damage` closes a store and
 * overwrites its file, and `aside` names the files that were put away.
 */
import { closeSync, existsSync, mkdirSync, openSync, readdirSync, statSync, writeSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";

let rig: DriveServerRig;
let shell: FakeShell;
let runs: ServiceRuns;

beforeAll(async () => void (rig = await DriveServerRig.start("damaged stores")));
afterAll(() => rig.stop());
beforeEach(async () => {
  shell = new FakeShell(rig, rig.world.company.members[0]!);
  runs = new ServiceRuns(rig, shell);
  await runs.start();
  await runs.signIn();
  expect(await listSpaces()).not.toEqual([]);
});
afterEach(() => runs.stop());

const listSpaces = (isLocal = false) =>
  runs.services.RoomManager.getRoomListExceptTrashRoomForAuthResult(
    { corpid: 0, vid: "", individual_room: true, getDocSpaceFlag: false },
    isLocal,
  );
const stores = (): string => join(runs.userData, "sqlite3");
const aside = (): string[] => readdirSync(stores()).filter((name) => name.endsWith(".damaged"));

/** Completes when the last run has closed the store. What it still did to one that the next run has opened would damage that. */
async function close(name: string): Promise<void> {
  runs.stop();
  // SQLite removes the `-wal` file when the last connection closes, so its absence shows that the
  // store is closed.
  await vi.waitFor(() => expect(existsSync(join(stores(), `${name}-wal`))).toBe(false));
}

/**
 * Overwrites everything from byte `from` on and keeps the size: a file of 40960 bytes with `from`
 * 4096 gets 36864 bytes of filler, and its header stays readable.
 */
async function damage(name: string, from: number): Promise<void> {
  await close(name);
  const file = join(stores(), name);
  // `r+` keeps the content, whereas `w` would empty the file before its size is read.
  const handle = openSync(file, "r+");
  writeSync(handle, Buffer.alloc(statSync(file).size - from, "damaged "), 0, undefined, from);
  closeSync(handle);
}

test("a damaged public store keeps nobody out, and a drive folder that was moved is found again", async () => {
  const folder = join(runs.userData, "other disk");
  mkdirSync(folder);
  const answer = await runs.services.UserSettingManager.updateStorageLocation(folder, true);
  await vi.waitFor(() => expect(runs.services.loginAccount.getUserInfo().rootDirectory).toContain(folder));
  await damage("public.sqlite", 0);
  await runs.start();
  expect(aside()).toEqual(["public.sqlite.damaged"]);
  expect(shell.called).toContain("openLoginWindow");
  await runs.signIn();
  expect(await listSpaces()).not.toEqual([]);
  // If the move was refused, the right side is false, which no path equals, so the test fails.
  expect(runs.services.loginAccount.getUserInfo().rootDirectory).toBe(answer.ret === 0 && answer.nextStorageLocation);
});

// `starts` is the number of runs until the new store is there. With the header intact, the first
// run meets the damage while reading, and the second one replaces the file.
test.each([
  { name: "at its opening", from: 0, starts: 1 },
  { name: "only when its rows are read", from: 4096, starts: 2 },
])("a damaged store of an account that shows it $name gives way to a new one", async ({ from, starts }) => {
  const [name = ""] = readdirSync(stores()).filter((one) => /^uin\d+\.sqlite$/.test(one));
  await damage(name, from);
  for (let n = 0; n < starts; n += 1) {
    await close(name);
    await runs.start();
    // May fail as long as the store is damaged; what counts is the state after the loop.
    await listSpaces().catch(() => {});
  }
  expect(aside()).toEqual([`${name}.damaged`]);
  expect(await listSpaces(true)).not.toEqual([]);
});
