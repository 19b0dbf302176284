// The same as ./start, and again after each change.
import { spawn } from "node:child_process";
import { build } from "vite";

const configurations = ["vite.node.config.ts", "vite.bridge.config.ts", "vite.config.ts"];
const settleMs = 150; // one change may rebuild several parts

let program;
let timer;

async function restart() {
  if (program) {
    const ended = new Promise((resolve) => program.once("exit", resolve));
    program.kill("SIGTERM");
    await ended;
  }
  program = spawn(process.execPath, ["dist/node/start.js", ...process.argv.slice(2)], {
    stdio: "inherit",
  });
  const started = program;
  // Ended by its user, not by us: nothing is left to watch for.
  started.once("exit", () => !started.killed && process.exit());
}

for (const configFile of configurations) {
  // Two of them share a folder: a rebuild of the one must leave the other's program there.
  const watcher = await build({ configFile, logLevel: "warn", build: { watch: {}, emptyOutDir: false } });
  await new Promise((resolve) => {
    watcher.on("event", (event) => {
      if (event.code === "ERROR") console.error(event.error.message);
      if (event.code !== "END") return;
      resolve();
      clearTimeout(timer);
      timer = setTimeout(restart, settleMs);
    });
  });
}

for (const signal of ["SIGINT", "SIGTERM"]) {
  process.on(signal, () => {
    program?.once("exit", () => process.exit());
    program?.kill("SIGTERM");
  });
}
