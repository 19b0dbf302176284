import { setTimeout as sleep } from "node:timers/promises";
import { startBareDesktop } from "./bareDesktop";

/** Prints how many ms a window takes from the wish to the loaded page, when others are open already. */
const desktop = await startBareDesktop(process.argv[2] ?? "");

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
