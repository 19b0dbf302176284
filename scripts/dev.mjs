// The same as ./start, and again after each change.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { build } from "vite";

const configurations = [
  "vite.node.config.ts",
  "vite.bridge.config.ts",
  "vite.documents.config.ts",
  "vite.config.ts",
  "vite.documentStart.config.ts",
];
const settleMs = 150; // one change may rebuild several parts

/** The parts that are not whole at the moment. */
const unfinished = new Set(configurations);
let program;
let timer;
let lastRestart = Promise.resolve();

async function restart() {
  if (program) {
    const ended = once(program, "exit");
    program.kill("SIGTERM");
    await ended;
  }
  if (unfinished.size > 0) return; // a further change: the end of its build brings us here again
  const started = spawn(process.execPath, ["dist/node/start.js", ...process.argv.slice(2)], { stdio: "inherit" });
  program = started;
  started.once("exit", (code) => {
    program = undefined;
    if (started.killed) return;
    if (code === 0) process.exit(); // by its user: nothing is left to watch for
    console.error("The program has failed. It starts again after the next change.");
  });
}

for (const configFile of configurations) {
  // Two of them share a folder: a rebuild of the one must leave the other's program there.
  const watcher = await build({ configFile, logLevel: "warn", build: { watch: {}, emptyOutDir: false } });
  await new Promise((resolve) => {
    watcher.on("event", (event) => {
      if (event.code === "START") unfinished.add(configFile);
      if (event.code === "BUNDLE_END") unfinished.delete(configFile);
      if (event.code === "ERROR") console.error(event.error.message);
      if (event.code !== "END") return;
      resolve();
      clearTimeout(timer);
      if (unfinished.size > 0) return; // what runs goes on until all parts fit together again
      timer = setTimeout(() => (lastRestart = lastRestart.then(restart)), settleMs);
    });
  });
}

for (const signal of ["SIGINT", "SIGTERM"]) {
  process.on(signal, () => {
    if (!program) process.exit();
    program.once("exit", () => process.exit());
    program.kill("SIGTERM");
  });
}
