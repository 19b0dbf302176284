/*
 * Checks who may hold a profile and how the application quits. The `ProfileLock` tests work on a
 * real folder, with `flock` and a raw socket playing other processes. The application tests run on
 * a memory desktop, whose `lock` imitates further starts and whose `machine` records launches and
 * the exit code. The profile doesn't exist until a lock is taken, so a test that needs it earlier
 * makes it itself.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, existsSync, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync, statSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";
import { ProfileLock } from "@/desktop/system/profileLock";

let profile: string;
beforeEach(() => {
  // Six times 27 characters make 162, more than the 108 bytes Linux has for a socket's path. The
  // unique folder is the parent, so the clean-up goes one step up.
  profile = join(mkdtempSync(join(tmpdir(), "profile-")), "of a user with a long name ".repeat(6)); // too long for a socket
});
afterEach(() => rmSync(join(profile, ".."), { recursive: true }));

const fail = (error: unknown): void => {
  throw error;
};

test("a second start hands over its arguments; one during the quit waits and takes over", async () => {
  const [first, second, third] = [1, 2, 3].map(() => new ProfileLock(profile, fail)) as [ProfileLock, ProfileLock, ProfileLock];
  const onSecondStart = vi.fn();
  expect(await first.take([], onSecondStart)).toBe(true);
  expect(await second.take(["--hidden", "nimbra://打开?a=1"], vi.fn())).toBe(false);
  expect(onSecondStart).toHaveBeenCalledExactlyOnceWith(["--hidden", "nimbra://打开?a=1"]);
  first.stopListening();
  // Not awaited: `third` gets no answer before `first` lets go, and the timer for that is yet to
  // be set.
  const taken = third.take([], vi.fn());
  setTimeout(() => first.release(), 150);
  expect(await taken).toBe(true);

  third.stopListening();
  const handedOver = second.take([], vi.fn());
  setTimeout(() => void third.listenAgain(), 150); // the quit is called off
  expect(await handedOver).toBe(false);
  third.release();
  expect(readdirSync(profile)).toEqual(["instance.lock"]);
});

test("further starts are told in their order, also those from before somebody listens", async () => {
  const { app, lock } = createMemoryDesktop();
  await app.takeSingleInstanceLock();
  const told: string[] = [];
  // Nobody listens yet, so the application keeps this start. `on` hands it out in a
  // `setImmediate`, and a start that comes before then queues behind it instead of overtaking it.
  lock.startAgain("1");
  app.on("secondStart", ([arg = ""]) => told.push(arg));
  lock.startAgain("2");
  await expect.poll(() => told).toEqual(["1", "2"]);
});

test("a second start that is gone before it is answered does no harm", async () => {
  const lock = new ProfileLock(profile, fail);
  const onSecondStart = vi.fn();
  await lock.take([], onSecondStart);
  const folder = openSync(profile, "r");
  // Reached through the folder's descriptor, the socket has a short path. The client destroys its
  // end as soon as "[]" is written, so the answer finds nobody.
  const gone = connect(`/proc/self/fd/${folder}/instance.sock`, () => gone.end("[]", () => gone.destroy()));
  await expect.poll(() => onSecondStart.mock.calls.length).toBe(1);
  await sleep(50); // the answer's failure would come now
  closeSync(folder);
  lock.release();
});

test("what a killed holder leaves behind is replaced", async () => {
  const lock = new ProfileLock(profile, fail);
  await lock.take([], vi.fn());
  lock.release();
  const listen = `process.chdir(process.argv[1]); require("net").createServer().listen("instance.sock", () => console.log("ready"))`;
  // `flock` holds the lock while the Node process it starts listens. Detached, both are in a
  // process group of their own, so the negative number below kills them together and the socket's
  // file stays behind.
  const holder = spawn("flock", [join(profile, "instance.lock"), process.execPath, "-e", listen, profile], {
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  await once(holder.stdout, "data");
  process.kill(-(holder.pid ?? 0), "SIGKILL");
  await once(holder, "exit");
  expect(existsSync(join(profile, "instance.sock"))).toBe(true);
  expect(await lock.take([], vi.fn())).toBe(true);
  lock.release();
});

test("who may read the profile can't keep its owner out", async () => {
  mkdirSync(profile, { recursive: true });
  // Whoever can open a folder for reading can `flock` it. `cat` keeps this lock until its input
  // ends, which happens even if an expectation fails.
  const stranger = spawn("flock", [profile, "sh", "-c", "echo ready; cat"], { stdio: ["pipe", "pipe", "ignore"] });
  onTestFinished(() => void stranger.stdin.end());
  await once(stranger.stdout, "data");
  const lock = new ProfileLock(profile, fail, 0);
  expect(await lock.take([], vi.fn())).toBe(true);
  // Group and others must have no rights, or they could open the file and lock it: 0o600 passes,
  // 0o644 would leave 0o044.
  expect(statSync(join(profile, "instance.lock")).mode & 0o077).toBe(0);
  lock.release();
});

test("a quit runs its steps in order, and neither a hung nor a failing one stops it", async () => {
  const desktop = createMemoryDesktop({ app: { stepLimitMs: 50, command: ["start", "--user-data=x"] } });
  const { app, machine } = desktop;
  const steps: string[] = [];
  app.on("beforeQuit", () => new Promise(() => steps.push("hangs")));
  app.on("beforeQuit", () => {
    throw new Error("fails");
  });
  app.on("beforeQuit", async () => void steps.push("writes"));
  app.on("willQuit", () => steps.push("will quit"));
  const window = desktop.windows.create({});
  window.on("close", (event) => event.cancel());
  window.on("closed", () => steps.push("closed"));
  app.relaunch(["nimbralocal://public.action/openhomepage"]);
  app.quit();
  app.quit();
  await expect.poll(() => machine.exitCode).toBe(0);
  expect(steps).toEqual(["hangs", "writes", "closed", "will quit"]);
  expect(machine.launched).toEqual([["start", "--user-data=x", "nimbralocal://public.action/openhomepage"]]);
  // The time-out is reported first, though it takes 50 ms and the throw takes no time: a handler
  // starts when the one before it is done or given up.
  expect(desktop.faults.map(String)).toEqual(["Error: a before-quit handler took longer than 50 ms", "Error: fails"]);
});

test("a cancelled quit leaves everything as it was, tells of starts meanwhile, and can be asked for again", async () => {
  const desktop = createMemoryDesktop();
  const window = desktop.windows.create({});
  await desktop.app.takeSingleInstanceLock();
  const told = vi.fn();
  desktop.app.on("secondStart", told);
  const undo = desktop.app.on("beforeQuit", async (event) => {
    desktop.lock.startAgain("nimbra://a");
    await desktop.settled();
    // The application catches what a handler throws, so a failure here shows indirectly: `cancel`
    // isn't reached, and the quit goes through.
    expect(told).not.toHaveBeenCalled();
    event.cancel();
  });
  desktop.app.quit();
  await expect.poll(() => told.mock.calls).toEqual([[["nimbra://a"]]]);
  expect([window.isDestroyed(), desktop.machine.exitCode]).toEqual([false, undefined]);
  undo();
  desktop.app.quit();
  await expect.poll(() => desktop.machine.exitCode).toBe(0);
});
