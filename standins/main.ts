/**
 * Runs the stand-ins of a profile until its parent is gone:
 *
 *     node dist/node/standins.js --profile=DIR [--ports=FROM] [--keep]
 *     node dist/node/standins.js --profile=DIR --join=DIR   (a second member at the stand-ins of another profile)
 *
 * `standins.json` in the profile then tells where they are.
 */
import { parseArgs } from "node:util";
import { AlreadyRunning, startStandins } from "./index";
import { joinStandins } from "./joinStandins";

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
  const seat = values.join
    ? await joinStandins(profile, values.join)
    : await startStandins({ profile, fromPort: Number(values.ports) });
  let isEnding = false;
  const end = (): void => {
    if (isEnding) return;
    isEnding = true;
    void seat.close().finally(() => process.exit());
  };
  for (const signal of ["SIGTERM", "SIGINT"]) process.on(signal, end);
  process.on("SIGHUP", () => values.keep || end());
  if (!values.keep) setInterval(() => process.ppid !== parentPid && end(), 500);
  if ("ended" in seat) void seat.ended.then(end);
  console.log(`stand-ins ready, Halyx at ${seat.file.halyxSocket}`);
}

if (!values.profile) {
  console.error("--profile=DIR is missing");
  process.exitCode = 2;
} else {
  run(values.profile).catch((error: unknown) => {
    if (error instanceof AlreadyRunning) return console.log(error.message);
    console.error(error);
    process.exit(1);
  });
}
