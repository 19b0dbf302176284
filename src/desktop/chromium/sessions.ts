import { join } from "node:path";
import type { Undo } from "@/common/cleanup";
import { BrowserProcess, type Preparer } from "@/desktop/chromium/browserProcess";
import { type BlockingCall, OwnPages, ownOrigin } from "@/desktop/chromium/ownPages";

export type SessionsOptions = {
  /** One profile folder a partition is kept below it. */
  readonly profilesFolder: string;
  readonly headless: boolean;
  readonly display: string | undefined;
  /** Chromium: a full path or a name on PATH. */
  readonly program: string;
  /** Opens a debugging port on the default session's process. */
  readonly debugPages: boolean;
  readonly windowClass: string;
  /** The built pages. */
  readonly pagesFolder: string;
  /** Own pages may show the pictures below these folders. Asked at each request: they change with the account. */
  readonly localFolders: () => readonly string[];
  /** Leads a host to another address; for tests. */
  readonly resolveHost?: (host: string, port: number) => { readonly host: string; readonly port: number };
  readonly reportFault: (error: unknown) => void;
  /** Puts the start of a process in line with the opening of windows. */
  readonly startProcess: (start: () => Promise<BrowserProcess>) => Promise<BrowserProcess>;
};

export const defaultPartition = "default";

/** One browser process and profile for each partition, started when first needed. */
export class ChromiumSessions {
  private readonly processes = new Map<string, Promise<BrowserProcess>>();
  private readonly preparers: Preparer[] = [];
  private readonly ownPages: OwnPages;
  private readonly ownPagesPort: Promise<number>;

  constructor(private readonly options: SessionsOptions) {
    this.ownPages = new OwnPages(options.pagesFolder, options.reportFault);
    this.ownPagesPort = this.ownPages.listen();
  }

  /** Holds for every page, frame and worker that starts later, whatever its partition. */
  addPreparer(preparer: Preparer): Undo {
    this.preparers.push(preparer);
    return () => this.preparers.splice(this.preparers.indexOf(preparer), 1);
  }

  /** Answers what a page asks at "/_sync" while it blocks. */
  onBlockingCall(handler: BlockingCall): void {
    this.ownPages.blockingCall = handler;
  }

  /** Started at the first call; a process that has gone is started anew at the next one. */
  process(partition: string = defaultPartition): Promise<BrowserProcess> {
    const known = this.processes.get(partition);
    if (known) return known;
    const started = this.start(partition);
    this.processes.set(partition, started);
    const forget = (): void => {
      if (this.processes.get(partition) === started) this.processes.delete(partition);
    };
    started.then((process) => process.onGone(forget), forget);
    return started;
  }

  async close(): Promise<void> {
    await Promise.allSettled([...this.processes.values()].map(async (process) => (await process).close()));
    this.ownPages.close();
  }

  private async start(partition: string): Promise<BrowserProcess> {
    const { profilesFolder, debugPages, reportFault } = this.options;
    const ownPagesPort = await this.ownPagesPort;
    const process = await this.options.startProcess(() =>
      BrowserProcess.start(
        {
          ...this.options,
          profile: join(profilesFolder, encodeURIComponent(partition)),
          debugPages: debugPages && partition === defaultPartition,
          ownPagesPort,
          relayPort: 9,
          relayKeyHash: "",
        },
        this.preparers,
        reportFault,
      ),
    );
    const guard = { ...this.ownPages.guard, url: ownOrigin, httpOnly: true, sameSite: "Strict" } as const;
    await process.anchor.send("Network.setCookie", guard);
    return process;
  }
}
