import { spawn, type ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { cp, mkdir, mkdtemp, readFile, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium, type Browser, type Page } from "playwright-core";
import type { TestContext } from "vitest";
import type { Calls } from "@/common/contract/calls";
import { portFileIn, readDebugAddress } from "@/desktop/chromium/debugAddress";
import { profileNameOf } from "@/desktop/chromium/profileNameOf";
import { unpackAnswer } from "@/common/invoke/packedRows";
import { entryFile } from "@/common/entryFile";
import { codePartition } from "@/main/lib/codePartition";
import { openControl, type Control } from "../standins/control";
import { readStandinsFile } from "../standins/profile";

type NimbraOptions = {
  /** A folder that an earlier start has used; a new one when absent. */
  readonly profile?: string;
  /** Shares the stand-ins of that profile, as another member. */
  readonly join?: string;
  /** Without it the program runs headless. */
  readonly display?: string;
  /** The file of the page that it starts with, where that is not the main window: the member has to sign in. */
  readonly firstPage?: string;
  /** Further switches of this start. */
  readonly args?: readonly string[];
};

/** The whole program, started as a person starts it. */
export type Nimbra = {
  readonly profile: string;
  readonly shell: ChildProcess;
  readonly browser: Browser;
  /** Or the first page that was asked for. */
  readonly mainWindow: Page;
  readonly control: Control;
  /** From the start to the main window's showing. */
  readonly readyMs: number;
  readonly output: () => string;
  /** Asks it to quit, as Ctrl+C does; answers the exit code. */
  readonly quit: () => Promise<number | null>;
};

const readyLimitMs = 60_000;
let ranges = 0;

/** Each start gets ports of its own, also beside other test processes. */
const nextPorts = (): number => 20_000 + (((process.pid * 37 + ranges++) * 200) % 12_000);

export const newProfile = (): Promise<string> => mkdtemp(join(tmpdir(), "nimbra-test-"));

export async function startNimbra({ profile, join: joined, display, firstPage, args = [] }: NimbraOptions = {}): Promise<Nimbra> {
  const folder = profile ?? (await newProfile());
  const firstProfile = browserProfile(folder, firstPage === "standaloneLogin.html" ? codePartition : undefined);
  const sessions = join(folder, "sessions");
  for (const name of await readdir(sessions).catch(() => [])) await rm(portFileIn(join(sessions, name)), { force: true }); // of an earlier start
  const startedAt = performance.now();
  const shell = spawn(
    process.execPath,
    [
      fileURLToPath(entryFile("start")),
      `--user-data=${folder}`,
      `--ports=${nextPorts()}`,
      "--debug-pages",
      ...(display === undefined ? ["--headless"] : []),
      ...(joined === undefined ? [] : [`--join=${joined}`]),
      ...args,
    ],
    {
      stdio: ["ignore", "pipe", "pipe"],
      // The drive folder lies in the home folder: each profile needs its own. Its temporary files are looked through, and removed.
      env: {
        ...process.env,
        NB_BUILT: undefined,
        HOME: folder,
        TMPDIR: folder,
        ...(display === undefined ? {} : { DISPLAY: display }),
      },
    },
  );
  const exited = new Promise<number | null>((resolve) => shell.once("exit", resolve));
  let output = "";
  shell.stderr.on("data", (chunk: Buffer) => (output += chunk));
  /** The program says so when the main window shows. */
  async function readReady(): Promise<string> {
    while (performance.now() - startedAt < readyLimitMs) {
      const [, address] = /^ready (\S+)$/m.exec(output) ?? [];
      if (address) return address;
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    shell.kill();
    throw new Error(`the main window did not show in time\n${output}`);
  }
  shell.stdout.on("data", (chunk: Buffer) => (output += chunk));
  const ended = exited.then((code) => Promise.reject(new Error(`the program ended with code ${code}\n${output}`)));
  ended.catch(() => {}); // once it has started, that is no failure
  const address = await Promise.race([ended, firstPage ? readDebugAddress(firstProfile, readyLimitMs) : readReady()]);
  const readyMs = performance.now() - startedAt;
  const browser = await chromium.connectOverCDP(address);
  const standins = await readStandinsFile(folder);
  if (!standins) throw new Error("the program runs without its stand-ins");
  return {
    profile: folder,
    shell,
    browser,
    mainWindow: await pageNamed(browser, firstPage ?? "index.html"),
    control: openControl(standins.control),
    readyMs,
    output: () => output,
    quit: async () => {
      await browser.close();
      shell.kill("SIGTERM");
      return exited;
    },
  };
}

const browserProfile = (profile: string, partition = "default"): string => join(profile, "sessions", profileNameOf(partition));

/** The browser process of a partition; without a name that of the page with a code to scan. */
export const browserOf = async (profile: string, partition = codePartition): Promise<Browser> =>
  chromium.connectOverCDP(await readDebugAddress(browserProfile(profile, partition), readyLimitMs));

/** Waits for the own page of that file name. */
export async function pageNamed(browser: Browser, file: string): Promise<Page> {
  const until = performance.now() + readyLimitMs;
  while (performance.now() < until) {
    const page = browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => new URL(one.url()).pathname === `/${file}`);
    if (page) return page;
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
  throw new Error(`no window shows ${file}`);
}

const readProcess = (pid: number, file: "cmdline" | "environ"): Promise<string> =>
  readFile(`/proc/${pid}/${file}`, "utf8").catch(() => "");

type Reply<M extends keyof Calls> = { readonly head: { readonly ret: number }; readonly body: Awaited<ReturnType<Calls[M]>> };

/** Calls the local service as the page itself does. */
export async function invokeFrom<M extends keyof Calls>(page: Page, method: M, ...args: Parameters<Calls[M]>): Promise<Reply<M>> {
  const reply = await page.evaluate(
    async ([name, params]) => {
      const { desktop } = globalThis as any;
      const { NODE_SVR_PORT: port } = await desktop.getGlobal("BaseController").getConfig();
      const token = String(desktop.getGlobal("httpIpcToken"));
      const body = new URLSearchParams({ method: name, params, httpIpcToken: token, requestTime: String(Date.now()) });
      const answer = await fetch(`http://127.0.0.1:${port}/invoke`, { method: "POST", body });
      return answer.json() as Promise<Reply<M> & { readonly isPacked?: boolean }>;
    },
    [method, JSON.stringify(args)] as const,
  );
  return reply.isPacked ? { ...reply, body: unpackAnswer(reply.body) as typeof reply.body } : reply;
}

/** Every process that has the profile in its command line or environment: shell, local service, browsers, stand-ins. */
export async function processesOf(profile: string): Promise<number[]> {
  const pids = (await readdir("/proc")).map(Number).filter((pid) => pid > 0 && pid !== process.pid);
  // Some give themselves a title, which takes the place of one or the other.
  const named = await Promise.all(
    pids.map(async (pid) => {
      const texts = await Promise.all([readProcess(pid, "cmdline"), readProcess(pid, "environ")]);
      return texts.some((text) => text.includes(profile)) ? pid : 0;
    }),
  );
  return named.filter((pid) => pid > 0);
}

/** The local service, by its title. */
export async function serviceOf(profile: string): Promise<number> {
  for (const pid of await processesOf(profile)) if ((await readProcess(pid, "cmdline")).startsWith("Nimbra Node")) return pid;
  throw new Error("no local service runs");
}

/** One that goes may take others along before their turn. */
export function endAll(pids: readonly number[], signal: NodeJS.Signals = "SIGKILL"): void {
  for (const pid of pids) {
    try {
      process.kill(pid, signal);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ESRCH") throw error;
    }
  }
}

/** Waits until nothing of the profile runs any more; answers what is left after the limit. */
export async function leftProcesses(profile: string, limitMs = 30_000): Promise<number[]> {
  const until = performance.now() + limitMs;
  let left = await processesOf(profile);
  while (left.length > 0 && performance.now() < until) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    left = await processesOf(profile);
  }
  return left;
}

/** What is written and not sent yet, as it would be found after a sudden end. */
export const keptTexts = (page: Page): Promise<string> =>
  page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const opening = (globalThis as any).indexedDB.open("keptTexts");
        opening.onupgradeneeded = () => opening.transaction.abort(); // the page has not made it yet
        opening.onerror = () => resolve("");
        opening.onsuccess = () => {
          const store = opening.result;
          const reading = store.transaction("texts").objectStore("texts").getAll();
          reading.onsuccess = () => resolve(JSON.stringify(reading.result));
          store.close();
        };
      }),
  );

