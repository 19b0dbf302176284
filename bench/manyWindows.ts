import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { BaseWindowController } from "@/main/windows/BaseWindowController";
import { createEventCenter } from "@/main/lib/shellEvents";
import { startBareDesktop } from "./bareDesktop";

/** Prints by how many MB this process has grown after as many windows as the second argument says were opened and closed. */
const [profile = "", count] = process.argv.slice(2);
const desktop = await startBareDesktop(profile);
const windows = new BaseWindowController("bench", desktop, createEventCenter());

setFlagsFromString("--expose-gc");
const collect = runInNewContext("gc") as () => void;
function residentMegabytes(): number {
  collect();
  return process.memoryUsage.rss() / 1024 ** 2;
}

async function openAndClose(times: number): Promise<void> {
  for (let n = 0; n < times; n++) {
    await new Promise<void>((resolve) => {
      const hooks = { handleLoad: () => window?.close(), handleClosed: () => resolve() };
      const window = windows.openWindow("systemDialog.html", { id: `window ${n}`, show: false }, hooks);
    });
  }
}

windows.openWindow("systemDialog.html", { id: "main", show: false }); // as the main window: the program is never without one
await openAndClose(20); // what is made once is no growth
const before = residentMegabytes();
await openAndClose(Number(count));
process.stdout.write(String(residentMegabytes() - before));
desktop.app.quit();
