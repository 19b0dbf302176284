/*
 * Builds a complete desktop in a fresh temporary folder and takes it down again. `start` writes
 * the files first, since the desktop is given their paths, and only then creates it; faults it
 * reports gather in `faults` for the tests to check at their end. `close` must come last, as it
 * removes the folder.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { readUpdateService } from "@/common/updateService";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type ChromiumDesktop, createDesktop } from "@/desktop/chromium/index";
import { ownOrigin } from "@/common/ownOrigin";

export const testPage = `${ownOrigin}/test.html`;

/** A whole desktop for tests, with its files in a folder of its own. One page serves as all that it needs. */
export class TestDesktop {
  readonly faults: unknown[] = [];

  /**
   * Private because the files and the desktop have to be made asynchronously first; `start` is the
   * way in.
   */
  private constructor(
    readonly folder: string,
    readonly desktop: ChromiumDesktop,
  ) {}

  static async start(html: string, display?: string): Promise<TestDesktop> {
    const folder = await mkdtemp(join(tmpdir(), "nb-desktop-"));
    // The same html is written as `pages/test/test.html` and `pages/crashed/crashed.html`.
    for (const name of ["test", "crashed"]) {
      await mkdir(join(folder, "pages", name), { recursive: true });
      await writeFile(join(folder, "pages", name, `${name}.html`), html);
    }
    // A single flat colour, #123456, which the tray test searches for on the screen as 0x123456.
    await writeFile(
      join(folder, "icon.svg"),
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path fill="#123456" d="M0 0h1v1H0z"/></svg>',
    );
    const name = "nimbra-test";
    const paths = {
      userData: join(folder, "profile"),
      temp: folder,
      exe: "",
      documents: folder,
      downloads: folder,
      desktop: folder,
    };
    const app = {
      name,
      version: "1.2.3",
      appPath: folder,
      isPackaged: true,
      isDevRun: false,
      locale: "zh-CN",
      args: [],
      command: [],
    };
    const desktop = await createDesktop({
      app: { ...app, paths },
      versionCode: "7",
      display,
      debugPages: false,
      icon: join(folder, "icon.svg"),
      pagesFolder: folder,
      outsideSchemes: new Set(),
      heldChannels: ["held"],
      mayChangeDesktop: false,
      updates: readUpdateService(),
      reportFault: (error) => test.faults.push(error),
    });
    const test = new TestDesktop(folder, desktop);
    await desktop.app.takeSingleInstanceLock();
    return test;
  }

  /** Between tests: one that has failed leaves its windows, and they are in the way of the next. */
  closeWindows(): void {
    for (const window of this.desktop.windows.all()) window.destroy();
  }

  async close(): Promise<void> {
    await this.desktop.end();
    // Only after the desktop has ended, as its profile lies in this folder too.
    await rm(this.folder, { recursive: true, force: true });
  }
}
