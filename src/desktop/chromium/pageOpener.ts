import type { BrowserProcess } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import type { WindowClaim } from "@/desktop/chromium/newWindows";
import { defaultPartition, type StartProcess } from "@/desktop/chromium/sessions";
import type { XDisplay } from "@/desktop/chromium/x11";

/** An empty page in a hidden window of its own. */
export type OpenedPage = {
  readonly process: BrowserProcess;
  readonly target: Target;
  /** Nothing without a display. */
  readonly xWindow: number | undefined;
};

/** A machine that has just started, and starts much else, may take long. */
const limitMs = 60_000;
const refillAfterMs = 300;
const lentForMs = 2_000;
const mostTries = 5;
/** Popups of the hidden first page have no browser controls; without an opener each has a renderer of its own. */
const openPopup = "void window.open('about:blank', '_blank', 'popup,noopener,width=400,height=300')";

/**
 * Opens browser windows one at a time, over all processes: only their order tells which window on the screen belongs to which
 * page. The start of a process opens one too.
 */
export class PageOpener {
  private turn: Promise<unknown> = Promise.resolve();
  private awaited: { readonly opener: Target; take(page: Target): void } | undefined;
  private spare: Promise<OpenedPage | undefined> | undefined;
  private refilling: NodeJS.Timeout | undefined;
  private isClosed = false;

  constructor(
    private readonly display: XDisplay | undefined,
    private readonly processOf: (partition: string) => Promise<BrowserProcess>,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  async startProcess(start: StartProcess, partition: string): Promise<BrowserProcess> {
    const first = await this.inTurn(async (claim) => {
      const process = await start((pid) => claim?.belongsTo(pid));
      process.onPage((page) => this.receive(process, page));
      if (this.display) this.display.scale = await process.anchor.run<number>("devicePixelRatio");
      return { process, target: process.anchor, xWindow: await claim?.window };
    });
    if (partition === defaultPartition) this.lend(first);
    return first.process;
  }

  /** `prepare` tells the page what it needs before its first document. */
  async open(partition: string | undefined, prepare: (page: OpenedPage) => Promise<unknown>): Promise<OpenedPage> {
    for (let triesLeft = mostTries; ;) {
      const page = await this.take(partition);
      try {
        await unlessCrashed(page.target, prepare(page));
        return page;
      } catch (error) {
        if (--triesLeft === 0 || !page.target.isCrashed()) throw error;
        void this.discard(page); // nobody knows what it would remember
      }
    }
  }

  /** Only the default session keeps a spare page ready. */
  private async take(partition: string = defaultPartition): Promise<OpenedPage> {
    const process = await this.processOf(partition);
    if (partition !== defaultPartition) return this.makeLater(process);
    const taken = this.spare;
    this.spare = undefined;
    clearTimeout(this.refilling);
    const spare = await taken;
    const page = spare && !spare.target.isDetached() ? spare : await this.makeLater(process);
    await page.target.revive(); // the spare one may have crashed unseen, and would never answer
    this.refilling = setTimeout(() => this.refill(process), refillAfterMs);
    return page;
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.refilling);
  }

  private async discard({ process, target }: OpenedPage): Promise<void> {
    await process.lastingAnchor(); // it may stand in for it, and the browser ends with its last window
    await process.browser.send("Target.closeTarget", { targetId: target.info.targetId }).catch(() => {});
  }

  /** The browser's first page serves as the first window: nobody waits for a second one while the program starts. */
  private lend(first: OpenedPage): void {
    const { process, target } = first;
    const replaceAnchor = process.lendAnchor();
    this.spare = Promise.resolve(first);
    let isReplaced = false;
    const replace = (): void => {
      if (isReplaced || this.isClosed) return;
      isReplaced = true;
      void this.unlessEnding(process, this.insist(process, target)).then((page) => page && replaceAnchor(page.target));
    };
    // Opening a window holds up the page that does it, so it has its own first look before.
    target.once("Page.frameNavigated", () => target.once("Page.loadEventFired", replace));
    setTimeout(replace, lentForMs).unref();
  }

  /** The page may go to its address in the middle of it, or crash, and forget what it was asked. */
  private async insist(process: BrowserProcess, anchor: Target): Promise<OpenedPage> {
    for (let triesLeft = mostTries; ;) {
      try {
        return await this.make(process, anchor);
      } catch (error) {
        if (--triesLeft === 0 || anchor.isDetached()) throw error;
      }
    }
  }

  private refill(process: BrowserProcess): void {
    if (this.isClosed || process.isGone) return;
    this.spare ??= this.unlessEnding(process, this.makeLater(process));
  }

  /** Nothing when the browser has ended meanwhile, or its first page, which can be revived. */
  private async unlessEnding(process: BrowserProcess, page: Promise<OpenedPage>): Promise<OpenedPage | undefined> {
    try {
      return await page;
    } catch (error) {
      const { anchor } = process;
      // The browser may refuse what was asked before it tells of the crash.
      const hasCrashed = anchor.isCrashed() || String(error).includes("Target crashed");
      if (!this.isClosed && !anchor.isDetached() && !hasCrashed) this.reportFault(error);
      return undefined;
    }
  }

  /** A lent first page is on its way to another address, and may close: what it should open meanwhile would be lost. */
  private async makeLater(process: BrowserProcess): Promise<OpenedPage> {
    return this.insist(process, await process.lastingAnchor());
  }

  private make(process: BrowserProcess, anchor: Target): Promise<OpenedPage> {
    return this.inTurn(async (claim) => {
      claim?.belongsTo(process.pid);
      await anchor.revive(); // a system without memory ends hidden pages first
      return unlessCrashed(anchor, this.openWindow(process, anchor, claim));
    });
  }

  private async openWindow(process: BrowserProcess, anchor: Target, claim: WindowClaim | undefined): Promise<OpenedPage> {
    const page = new Promise<Target>((resolve) => (this.awaited = { opener: anchor, take: resolve }));
    // In a world of its own, since a page's `window.open` asks the shell. Without a name each window would leave another one.
    const { executionContextId } = await anchor.send("Page.createIsolatedWorld", {
      frameId: anchor.info.targetId,
      worldName: "opener",
    });
    // Without a gesture the popup is refused silently.
    await anchor.run(openPopup, { userGesture: true, contextId: executionContextId });
    const target = await page;
    if (target.isDetached()) throw new Error("the new page has crashed");
    return { process, target, xWindow: await claim?.window };
  }

  private receive(process: BrowserProcess, page: Target): void {
    const { awaited } = this;
    if (awaited && page.info.openerId === awaited.opener.info.targetId) {
      this.awaited = undefined;
      awaited.take(page);
    } else if (!page.info.url.startsWith("devtools://")) {
      // Nobody asked for it: a browser shortcut, or a page that got past its bridge.
      process.browser.send("Target.closeTarget", { targetId: page.info.targetId }).catch(() => {});
    }
  }

  private inTurn<T>(open: (claim: WindowClaim | undefined) => Promise<T>): Promise<T> {
    const result = this.turn.then(async () => {
      const claim = this.display?.claimNext();
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<never>((_resolve, reject) => {
        timer = setTimeout(() => reject(new Error(`no browser window after ${limitMs} ms`)), limitMs);
      });
      try {
        return await Promise.race([open(claim), late]);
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

/** What a page has begun may never end after that. */
function unlessCrashed<Result>(page: Target, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const undo = page.once("Inspector.targetCrashed", () => reject(new Error("the page has crashed")));
    work.then(resolve, reject).finally(undo);
  });
}
