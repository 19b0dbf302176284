/*
 * Runs the program as real child processes and checks from outside how it starts, shares a profile
 * and ends. Each test works in a fresh temporary folder. A start is over when the child has
 * printed its first line, and the profile's file then tells where to connect. Exit codes, leftover
 * files and process ids show whether the end was orderly.
 */
import { spawn, spawnSync, type ChildProcess } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { entryFile } from "@/common/entryFile";
import { DriveClient, LinkClient } from "./clients.fixture";
import { readStandinsFile, type StandinsFile } from "./profile";

const program = fileURLToPath(entryFile("standins"));
let folder: string;
let profile: string;
let children: ChildProcess[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "standins-main-"));
  profile = join(folder, "one");
  children = [];
});
// The order matters: children are killed first so that none still writes, and the profile's file
// is read before the folder that holds it is removed.
afterEach(async () => {
  await Promise.all(children.map((child) => stop(child, "SIGKILL")));
  const left = await readStandinsFile(profile); // of one that a test has killed
  if (left) rmSync(dirname(left.halyxSocket), { recursive: true, force: true });
  rmSync(folder, { recursive: true });
});

/** Answers once the program has said its first line. */
async function start(command: string, ...args: string[]): Promise<{ child: ChildProcess; said: string }> {
  const child = spawn(command, args, { stdio: ["ignore", "pipe", "inherit"] });
  children.push(child);
  const said = await new Promise<string>((done) => createInterface({ input: child.stdout }).once("line", done));
  return { child, said };
}

const startStandins = (...args: string[]) => start(process.execPath, program, ...args);

/**
 * A child that has ended already sends no second "exit", so its code is given at once. The result
 * is null for one that a signal has killed; a 0 after SIGTERM therefore proves that the program
 * caught the signal and closed by itself.
 */
const stop = (child: ChildProcess, signal: NodeJS.Signals): Promise<number | null> =>
  new Promise((done) => {
    if (child.exitCode !== null || child.signalCode !== null) return done(child.exitCode);
    child.once("exit", done);
    child.kill(signal);
  });

/**
 * The cast hides that the file may be missing: the result is then undefined, which the test with
 * two children of one shell polls for.
 */
const fileOf = async (of: string): Promise<StandinsFile> => (await readStandinsFile(of)) as StandinsFile;

const expectNothingLeft = ({ halyxSocket }: StandinsFile, of: string): void => {
  expect(existsSync(dirname(halyxSocket))).toBe(false);
  expect(existsSync(join(of, "standins.json"))).toBe(false);
};

test("of two started at once one serves and the other finds it; only the user can reach it; it ends in order", async () => {
  const both = await Promise.all([1, 2].map(() => startStandins(`--profile=${profile}`)));
  const file = await fileOf(profile);
  // The process id in the file tells which of the two serves; the sort puts that one first.
  const [serving, other] = both.toSorted(({ child }) => (child.pid === file.pid ? -1 : 1));
  expect(other?.said).toContain(`run already as process ${file.pid}`);
  // The line is printed before the process exits, so the code may still be null at first.
  await vi.waitFor(() => expect(other?.child.exitCode).toBe(0));

  expect(statSync(join(profile, "standins.json")).mode & 0o777).toBe(0o600);
  expect(statSync(dirname(file.halyxSocket)).mode & 0o777).toBe(0o700);
  (await LinkClient.open(file)).close();
  expect(serving && (await stop(serving.child, "SIGTERM"))).toBe(0);
  expectNothingLeft(file, profile);
});

test("a new start replaces what a killed one left", async () => {
  const killed = await startStandins(`--profile=${profile}`);
  const left = await fileOf(profile);
  await stop(killed.child, "SIGKILL");
  // SIGKILL lets no cleanup run; without this leftover the second start would prove nothing.
  expect(existsSync(left.halyxSocket)).toBe(true);

  const { child } = await startStandins(`--profile=${profile}`);
  const file = await fileOf(profile);
  expect(file.pid).toBe(child.pid);
  (await LinkClient.open(file)).close();
  await stop(child, "SIGTERM");
  expectNothingLeft(file, profile);
});

test("it ends when its parent is gone, unless told to stay", async () => {
  // The shell receives node as $0, the program as $1 and the two profiles as $2 and $3. Its wait
  // keeps it alive as the parent of both.
  const command = `"$0" "$1" --profile="$2" & "$0" "$1" --keep --profile="$3" & wait`;
  const kept = join(folder, "kept");
  const parent = await start("sh", "-c", command, process.execPath, program, profile, kept);
  // The shell's first line comes from whichever child is ready first, so the other's file may take
  // longer.
  await vi.waitFor(async () => expect([await fileOf(profile), await fileOf(kept)]).not.toContain(undefined));
  const [file, keptFile] = [await fileOf(profile), await fileOf(kept)];
  await stop(parent.child, "SIGKILL");

  await vi.waitFor(() => expectNothingLeft(file, profile));
  (await LinkClient.open(keptFile)).close();
  // A grandchild is not among the children that afterEach stops, so it is ended here by its id.
  process.kill(keptFile.pid, "SIGTERM");
  await vi.waitFor(() => expectNothingLeft(keptFile, kept));
  // Their memory is written last: the folder must not go before.
  for (const { pid } of [file, keptFile]) await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
});

test("it ends also when its parent has gone before it was ready", async () => {
  // The parent exits right after the spawn, so the child may never see its real parent's id. The
  // closed channel still tells it that the parent has gone.
  const parent = `const { pid } = require("node:child_process").spawn(process.execPath, process.argv.slice(1),
    { stdio: ["ignore", "ignore", "inherit", "ipc"], detached: true }); console.log(pid); process.exit()`;
  const { said: pid } = await start(process.execPath, "-e", parent, program, `--profile=${profile}`);
  try {
    // Signal 0 disturbs nothing; it only throws ESRCH once the process no longer exists.
    await vi.waitFor(() => expect(() => process.kill(Number(pid), 0)).toThrow("ESRCH"));
  } finally {
    spawnSync("kill", [pid]); // nothing else would end it
  }
});

test("a second client joins as another member and leaves with the first one's stand-ins", async () => {
  const second = join(folder, "two");
  const { child: host } = await startStandins(`--profile=${profile}`);
  // Joining needs the host's file, so the host must be ready first.
  const { child: joined } = await startStandins(`--profile=${second}`, `--join=${profile}`);
  const [file, secondFile] = [await fileOf(profile), await fileOf(second)];
  const links = [await LinkClient.open(file), await LinkClient.open(secondFile)];
  const members = await Promise.all(links.map(async (link) => (await DriveClient.signIn(link)).cookies["nimbra_uin"]));
  expect(new Set(members).size).toBe(2);
  for (const link of links) link.close();

  await stop(joined, "SIGKILL");
  // The killed client can't remove its socket folder itself, so its going shows that the host
  // cleared the seat.
  await vi.waitFor(() => expect(existsSync(dirname(secondFile.halyxSocket))).toBe(false));
  const again = await startStandins(`--profile=${second}`, `--join=${profile}`);
  // Listens before the host is killed, so that the exit can't be missed.
  const ended = new Promise((done) => again.child.once("exit", done));
  await stop(host, "SIGKILL");
  expect(await ended).toBe(0);
  expectNothingLeft(secondFile, second);
});
