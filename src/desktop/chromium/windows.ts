/*
 * Builds each window from a browser page and a surface, which is an X window or, without a
 * display, a headless one. The window list calls build, which returns at once while the page is
 * still being opened. Changes to a window then go from the list to its page, the display's active
 * window goes to the list as the focus, and a blocked page's question comes in with a key that
 * leads back to that page. Destroyed pages drop out of both collections, so these lookups find
 * only windows that still exist.
 */
import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { PageFacts } from "@/common/contract/pageBridge";
import { entryFile } from "@/common/entryFile";
import type { Preparer } from "@/desktop/chromium/browserProcess";
import { HeadlessSurface } from "@/desktop/chromium/headlessSurface";
import { ownOrigin } from "@/common/ownOrigin";
import type { IconPixels } from "@/desktop/chromium/iconPixels";
import { ChromiumPage } from "@/desktop/chromium/page";
import type { PageServices } from "@/desktop/chromium/pageLink";
import type { OpenedPage, PageOpener } from "@/desktop/chromium/pageOpener";
import { hearUser } from "@/desktop/chromium/userActs";
import type { WebViews } from "@/desktop/chromium/webView";
import type { XDisplay } from "@/desktop/chromium/x11";
import { XSurface } from "@/desktop/chromium/xSurface";
import type { PublishedEntry } from "@/desktop/desktopPublished";
import type { Surface } from "@/desktop/desktopWindow";
import { DesktopWindows } from "@/desktop/desktopWindows";
import type { PageStart } from "@/desktop/page/messages";
import type { Rect, WindowOptions } from "@/desktop/types";

type WindowParts = {
  readonly opener: PageOpener;
  /** Nothing in headless runs. */
  readonly display: XDisplay | undefined;
  /** The program's own. */
  readonly icon: string;
  readonly icons: IconPixels;
  readonly workArea: () => Rect;
  readonly hasPage: (file: string) => boolean;
  readonly services: Omit<PageServices, "windows">;
  readonly facts: Omit<PageFacts, "pageId">;
  readonly download: (partition: string | undefined, url: string) => void;
  readonly webViewsIn: (partition: string, opened: Promise<OpenedPage>, press: PageServices["press"]) => WebViews;
};

/** Opens the windows that the shell asks for, and finds them again when a page or the display speaks of them. */
export class ChromiumWindows {
  readonly list: DesktopWindows;
  /**
   * Filed under the random key that each page is given at its start, not under the window's
   * number.
   */
  private readonly pages = new Map<string, ChromiumPage>();
  private readonly surfaces = new Set<XSurface>();
  private readonly bridge = readFileSync(entryFile("pageBridge"), "utf8");

  constructor(private readonly parts: WindowParts) {
    this.list = new DesktopWindows((id, options) => this.build(id, options), parts.workArea, parts.hasPage);
    this.list.on("changed", (window) => (window.page as ChromiumPage).link.tellWindow());
    parts.display?.on("active", (xWindow) => {
      // A window of another program matches no surface, and the list is then told undefined.
      const surface = [...this.surfaces].find((candidate) => candidate.is(xWindow));
      this.list.focusOn(surface?.window);
    });
  }

  /**
   * Field initialisers run in the order they are written, and script() reads the bridge, so this
   * has to stay below that field.
   */
  readonly prepareHearing: Preparer = hearUser(this.script(undefined, ""));

  /** Frames of other pages get the part of the bridge that keeps browser habits away. */
  readonly prepareFrame: Preparer = (frame) =>
    frame.info.type === "iframe"
      ? [frame.send("Page.addScriptToEvaluateOnNewDocument", { source: this.script(undefined, "") })]
      : [];

  /** Whether the window on the display is one of these. */
  owns(xWindow: number): boolean {
    return [...this.surfaces].some((surface) => surface.is(xWindow));
  }

  tellPublished(entry: PublishedEntry): void {
    for (const page of this.pages.values()) page.link.tellPublished(entry);
  }

  /** The answer to a page that blocks. The first line is the key that the page was given. */
  async answerBlocked(body: string): Promise<string> {
    // A key is 16 random bytes in base64url, 22 characters long, so the line break stands at index
    // 22 and the question begins at 23.
    const end = body.indexOf("\n");
    const page = this.pages.get(body.slice(0, end));
    if (!page) throw new Error("an unknown page asks");
    return page.link.answer(body.slice(end + 1));
  }

  private build(id: number, options: WindowOptions): { page: ChromiumPage; surface: Surface } {
    const { display, icon, icons, services, download, webViewsIn } = this.parts;
    const key = randomBytes(16).toString("base64url");
    // Not awaited: page, views and surface all take the promise. The page is filed under its key
    // in the same turn, before a question with that key can come in.
    const opened = this.open(id, key, options);
    const views =
      options.webViewPartition === undefined ? undefined : webViewsIn(options.webViewPartition, opened, services.press);
    const startDownload = (url: string): void => download(options.partition, url);
    const page = new ChromiumPage(id, opened, { ...services, windows: this.list }, startDownload, views);
    this.pages.set(key, page);
    page.on("destroyed", () => this.pages.delete(key));
    if (!display) return { page, surface: new HeadlessSurface(() => this.list, page) };
    const owner = [...this.surfaces].find(({ window }) => window === options.owner);
    const surface = new XSurface(
      display,
      icons,
      page,
      { hasFrame: options.frame ?? false, isListed: options.listed ?? true, owner },
      icon,
      opened,
    );
    this.surfaces.add(surface);
    page.on("destroyed", () => this.surfaces.delete(surface));
    return { page, surface };
  }

  private async open(id: number, key: string, options: WindowOptions): Promise<OpenedPage> {
    const { opener, facts } = this.parts;
    const { startScript, frame = false } = options;
    // A window that holds views opens in their partition, because its frames live in the same
    // browser session as the page around them.
    const partition = options.webViewPartition ?? options.partition;
    const ownScript = startScript ? await readFile(startScript, "utf8") : "";
    const start: PageStart = { facts: { ...facts, pageId: id }, ownOrigin, key, isFrameless: !frame };
    return opener.open(partition, async ({ target, process }) => {
      const source = this.script(start, ownScript);
      await Promise.all([
        options.background && target.send("Emulation.setDefaultBackgroundColorOverride", { color: rgba(options.background) }),
        target.send("Page.addScriptToEvaluateOnNewDocument", { source }),
        process.prepared,
      ]);
    });
  }

  /**
   * The bridge runs first, and the start script after it in the same function, only if the bridge
   * has put desktop on pageStart; the start value itself brings none. Without a start value the
   * text ends in a call with undefined, so ownScript has to be empty then, or reading
   * pageStart.desktop would throw. The line breaks keep a line comment at the end of either script
   * from swallowing the brackets.
   */
  private script(start: PageStart | undefined, ownScript: string): string {
    const behind = ownScript && `if (pageStart.desktop) ((desktop) => {\n${ownScript}\n})(pageStart.desktop);`;
    return `((pageStart) => {\n${this.bridge}\n${behind}\n})(${JSON.stringify(start)})`;
  }
}

/** "#F2F3F5" as the browser wants it. */
function rgba(colour: string): { r: number; g: number; b: number } {
  // Needs all six digits: "#F2F3F5" gives 242, 243 and 245, while "#FFF" would be read as 0, 15
  // and 255.
  const value = Number.parseInt(colour.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}
