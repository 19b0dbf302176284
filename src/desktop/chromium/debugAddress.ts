import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** Where a browser process notes the port that it has opened to debuggers. */
export const portFileIn = (browserProfile: string): string => join(browserProfile, "DevToolsActivePort");

/** Where a debugger finds the pages of that process; it may only just be starting. */
export async function readDebugAddress(browserProfile: string, limitMs = 5_000): Promise<string> {
  const until = performance.now() + limitMs;
  while (performance.now() < until) {
    const [port, path] = (await readFile(portFileIn(browserProfile), "utf8").catch(() => "")).split("\n");
    if (port && path) return `ws://127.0.0.1:${port}${path}`;
    await sleep(20);
  }
  throw new Error("the browser has opened no debugging port");
}
