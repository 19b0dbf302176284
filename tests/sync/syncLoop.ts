/**
 * Lets two members and a colleague work on the same files at random, with faults and sudden ends, and checks what is left,
 * and what a third member could read.
 *
 *     syncLoop.js [SECONDS [SEED]]  tells of the seeds that fail, and of those that come to rest late
 *     syncLoop.js shrink SEED       finds the shortest steps that still fail
 *     syncLoop.js steps JSON        takes these steps
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Random } from "../../standins/company/random";
import { serveMember } from "./memberProcess";
import { chooseSteps, type Step } from "./steps";
import { SyncWorld } from "./SyncWorld";

/** Timing differs from run to run. */
const triesEach = 5;
const roundsBetweenNews = 50;
/** Members see the drive folder at work until then. */
const longestRestMs = 30_000;
/** Seeds for a disk that takes no account of letter case end like this, so that they can be tried again by themselves. */
const foldingEnd = "-aA";

const choose = (seed: string): readonly Step[] => chooseSteps(new Random(seed), { mixesCases: seed.endsWith(foldingEnd) });

async function withWorld<Result>(
  use: (world: SyncWorld) => Promise<Result>,
  options?: Parameters<typeof SyncWorld.open>[2],
): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "sync-"));
  const world = await SyncWorld.open(folder, fileURLToPath(import.meta.url), options);
  try {
    return await use(world);
  } finally {
    await world.close();
  }
}

async function fails(world: SyncWorld, steps: readonly Step[]): Promise<boolean> {
  for (let tries = 0; tries < triesEach; tries++) if ((await world.run(steps)).length > 0) return true;
  return false;
}

/** Leaves out ever smaller parts, as long as it still fails. */
async function shrink(world: SyncWorld, steps: readonly Step[]): Promise<readonly Step[]> {
  let shortest = steps;
  for (let size = Math.ceil(steps.length / 2); size >= 1; size = size === 1 ? 0 : Math.ceil(size / 2)) {
    for (let from = 0; from < shortest.length;) {
      const shorter = shortest.toSpliced(from, size);
      if (await fails(world, shorter)) shortest = shorter;
      else from += size;
    }
  }
  return shortest;
}

async function tell(world: SyncWorld, faults: readonly string[]): Promise<void> {
  console.log(`${faults.join("\n")}\n${await world.tell()}`);
  if (faults.length > 0) process.exitCode = 1;
}

async function runMany(seconds: number, seed: string): Promise<void> {
  const endsAt = Date.now() + seconds * 1000;
  let count = 0;
  let done = 0;
  const work = async (world: SyncWorld, seedEnd = ""): Promise<void> => {
    while (Date.now() < endsAt) {
      const own = `${seed}-${++count}${seedEnd}`;
      const steps = choose(own);
      const faults = await world.run(steps);
      if (++done % roundsBetweenNews === 0) console.log(`${done} rounds`);
      const restedAfterMs = Math.round(world.restedAfterMs);
      if (faults.length === 0 && restedAfterMs < longestRestMs) continue;
      const result = faults.length > 0 ? "fails" : `comes to rest only after ${restedAfterMs} ms`;
      console.log(`seed ${own} ${result}\nsteps '${JSON.stringify(steps)}'`);
      await tell(world, faults);
    }
  };
  // Two members work in the first, a single one on two machines in the second. Disks are alike in the first alone.
  await Promise.all([
    withWorld((world) => work(world)),
    withWorld((world) => work(world), { areOneMember: true, haveBirthTimes: false }),
    withWorld((world) => work(world, foldingEnd), { foldsNames: true }),
  ]);
  console.log(`${done} rounds`);
}

const [first = "600", second = String(Date.now())] = process.argv.slice(2);
if (first === "member") serveMember();
else if (first === "shrink") {
  const steps = await withWorld((world) => shrink(world, choose(second)), { foldsNames: second.endsWith(foldingEnd) });
  console.log(`steps '${JSON.stringify(steps)}'`);
} else if (first === "steps") {
  const steps = JSON.parse(second) as Step[];
  const mixesCases = steps.some((step) => ["at", "to"].some((name) => /[A-Z]/.test(String(Reflect.get(step, name)))));
  const work = async (world: SyncWorld): Promise<void> => {
    for (let tries = 0; tries < triesEach; tries++) {
      const faults = await world.run(steps);
      if (faults.length > 0) await tell(world, faults);
      else console.log("sound");
    }
  };
  await withWorld(work, { foldsNames: mixesCases });
} else await runMany(Number(first), second);
