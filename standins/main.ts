/**
 * Runs the stand-ins of a profile until its parent is gone:
 *
 *     node dist/node/standins.js --profile=DIR [--ports=FROM] [--keep]
 *     node dist/node/standins.js --profile=DIR --join=DIR   (a second member at the stand-ins of another profile)
 *
 * `standins.json` in the profile then tells where they are.
 */
import { setTimeout as delay } from "node:timers/promises";
import { parseArgs } from "node:util";
import { openControl } from "./control";
import { AlreadyRunning, startStandins } from "./index";
import { joinStandins } from "./joinStandins";
import { findStandins } from "./profile";

const parentPid = process.ppid;
const { values } = parseArgs({
  options: {
    profile: { type: "string" },
    join: { type: "string" },
    ports: { type: "string", default: "0" },
    keep: { type: "boolean", default: false },
  },
});

async function run(profile: string): Promise<void> {
  const endsWith = values.keep ? undefined : parentPid;
  const seat = values.join
    ? await joinStandins(profile, values.join, endsWith)
    : await startStandins({ profile, fromPort: Number(values.ports), parentPid: endsWith });
  let isEnding = false;
  const end = (): void => {
    if (isEnding) return;
    isEnding = true;
    const fail = (error: unknown): void => console.error("the stand-ins did not end in order:", error);
    void seat
      .close()
      .catch(fail)
      .finally(() => process.exit());
  };
  for (const signal of ["SIGTERM", "SIGINT"]) process.on(signal, end);
  process.on("SIGHUP", () => values.keep || end());
  if (!values.keep) {
    process.on("disconnect", end); // at once, where the parent has opened a channel: its next start must not find us dying
    if (process.connected === false) end(); // it has gone already
    setInterval(() => process.ppid !== parentPid && end(), 500);
  }
  if ("ended" in seat) void seat.ended.then(end);
  console.log(`stand-ins ready, Halyx at ${seat.file.halyxSocket}`);
}

/** Of those started for one profile, the first serves. Another may still be starting, or be about to end and leave its place. */
async function runOrFind(profile: string): Promise<void> {
  for (let tries = 0; tries < 600; tries++) {
    try {
      return await run(profile);
    } catch (error) {
      if (!(error instanceof AlreadyRunning)) throw error;
    }
    const file = await findStandins(profile);
    const answers = file && openControl(file.control).halyx();
    if (await answers?.catch(() => undefined))
      return console.log(`the stand-ins run already as process ${file?.pid}, Halyx at ${file?.halyxSocket}`);
    await delay(100);
  }
  throw new Error(`another process serves ${profile}, but does not answer`);
}

const { profile } = values;
if (!profile) {
  console.error("--profile=DIR is missing");
  process.exitCode = 2;
} else {
  runOrFind(profile).catch((error: unknown) => {
    console.error(error);
    process.exit(1);
  });
}
