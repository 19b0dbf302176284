import { setTimeout as sleep } from "node:timers/promises";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { Machine } from "@/desktop/system/machine";
import type { InstanceLock } from "@/desktop/system/profileLock";
import type { App, AppEvents, PathName } from "@/desktop/types";

/** What the application needs of the layer around it. */
interface ApplicationHost {
  /** Closes every window for good: `close` and `closed` are reported, but nobody can refuse. */
  closeWindows(): Promise<void>;
  /** Light colours for every page there is and will be. */
  forceLightTheme(): void;
  /** Ends what the layer has started, such as its browser processes. */
  end(): Promise<void>;
}

export type ApplicationOptions = {
  readonly name: string;
  readonly version: string;
  readonly appPath: string;
  readonly isPackaged: boolean;
  readonly isDevRun: boolean;
  readonly locale: string;
  readonly paths: Readonly<Record<PathName, string>>;
  /** What this start was asked to do; another start that holds the profile receives it. */
  readonly args: readonly string[];
  /** Program and switches that start this application in this profile, without what this one start was asked to do. */
  readonly command: readonly string[];
  /** Further switches of a start that takes the place of this one. */
  readonly passedOn?: readonly string[];
  /** How long one step of a quit may take. */
  readonly stepLimitMs?: number;
};

export class Application implements App {
  readonly name: string;
  readonly version: string;
  readonly appPath: string;
  readonly isPackaged: boolean;
  readonly isDevRun: boolean;
  private readonly events = new Events<AppEvents>();
  private readonly paths: Record<PathName, string>;
  private readonly stepLimitMs: number;
  private isNowReady = false;
  private isQuitting = false;
  private nextStart: readonly string[] | undefined;
  /** Second starts that came before anyone listened. */
  private waitingStarts: Array<readonly string[]> = [];
  private hasStartListener = false;

  constructor(
    private readonly options: ApplicationOptions,
    private readonly lock: InstanceLock,
    private readonly host: ApplicationHost,
    private readonly machine: Machine,
    private readonly reportFault: (error: unknown) => void,
  ) {
    this.name = options.name;
    this.version = options.version;
    this.appPath = options.appPath;
    this.isPackaged = options.isPackaged;
    this.isDevRun = options.isDevRun;
    this.paths = { ...options.paths };
    this.stepLimitMs = options.stepLimitMs ?? 7_000;
  }

  isReady(): boolean {
    return this.isNowReady;
  }

  whenReady(): Promise<void> {
    return new Promise((resolve) => {
      if (this.isNowReady) resolve();
      else this.events.once("ready", resolve);
    });
  }

  /** For the layer: windows can be opened from here on. */
  markReady(): void {
    if (this.isNowReady) return;
    this.isNowReady = true;
    this.events.emit("ready");
  }

  /** For the layer and for tests: what windows and the system report. */
  emit<E extends keyof AppEvents>(name: E, ...args: Parameters<AppEvents[E]>): void {
    this.events.emit(name, ...args);
  }

  on<E extends keyof AppEvents>(name: E, handler: AppEvents[E]): Undo {
    if (name === "beforeQuit") {
      const guarded: AppEvents["beforeQuit"] = (event) =>
        this.step("a before-quit handler", () => (handler as AppEvents["beforeQuit"])(event));
      return this.events.on("beforeQuit", guarded);
    }
    if (name === "secondStart" && !this.hasStartListener) {
      this.hasStartListener = true;
      setImmediate(() => this.waitingStarts.splice(0).forEach((args) => this.events.emit("secondStart", args)));
    }
    return this.events.on(name, handler);
  }

  path(name: PathName): string {
    return this.paths[name];
  }

  setPath(name: "temp", path: string): void {
    this.paths[name] = path;
  }

  locale(): string {
    return this.options.locale;
  }

  takeSingleInstanceLock(): Promise<boolean> {
    return this.lock.take(this.options.args, (args) => {
      if (this.hasStartListener && this.waitingStarts.length === 0) this.events.emit("secondStart", args);
      else this.waitingStarts.push(args);
    });
  }

  quit(): void {
    if (this.isQuitting) return;
    this.isQuitting = true;
    this.leave().catch(this.reportFault);
  }

  exit(code: number): never {
    this.lock.release();
    if (this.nextStart) this.machine.launch([...this.options.command, ...(this.options.passedOn ?? []), ...this.nextStart]);
    this.nextStart = undefined;
    return this.machine.exit(code);
  }

  /** At the end of this run, however often it is asked for before. */
  relaunch(args: readonly string[] = []): void {
    this.nextStart = args;
  }

  registerScheme(word: string, program?: string, args: readonly string[] = []): void {
    this.machine.registerScheme(word, program === undefined ? this.options.command : [program, ...args]);
  }

  forceLightTheme(): void {
    this.host.forceLightTheme();
  }

  /** The system's own setting is not asked: everything here is drawn in light colours. */
  isDarkMode(): boolean {
    return false;
  }

  /** Only macOS has a Dock. */
  setDockVisible(): void {}

  private async leave(): Promise<void> {
    let isCancelled = false;
    this.lock.stopListening(); // who starts the program now wants it to be there afterwards
    await this.events.emitInOrder("beforeQuit", { cancel: () => (isCancelled = true) });
    if (isCancelled) {
      this.isQuitting = false;
      return this.lock.listenAgain();
    }
    await this.step("closing the windows", () => this.host.closeWindows());
    await this.step("a will-quit handler", () => this.events.emit("willQuit"));
    await this.step("ending the browser", () => this.host.end());
    this.exit(0);
  }

  /** Neither a failure nor a hung peer keeps the program from ending. */
  private async step(name: string, work: () => void | Promise<void>): Promise<void> {
    const timer = new AbortController();
    const late = sleep(this.stepLimitMs, undefined, { signal: timer.signal }).then(() => {
      throw new Error(`${name} took longer than ${this.stepLimitMs} ms`);
    });
    try {
      await Promise.race([(async () => work())(), late]);
    } catch (error) {
      this.reportFault(error);
    } finally {
      timer.abort();
    }
  }
}
