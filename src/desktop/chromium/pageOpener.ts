import type { BrowserProcess } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import { defaultPartition } from "@/desktop/chromium/sessions";
import type { XDisplay } from "@/desktop/chromium/x11";

/** An empty page in a hidden window of its own. */
export type OpenedPage = {
  readonly process: BrowserProcess;
  readonly target: Target;
  /** Nothing without a display. */
  readonly xWindow: number | undefined;
};

const limitMs = 15_000;
const refillAfterMs = 300;
/** Popups of the hidden first page have no browser controls; without an opener each has a renderer of its own. */
const openPopup = "void window.open('about:blank', '_blank', 'popup,noopener,width=400,height=300')";

/**
 * Opens browser windows one at a time, over all processes: only their order tells which window on the screen belongs to which
 * page. The start of a process opens one too.
 */
export class PageOpener {
  private turn: Promise<unknown> = Promise.resolve();
  private awaited: { readonly process: BrowserProcess; take(page: Target): void } | undefined;
  private spare: Promise<OpenedPage | undefined> | undefined;
  private refilling: NodeJS.Timeout | undefined;
  private scale: Promise<number> | undefined;
  private isClosed = false;

  constructor(
    private readonly display: XDisplay | undefined,
    private readonly processOf: (partition: string) => Promise<BrowserProcess>,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  async startProcess(start: () => Promise<BrowserProcess>, partition: string): Promise<BrowserProcess> {
    const process = await this.inTurn(async (xWindow) => {
      const process = await start();
      process.onPage((page) => this.receive(process, page));
      if (this.display) this.scale = process.anchor.run<number>("devicePixelRatio");
      this.scale?.catch(() => {}); // a page that can't be asked can't open a window either
      await xWindow;
      return process;
    });
    if (partition === defaultPartition) this.refill(process); // a window is wanted soon
    return process;
  }

  /** Only the default session keeps a spare page ready. */
  async open(partition: string = defaultPartition): Promise<OpenedPage> {
    const process = await this.processOf(partition);
    if (partition !== defaultPartition) return this.make(process);
    const taken = this.spare;
    this.spare = undefined;
    clearTimeout(this.refilling);
    const spare = await taken;
    const page = spare && !spare.target.isDetached() ? spare : await this.make(process);
    this.refilling = setTimeout(() => this.refill(process), refillAfterMs);
    return page;
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.refilling);
  }

  private refill(process: BrowserProcess): void {
    if (this.isClosed || process.isGone) return;
    this.spare ??= this.make(process).catch((error: unknown) => {
      if (!this.isClosed) this.reportFault(error);
      return undefined;
    });
  }

  private make(process: BrowserProcess): Promise<OpenedPage> {
    return this.inTurn(async (xWindow) => {
      const page = new Promise<Target>((resolve) => (this.awaited = { process, take: resolve }));
      await process.anchor.run(openPopup, { userGesture: true }); // without a gesture the popup is refused silently
      const opened = { process, target: await page, xWindow: await xWindow };
      if (this.display && this.scale) this.display.scale = await this.scale;
      return opened;
    });
  }

  private receive(process: BrowserProcess, page: Target): void {
    const { awaited } = this;
    if (awaited?.process === process && page.info.openerId === process.anchor.info.targetId) {
      this.awaited = undefined;
      awaited.take(page);
    } else if (!page.info.url.startsWith("devtools://")) {
      // Nobody asked for it: a browser shortcut, or a page that got past its bridge.
      process.browser.send("Target.closeTarget", { targetId: page.info.targetId }).catch(() => {});
    }
  }

  private inTurn<T>(open: (xWindow: Promise<number | undefined>) => Promise<T>): Promise<T> {
    const result = this.turn.then(async () => {
      const claim = this.display?.claimNext();
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<never>((_resolve, reject) => {
        timer = setTimeout(() => reject(new Error(`no browser window after ${limitMs} ms`)), limitMs);
      });
      try {
        return await Promise.race([open(claim?.window ?? Promise.resolve(undefined)), late]);
      } finally {
        clearTimeout(timer);
        claim?.drop();
        this.awaited = undefined;
      }
    });
    this.turn = result.catch(() => {});
    return result;
  }
}
