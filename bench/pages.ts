/*
 * Opens a small window of the program again and again, each time followed by an empty page in a
 * plain browser, and compares the medians. A script put into the program's pages beforehand notes
 * when the text appears, and the window that asks for the opening notes the wish, both in
 * milliseconds since the epoch. The size of the window's scripts is read along the way. The build
 * of all pages is timed last, after both browsers have been closed.
 */
import { execFile } from "node:child_process";
import { rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { chromium, type Browser } from "playwright-core";
import { newProfile, pageNamed, startNimbra, type Nimbra } from "../tests/nimbra";
import { median, type Figure } from "./figure";

const windowCount = 9;
const mostTries = 50;
const smallWindow = "crashed.html";

/** What a small window costs beside an empty page of the browser alone, and how long all pages take to build. */
export async function* measurePages(): AsyncGenerator<Figure> {
  const profile = await newProfile();
  const nimbra = await startNimbra({ profile });
  const bare = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    // Has to come before the first window is opened, since such a script runs in pages that load
    // after it was added.
    await nimbra.browser.contexts()[0]?.addInitScript(noteTexts);
    const opened: SmallWindow[] = [];
    const empty: number[] = [];
    // A try without a time is repeated, so there may be more tries than windows. Should the
    // fiftieth give nothing either, the group fails instead of going on for ever.
    for (let tries = 1; opened.length < windowCount; tries++) {
      const window = await openSmallWindow(nimbra, `small ${tries}`);
      if (window) opened.push(window);
      else if (tries === mostTries) throw new Error("no window could be measured");
      // Also measured when the try gave no window; the median of the empty pages may thus rest on
      // more values.
      empty.push(await openEmptyPage(bare));
      await sleep(300); // nobody opens windows in a burst
    }
    const textsMs = median(opened.map(({ textsAfterMs }) => textsAfterMs));
    const emptyMs = median(empty);
    yield { name: "small window from the wish to its texts, median", value: textsMs, unit: "ms" };
    yield { name: "empty page of the browser alone, median", value: emptyMs, unit: "ms" };
    yield { name: "the one against the other", value: textsMs / emptyMs, unit: "times", most: 1.5 };
    yield {
      name: "script of a small window, texts apart",
      value: (opened[0]?.scriptBytes ?? Number.NaN) / 1000,
      unit: "KB",
      most: 200,
    };
  } finally {
    await bare.close();
    await nimbra.quit();
    await rm(profile, { recursive: true, force: true });
  }
  // Stands after the clean-up so that the build does not share the machine with the program and
  // the browser.
  yield { name: "build of all pages", value: await buildPages(), unit: "ms" };
}

type SmallWindow = { readonly textsAfterMs: number; readonly scriptBytes: number };

/** Runs before the page's own scripts. A hidden window paints late: what counts is when the text is in the page. */
const noteTexts = `new MutationObserver((_, observer) => {
  if (!document.querySelector("[role=alert]")?.textContent) return;
  observer.disconnect();
  globalThis.textsAt = performance.timeOrigin + performance.now();
}).observe(document, { childList: true, characterData: true, subtree: true })`;

/** Nothing when the page was quicker than the debugger, as on a busy machine. */
async function openSmallWindow({ browser, mainWindow }: Nimbra, id: string): Promise<SmallWindow | undefined> {
  const wishedAt = await mainWindow.evaluate(
    async ([file, options]) => {
      // Read before the call and inside the window, so that neither the way there nor the answer
      // is counted.
      const at = performance.timeOrigin + performance.now();
      await (globalThis as any).desktop.getGlobal("mainProcessModule").windowManager.openWindow(file, options);
      return at;
    },
    [smallWindow, { id, width: 460, height: 320 }] as const,
  );
  const page = await pageNamed(browser, smallWindow);
  await page.getByRole("alert").waitFor();
  const textsAt = await page.evaluate<number | undefined>("globalThis.textsAt");
  // decodedBodySize is the size after unpacking, so the sum does not depend on how the scripts
  // were compressed on their way.
  const scriptBytes = await page.evaluate<number>(`performance.getEntriesByType("resource")
    .filter(({ name }) => name.endsWith(".js"))
    .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)`);
  await page.close();
  // With a wish at 5,000 and the text noted at 5,180, the window took 180 ms. The waits above only
  // make sure that the text is there; they are not part of the time.
  return textsAt === undefined ? undefined : { textsAfterMs: textsAt - wishedAt, scriptBytes };
}

async function openEmptyPage(browser: Browser): Promise<number> {
  const wishedAt = performance.now();
  const page = await browser.newPage();
  const tookMs = performance.now() - wishedAt;
  await page.close();
  return tookMs;
}

async function buildPages(): Promise<number> {
  // Serves here as an empty folder for the output, so that the build does not touch the one in
  // use.
  const folder = await newProfile();
  try {
    const startedAt = performance.now();
    // Rejects when the command ends with an error, so a failed build gives no figure.
    await promisify(execFile)("npx", ["vite", "build", "--outDir", folder, "--emptyOutDir"]);
    return performance.now() - startedAt;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