/** Starts the program for one test: its log and a picture are kept when the test fails, and nothing of it stays behind. */
export async function startForTest(context: TestContext, options: NimbraOptions = {}): Promise<Nimbra> {
  const nimbra = await startNimbra(options);
  context.onTestFinished(async () => {
    if (context.task.result?.state === "fail") await keepTraces(nimbra, context.task.name); // later nothing is left
    if (nimbra.shell.exitCode === null && nimbra.shell.signalCode === null) await nimbra.quit();
    endAll(await leftProcesses(nimbra.profile, 5_000));
    await leftProcesses(nimbra.profile, 5_000); // whoever still writes would keep the folder
    if (!options.profile) await rm(nimbra.profile, { recursive: true, force: true });
  });
  return nimbra;
}

async function keepTraces(nimbra: Nimbra, testName: string): Promise<void> {
  const place = `../failed/${testName.replaceAll(/\W+/g, "-")}/${basename(nimbra.profile)}`; // a test may start several
  const folder = fileURLToPath(new URL(place, entryFile("_")));
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "output.txt"), nimbra.output());
  const logs = join(nimbra.profile, "NimbraLocalLog");
  if (existsSync(logs)) await cp(logs, join(folder, "log"), { recursive: true });
  await nimbra.mainWindow.screenshot({ path: join(folder, "main-window.png"), timeout: 5_000 }).catch(() => {}); // it may be gone
  console.error(`traces of the failed run: ${folder}`);
}
