import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import { createDesktop } from "@/desktop/chromium";

/** Prints how many ms a window takes from the wish to the loaded page, when others are open already. */
const profile = process.argv[2] ?? "";
const desktop = await createDesktop({
  app: {
    name: "Nimbra",
    version: "0",
    appPath: profile,
    isPackaged: false,
    isDevRun: true,
    locale: "zh-CN",
    paths: { userData: profile, temp: profile, exe: profile, documents: profile, downloads: profile, desktop: profile },
    args: [],
    command: [],
  },
  versionCode: "0",
  display: undefined,
  debugPages: false,
  icon: fileURLToPath(new URL("../pages/nimbra.svg", entryFile("_"))),
  pagesFolder: fileURLToPath(new URL("../pages", entryFile("_"))),
  localFolders: () => [],
  outsideSchemes: new Set(),
  heldChannels: [],
  mayChangeDesktop: false,
  reportFault: console.error,
});
await desktop.app.takeSingleInstanceLock();
await desktop.app.whenReady();

async function open(): Promise<number> {
  const startedAt = performance.now();
  const { page } = desktop.windows.create({ width: 800, height: 600 });
  const isLoaded = new Promise<void>((resolve) => void page.on("finishLoad", resolve));
  await page.load("http://nimbra.localhost/systemDialog.html");
  await isLoaded;
  return performance.now() - startedAt;
}

const times: number[] = [];
for (let n = 0; n < 6; n += 1) {
  times.push(await open());
  await sleep(600); // nobody opens windows in a burst
}
const [median] = times
  .slice(1)
  .toSorted((a, b) => a - b)
  .slice(2);
console.log(median);
desktop.app.quit();
