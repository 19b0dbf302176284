/**
 * What `./start` runs: the stand-ins of the profile, unless they answer already, then the program itself in this process, so
 * that signals reach it. `--join=DIR` signs a further member in at the stand-ins of profile DIR; all else is the program's.
 */
import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { connect } from "node:net";
import { homedir } from "node:os";
import { basename, join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { entryFile } from "@/common/entryFile";
import { startCommandVariable } from "@/common/constants/startCommand";
import { findStandins, readStandinsFile, type StandinsFile } from "./profile";

const { values } = parseArgs({
  options: {
    "user-data": { type: "string" },
    join: { type: "string" },
    ports: { type: "string" },
    headless: { type: "boolean" },
  },
  strict: false,
});
const text = (value: string | boolean | undefined): string | undefined => (typeof value === "string" ? value : undefined);

const configFolder = process.env["XDG_CONFIG_HOME"] ?? join(homedir(), ".config");
const profile = resolve(text(values["user-data"]) ?? join(configFolder, "Nimbra"));

const answers = (socketPath: string): Promise<boolean> =>
  new Promise((done) => {
    const socket = connect(socketPath);
    socket.once("error", () => done(false));
    socket.once("connect", () => {
      socket.destroy();
      done(true);
    });
  });

/** Ready once their first line is printed. They end with this process. */
async function startStandins(): Promise<void> {
  const joined = text(values.join);
  const fromPort = text(values.ports);
  const child = spawn(
    process.execPath,
    [
      fileURLToPath(entryFile("standins")),
      `--profile=${profile}`,
      ...(joined === undefined ? [] : [`--join=${resolve(joined)}`]),
      ...(fromPort === undefined ? [] : [`--ports=${Number(fromPort) + 100}`]),
    ],
    { stdio: ["ignore", "pipe", "inherit", "ipc"], detached: true }, // Ctrl+C ends the program first, its outside world after it
  );
  await new Promise<void>((done, fail) => {
    child.stdout?.once("data", () => done());
    child.once("error", fail);
    child.once("exit", (code) => fail(new Error(`the stand-ins ended at their start with code ${code}`)));
  });
  child.stdout?.destroy();
  child.unref();
  child.channel?.unref();
}

/** Whether stand-ins with that parent were started by hand: they end with a terminal, all others with the program. */
function isTerminal(pid: number): boolean {
  try {
    const command = readFileSync(`/proc/${pid}/cmdline`, "utf8");
    return command !== "" && !command.includes(basename(entryFile("start").pathname));
  } catch {
    return false; // it has just ended
  }
}

/** A program without a socket is still starting, or it is ending and takes its stand-ins along: which one shows soon. */
async function findLasting(): Promise<StandinsFile | undefined> {
  for (; ; await delay(100)) {
    const running = await findStandins(profile);
    const parent = running?.parentPid;
    if (!parent || parent === process.ppid || existsSync(join(profile, "instance.sock")) || isTerminal(parent)) return running;
  }
}

async function openStandins(): Promise<StandinsFile> {
  const running = await findLasting();
  const isEnding = running?.parentPid === process.ppid; // it has just started us anew
  if (running && !isEnding && (await answers(running.halyxSocket))) return running;
  await startStandins();
  const started = await readStandinsFile(profile);
  if (!started) throw new Error(`the stand-ins left no file in ${profile}`);
  return started;
}

if (!values.headless && !process.env["DISPLAY"]) {
  console.error("There is no display. Start with --headless to run without one.");
  process.exitCode = 1;
} else {
  const { halyxSocket, reports, signIn, updates, peerAddress } = await openStandins();
  process.env["NB_STRICT"] = "1"; // whoever develops should see faults at once
  process.env["NB_PEER_ADDRESS"] = peerAddress;
  process.env["NB_REPORTS"] = JSON.stringify(reports);
  process.env["NB_SIGN_IN"] = JSON.stringify(signIn);
  process.env["NB_UPDATES"] = JSON.stringify(updates);
  // Whatever starts the program again starts its outside world, too.
  const lasting = process.argv
    .slice(2)
    .map((argument) => argument.replace(/^--join=(.*)/, (_all, folder: string) => `--join=${resolve(folder)}`));
  process.env[startCommandVariable] = JSON.stringify([process.argv[1], ...lasting]);
  const passed = process.argv.slice(2).filter((argument) => !/^--(join|user-data)=/.test(argument));
  process.argv.splice(2, Infinity, `--user-data=${profile}`, `--halyx=${halyxSocket}`, ...passed);
  await import(entryFile("shell").href);
}
