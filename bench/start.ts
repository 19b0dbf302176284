/*
 * Compares how long the program needs until its main window shows with how long a bare Chromium
 * needs to paint one page, then measures the running program: calls from a page, a further window
 * and memory. Each side gets a first start that is not counted, after which the two alternate on
 * the profiles they already have. The standins run throughout and close only after the last
 * program has quit.
 */
import { execFile, spawn } from "node:child_process";
import { readFile, rm } from "node:fs/promises";
import type { Readable, Writable } from "node:stream";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { startStandins } from "../standins/index";
import { newProfile, serviceOf, startNimbra, type Nimbra } from "../tests/nimbra";
import { entryFile } from "@/common/entryFile";
import { DevTools, type Target } from "@/desktop/chromium/devTools";
import { median, type Figure } from "./figure";

const rounds = 7;
const calls = 1_000;

/** How fast the program stands before its user, against what the browser beneath it needs in any case. */
export async function* measureStart(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const bareProfile = await newProfile();
  const standins = await startStandins({ profile }); // the outside world runs already when a person starts the program
  try {
    await (await startNimbra({ profile })).quit();
    await startBareChromium(bareProfile);
    const ours: number[] = [];
    const ratios: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      const nimbra = await startNimbra({ profile });
      await nimbra.quit();
      ours.push(nimbra.readyMs);
      // Each round divides its own two starts, so a load that slows both of them largely cancels
      // out: 900 ms against 750 ms gives 1.2.
      ratios.push(nimbra.readyMs / (await startBareChromium(bareProfile)));
    }
    yield { name: "second start until the main window shows", value: median(ours), unit: "ms" };
    yield { name: "  against a bare Chromium start with one page", value: median(ratios), unit: "times", most: 1.35 };

    const nimbra = await startNimbra({ profile });
    try {
      yield* measureRunning(nimbra);
    } finally {
      await nimbra.quit();
    }
  } finally {
    await standins.close();
    await Promise.all([profile, bareProfile].map((folder) => rm(folder, { recursive: true, force: true })));
  }
}

/**
 * Runs in the page. With buffered set, the observer also reports a paint that came before it was
 * created, so the promise resolves even when the question comes late.
 */
const untilPainted = `new Promise((resolve) => new PerformanceObserver(() => resolve("painted")).observe({ type: "paint", buffered: true }))`;

/** Until its one page has its first picture, as the program's window shows with that of its own. */
async function startBareChromium(profile: string): Promise<number> {
  const startedAt = performance.now();
  const child = spawn(
    "chromium",
    [
      "--headless=new",
      "--disable-gpu",
      "--no-first-run",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      "data:text/html,<title>bare</title><p>bare",
    ],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  );
  // Listened for before anything asks the browser to end, as an exit that happens earlier would
  // otherwise never be noticed.
  const exited = new Promise((resolve) => child.once("exit", resolve));
  // With a debugging pipe Chromium reads commands from descriptor 3 and writes answers to 4, so
  // the parent reads from 4 and writes to 3.
  const devTools = new DevTools(child.stdio[4] as Readable, child.stdio[3] as Writable, console.error);
  // The listener stands before auto-attach is switched on, because that call also attaches targets
  // which exist already.
  const page = new Promise<Target>((resolve) => {
    devTools.onAttached((target) => target.info.type === "page" && resolve(target));
  });
  await devTools.browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true });
  const target = await page;
  // It begins as an empty document, and what that one is asked is lost with it.
  while ((await target.run(untilPainted).catch(String)) !== "painted");
  // Taken before the close, so shutting down is not part of the figure.
  const elapsedMs = performance.now() - startedAt;
  void devTools.browser.send("Browser.close");
  // The next round starts with the same profile directory, which this process must have let go of
  // first.
  await exited;
  return elapsedMs;
}

async function* measureRunning({ mainWindow, profile, shell }: Nimbra): AsyncGenerator<Figure> {
  const [invoke, bare] = await compareCalls(mainWindow);
  yield { name: "invoke from a page, median", value: invoke, unit: "ms" };
  yield { name: "  against a bare fetch POST", value: invoke / bare, unit: "times", most: 1.5 };

  yield { name: "opening a further window", value: await openFurtherWindow(), unit: "ms" };

  // Without a pid this asks for /proc/0, which does not exist, so the measurement fails instead of
  // giving a figure.
  yield { name: "memory of the shell", value: await residentMegabytes(shell.pid ?? 0), unit: "MB" };
  yield { name: "memory of the local service", value: await residentMegabytes(await serviceOf(profile)), unit: "MB" };
}

/** Medians in ms of the page's own client and of a plain post of the same form, taken in turn. */
function compareCalls(page: Page): Promise<[number, number]> {
  return page.evaluate(async (count) => {
    type Platform = { invoke: (method: string, ...args: unknown[]) => Promise<unknown>; getGlobal: (name: string) => any };
    const { document } = globalThis as any;
    const provides: Record<symbol, unknown> = document.querySelector("#app").__vue_app__._context.provides;
    // The page's client sits in Vue's provides under a symbol that this code does not hold, so it
    // is found by its description.
    const key = Object.getOwnPropertySymbols(provides).find((symbol) => symbol.description === "platform");
    const { invoke, getGlobal } = provides[key!] as Platform;
    const method = "RestManager.getAdminServerConfigBashUrl";
    const { NODE_SVR_PORT: port } = await getGlobal("BaseController").getConfig();
    const form = { method, params: "[]", httpIpcToken: String(getGlobal("httpIpcToken")), requestTime: String(Date.now()) };
    const post = async (): Promise<unknown> => {
      const body = new URLSearchParams(form);
      return (await fetch(`http://127.0.0.1:${port}/invoke?r=${Math.random()}`, { method: "POST", body })).json();
    };
    const time = async (call: () => Promise<unknown>): Promise<number> => {
      const from = performance.now();
      await call();
      return performance.now() - from;
    };
    // Sorts in place and takes the upper middle: of 1,000 values index 500, the 501st.
    const middle = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1]!;
    const ours: number[] = [];
    const bare: number[] = [];
    for (let n = 0; n < count; n += 1) {
      ours.push(await time(() => invoke(method)));
      bare.push(await time(post));
    }
    return [middle(ours), middle(bare)] as [number, number];
  }, calls);
}

/** A program of its own, because a desktop ends with its process. */
async function openFurtherWindow(): Promise<number> {
  const profile = await newProfile();
  try {
    const { stdout } = await promisify(execFile)(process.execPath, [fileURLToPath(entryFile("benchWindow")), profile]);
    return Number(stdout);
  } finally {
    await rm(profile, { recursive: true, force: true });
  }
}

async function residentMegabytes(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  // VmRSS is in kB, so 204,800 becomes 200 MB. Without such a line the match is null and the
  // result NaN.
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1]) / 1024;
}
