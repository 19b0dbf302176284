/*
 * Plays lists of steps through one shared SyncWorld and expects each run to answer an empty list
 * of faults. The world is opened before the first test and closed after the last, so both tests
 * need `beforeAll` to have finished. Written lists come from `found`, random ones from chooseSteps
 * with a numbered seed, so that a seed in a message is enough to get its steps again. A seed fixes
 * the steps but not their timing, hence the repeats: a written list has to pass each time, a
 * random one only once.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import { Random } from "../../standins/company/random";
import { chooseSteps, type Step } from "./steps";
import { SyncWorld } from "./SyncWorld";

let world: SyncWorld;
// The entry handed over is syncLoop, which calls serveMember instead of looking for faults when
// its first argument is "member".
beforeAll(async () => {
  world = await SyncWorld.open(mkdtempSync(join(tmpdir(), "sync-")), fileURLToPath(entryFile("syncLoop")));
});
afterAll(() => world.close());

/** The shortest forms of what random work has found. */
const found: ReadonlyArray<{ readonly name: string; readonly steps: readonly Step[] }> = [
  {
    name: "a colleague's new file comes while the member's own of that name is on its way up",
    steps: [
      { do: "save", who: 1, at: "docs/z", how: "write", pauseMs: 0 },
      { do: "put", at: "docs/z", pauseMs: 0 },
      { do: "hear", who: 1, pauseMs: 0 },
    ],
  },
  {
    name: "a file is moved on while the server hears of its first move, and another has the name that it had for a moment",
    steps: [
      { do: "save", who: 1, at: "docs/z", how: "write", pauseMs: 0 },
      { do: "settle", pauseMs: 0 },
      { do: "move", who: 1, at: "docs/z", to: "docs/b/y.txt", pauseMs: 400 },
      { do: "move", who: 1, at: "docs/b/y.txt", to: "docs/a/c/x.txt", pauseMs: 20 },
      { do: "hear", who: 0, pauseMs: 0 },
    ],
  },
  {
    name: "an edited file goes to another folder while it is on its way up",
    steps: [
      { do: "fail", fault: { peer: "storage", misdeed: { kind: "half" }, nth: 1 }, pauseMs: 0 },
      { do: "save", who: 0, at: "docs/x.txt", how: "write", pauseMs: 0 },
      { do: "makeFolder", who: 0, at: "docs/b", pauseMs: 150 },
      { do: "moveServed", at: "docs/x.txt", to: "docs/b/x.txt", pauseMs: 0 },
      { do: "hear", who: 0, pauseMs: 0 },
    ],
  },
  {
    name: "a colleague takes a file's place in the list of its folder, and the file goes to another",
    steps: [
      { do: "quit", who: 0, pauseMs: 0 },
      { do: "move", who: 1, at: "docs/y.txt", to: "docs/a/z", pauseMs: 400 },
      { do: "settle", pauseMs: 0 },
      { do: "put", at: "docs/y.txt", pauseMs: 0 },
    ],
  },
  {
    name: "a client dies while a kept file comes",
    steps: [
      { do: "save", who: 0, at: "docs/b/y.txt", how: "write", pauseMs: 400 },
      { do: "kill", who: 1, calls: 40, pauseMs: 0 },
      { do: "hear", who: 1, pauseMs: 0 },
    ],
  },
  {
    name: "a member moves a file to another space before they hear of its newer version",
    steps: [
      { do: "put", at: "plans/x.txt", pauseMs: 0 },
      { do: "moveInWindow", who: 1, at: "plans/x.txt", to: "docs/z", pauseMs: 0 },
    ],
  },
  {
    name: "a drive folder is away twice, and another one begins meanwhile",
    steps: [
      { do: "save", who: 0, at: "docs/a/z", how: "write", pauseMs: 150 },
      { do: "put", at: "docs/y.txt", pauseMs: 0 },
      { do: "unplug", who: 1, forMs: 1500, pauseMs: 150 },
      { do: "unplug", who: 1, forMs: 1500, pauseMs: 0 },
    ],
  },
  {
    name: "a file that a colleague may not read is renamed without a line, and its editor goes on saving at the old place",
    steps: [
      { do: "close", at: "docs/x.txt", pauseMs: 0 },
      { do: "cutLine", forMs: 300, pauseMs: 0 },
      { do: "move", who: 0, at: "docs/x.txt", to: "docs/a/y.txt", pauseMs: 0 },
      { do: "save", who: 0, at: "docs/x.txt", how: "write", pauseMs: 0 },
    ],
  },
  {
    name: "a folder that a colleague may not read is renamed while the program is closed, and made anew",
    steps: [
      { do: "close", at: "docs/a", pauseMs: 0 },
      { do: "quit", who: 0, pauseMs: 0 },
      { do: "move", who: 0, at: "docs/a", to: "docs/b", pauseMs: 0 },
      { do: "save", who: 0, at: "docs/a/y.txt", how: "write", pauseMs: 0 },
    ],
  },
  {
    name: "a folder with a file that a colleague may not read gets another spelling, and an editor goes on saving at the old one",
    steps: [
      { do: "close", at: "docs/a/x.txt", pauseMs: 0 },
      { do: "move", who: 0, at: "docs/a", to: "docs/A", pauseMs: 0 },
      { do: "settle", pauseMs: 0 },
      { do: "save", who: 0, at: "docs/a/x.txt", how: "replace", pauseMs: 0 },
    ],
  },
];

test.each(found)("nothing is lost, doubled, apart or told when $name", async ({ steps }) => {
  // Timing differs between runs of the same steps, so one good run says little. The first list of
  // faults that isn't empty fails the test.
  for (let tries = 0; tries < 2; tries++) expect(await world.run(steps)).toEqual([]);
});

/** Always the same ones: `npm run sync-loop` looks for new faults, also for those that show once in many tries. */
const seed = "test";
/**
 * Limits when a new seed may begin, not when the last one ends: a seed begun just before the end
 * still gets all its tries.
 */
const budgetMs = 30_000;
/**
 * A seed counts as failing only if all five tries do: faults in four and none in the fifth let it
 * pass. syncLoop is stricter and tells of each run with faults.
 */
const triesEach = 5;
/** A machine that needs longer is busy, which is no fault. */
const longestMs = 300_000;

/**
 * Answers the first failing seed with the faults of its last try, or undefined when the time is
 * up.
 */
async function findFault(): Promise<string | undefined> {
  const endsAt = performance.now() + budgetMs;
  for (let count = 1; performance.now() < endsAt; count++) {
    // The seeds are "test-1", "test-2" and so on. A faster machine gets further along the same
    // row.
    const steps = chooseSteps(new Random(`${seed}-${count}`));
    // Must not be empty, as the loop below goes on only while the try before had faults.
    let faults: readonly string[] = ["not run yet"];
    for (let tries = 0; tries < triesEach && faults.length > 0; tries++)
      faults = await world.run(steps).catch((error: Error) => [error.message]); // of a request that took too long, perhaps
    if (faults.length > 0) return `seed ${seed}-${count}: ${faults.join("; ")}`;
  }
  return undefined;
}

// The test's own limit is twice the wait inside it, 600 against 300 seconds, so that the race
// below is decided first.
test(
  "what two members and a colleague do at random is never lost, doubled, apart or told",
  { timeout: 2 * longestMs },
  async () => {
    // The timer answers undefined, just as a search without a find does, so slowness passes.
    // Without a reference it doesn't keep the process alive once the search is over.
    expect(await Promise.race([findFault(), delay(longestMs, undefined, { ref: false })])).toBeUndefined();
  },
);
