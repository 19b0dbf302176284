/// <reference types="vite/types/importMeta.d.ts" />
/**
 * `crashLoop.js [SECONDS [SEED [SCENARIO]]]` kills processes that write to stores, at random moments, and looks at what they leave behind.
 * The same seed gives the same moments, as far as the machine is as fast as before.
 */
import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, existsSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { Random } from "../../standins/company/random";
import type { Scenario } from "./scenario";

const files = import.meta.glob<Scenario>("./scenarios/*.ts", { import: "scenario" });
const scenarios = new Map(Object.entries(files).map(([file, load]) => [file.replace(/^.*\/|\.ts$/g, ""), load]));

const roundsPerFolder = 20;
const factsOf = (folder: string): string => join(folder, "told");
const storesOf = (folder: string): string => join(folder, "stores");

async function workUntilKilled(name: string, folder: string): Promise<void> {
  process.on("disconnect", () => process.exit());
  const { work } = await scenarios.get(name)!();
  process.send!("begins");
  await work(storesOf(folder), (fact) => {
    appendFileSync(factsOf(folder), `${fact}\n`);
    process.send!("has told");
  });
}

/** How long the first step of a life takes on this machine, and each further one. A step ends when something is told. */
type Pace = [firstMs: number, furtherMs: number];

/** Ends in the middle of one of the first steps. */
async function waitForDeath(child: ChildProcess, pace: Pace, random: Random): Promise<void> {
  await once(child, "message");
  const steps = random.between(0, 2);
  for (let step = 0; step < steps; step += 1) {
    const startedAt = Date.now();
    await once(child, "message");
    pace[step === 0 ? 0 : 1] = Date.now() - startedAt;
  }
  await sleep(random.next() * pace[steps === 0 ? 0 : 1]);
}

/** Kills it once, and checks what is left. */
async function crash(name: string, { check }: Scenario, folder: string, pace: Pace, random: Random): Promise<void> {
  const child = fork(fileURLToPath(import.meta.url), [name, folder], { execArgv: ["--enable-source-maps"] });
  const exited = once(child, "exit");
  await Promise.race([waitForDeath(child, pace, random), exited]);
  child.kill("SIGKILL");
  const [exitCode, signal] = await exited;
  if (signal !== "SIGKILL") throw new Error(`it ended by itself with ${exitCode}`);
  const facts = existsSync(factsOf(folder)) ? readFileSync(factsOf(folder), "utf8").split("\n").slice(0, -1) : [];
  await check(storesOf(folder), facts);
}

async function repeat(name: string, endsAt: number, seed: string): Promise<number> {
  const scenario = await scenarios.get(name)!();
  const random = new Random(`${seed}, ${name}`);
  const pace: Pace = [300, 300];
  let rounds = 0;
  const goesOn = (): boolean => rounds === 0 || Date.now() < endsAt; // a busy machine may need all the time to begin
  while (goesOn()) {
    const folder = await mkdtemp(join(tmpdir(), `crash-${name}-`));
    await mkdir(storesOf(folder));
    const close = await scenario.open?.(storesOf(folder));
    try {
      for (let round = 0; round < roundsPerFolder && goesOn(); round += 1, rounds += 1) {
        await crash(name, scenario, folder, pace, random).catch((cause: unknown) => {
          throw new Error(`${name} fails in round ${rounds} with seed ${seed}; see ${folder}`, { cause });
        });
      }
    } finally {
      await close?.();
    }
    await rm(folder, { recursive: true });
  }
  return rounds;
}

const args = process.argv.slice(2);
if (process.send) {
  const [name, folder] = args as [string, string];
  await workUntilKilled(name, folder);
} else {
  const [seconds = "600", seed = String(Date.now()), only] = args;
  console.log(`seed ${seed}`);
  const endsAt = Date.now() + Number(seconds) * 1000;
  const names = only === undefined ? [...scenarios.keys()] : [only];
  const all = names.map(async (name) => console.log(`${name}: ${await repeat(name, endsAt, seed)} crashes, nothing lost`));
  await Promise.all(all);
}
