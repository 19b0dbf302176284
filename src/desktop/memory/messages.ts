import { Cleanup, type Undo } from "@/common/cleanup";
import type { BridgeListener, OwnWindowState, PageBridge, PageFacts, WindowRef } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import type { Turns } from "@/desktop/memory/turns";
import type { Admit, AppWindow, Channels, MemberTable, Published, Sender, Windows } from "@/desktop/types";

type Handler = (from: Sender, ...args: never[]) => unknown;
type Answer = { readonly handler: Handler; readonly admit: Admit };
type Callable = (...args: unknown[]) => unknown;

/** What a value is on the other side of a process border. */
export const copy = <T>(value: T): T => (value === undefined ? value : (JSON.parse(JSON.stringify(value)) as T));

const ownPagesOnly: Admit = (from) => from.isOwnPage;

export class MemoryChannels implements Channels {
  private readonly listeners = new Events<Record<string, Handler>>();
  private readonly answers = new Map<string, Answer>();
  private readonly syncAnswers = new Map<string, Answer>();

  on(channel: string, handler: Handler, admit = ownPagesOnly): Undo {
    return this.listeners.on(channel, (from: Sender, ...args: never[]) => {
      if (from.isOwnPage || admit(from)) handler(from, ...args);
    });
  }

  handle(channel: string, handler: Handler, admit = ownPagesOnly): Undo {
    return register(this.answers, channel, { handler, admit });
  }

  handleSync(channel: string, handler: Handler): Undo {
    return register(this.syncAnswers, channel, { handler, admit: ownPagesOnly });
  }

  /** What a page sends one-way. */
  tell(from: Sender, channel: string, args: readonly unknown[]): void {
    this.listeners.emit(channel, from, ...(copy(args) as never[]));
  }

  /** What a page asks and waits for. */
  async ask(from: Sender, channel: string, args: readonly unknown[]): Promise<unknown> {
    return copy(await find(this.answers, from, channel)(from, ...(copy(args) as never[])));
  }

  /** What a page asks while it blocks. */
  askSync(from: Sender, channel: string, args: readonly unknown[]): unknown {
    return copy(find(this.syncAnswers, from, channel)(from, ...(copy(args) as never[])));
  }
}

function register(table: Map<string, Answer>, channel: string, answer: Answer): Undo {
  if (table.has(channel)) throw new Error(`"${channel}" has its answer already`);
  table.set(channel, answer);
  return () => table.delete(channel);
}

function find(table: ReadonlyMap<string, Answer>, from: Sender, channel: string): Handler {
  const answer = table.get(channel);
  if (!answer || !(from.isOwnPage || answer.admit(from))) throw new Error(`nobody answers "${channel}"`);
  return answer.handler;
}

type Entry =
  | { readonly value: unknown }
  | { readonly answer: () => unknown }
  | { readonly object: Readonly<Record<string, unknown>>; readonly members: MemberTable };

export class MemoryPublished implements Published {
  /** The paths that were refreshed, oldest first. */
  readonly refreshed: string[] = [];
  private readonly entries = new Map<string, Entry>();

  set(name: string, value: unknown): void {
    this.entries.set(name, { value: copy(value) });
  }

  setObject(path: string, object: object, members: MemberTable): void {
    this.entries.set(path, { object: object as Readonly<Record<string, unknown>>, members });
  }

  setFunction(name: string, answer: () => unknown): void {
    this.entries.set(name, { answer });
  }

  refresh(path: string): void {
    this.refreshed.push(path);
  }

  /** What a page gets under a global's name; `call` carries a call over to the shell. */
  read(name: string, call: (target: Callable, args: readonly unknown[], isSync: boolean) => unknown): unknown {
    const view = (entry: Entry): unknown => {
      if ("value" in entry) return copy(entry.value);
      if ("answer" in entry) return () => call(entry.answer, [], true);
      const { object, members } = entry;
      const result = {};
      for (const [member, kind] of Object.entries(members)) {
        const target: Callable = (...args) => (object[member] as Callable)(...args);
        const get = (): unknown =>
          kind === "value" ? copy(object[member]) : (...args: unknown[]) => call(target, args, kind === "sync");
        Object.defineProperty(result, member, { enumerable: true, get });
      }
      return result;
    };
    const entry = this.entries.get(name);
    if (entry) return view(entry);
    const parts = [...this.entries].filter(([path]) => path.startsWith(`${name}.`));
    if (parts.length === 0) return undefined;
    return Object.fromEntries(parts.map(([path, part]) => [path.slice(name.length + 1), view(part)]));
  }
}

const isWindow = (value: unknown): value is AppWindow =>
  typeof value === "object" && value !== null && "nativeHandle" in value && "page" in value;

/** The bridge of one document, for a test that plays the page. */
export class MemoryBridge implements PageBridge {
  private readonly listeners = new Events<Record<string, BridgeListener>>();
  private readonly functions = new WeakMap<Callable, Callable>();
  private readonly cleanup = new Cleanup();
  private outbox: Array<() => void> = [];

  constructor(
    readonly facts: PageFacts,
    private readonly from: Sender,
    private readonly channels: MemoryChannels,
    private readonly published: MemoryPublished,
    private readonly windows: Windows,
    private readonly turns: Turns,
  ) {}

  get ownWindow(): OwnWindowState {
    const { window } = this.from;
    return {
      isMaximized: window.isMaximized(),
      isFullScreen: window.isFullScreen(),
      isVisible: window.isVisible(),
      isFocused: window.isFocused(),
    };
  }

  on(channel: string, listener: BridgeListener): Undo {
    return this.listeners.on(channel, listener);
  }

  off(channel: string, listener: BridgeListener): void {
    this.listeners.off(channel, listener);
  }

  send(channel: string, ...args: unknown[]): void {
    this.post(() => this.channels.tell(this.from, channel, args));
  }

  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.post(() => this.channels.ask(this.from, channel, args).then(resolve, reject));
    });
  }

  sendSync(channel: string, ...args: unknown[]): unknown {
    this.flush();
    return this.channels.askSync(this.from, channel, args);
  }

  getGlobal(name: string): unknown {
    return this.published.read(name, (target, args, isSync) => {
      const carried = args.map((arg) => (typeof arg === "function" ? this.kept(arg as Callable) : copy(arg)));
      if (isSync) {
        this.flush();
        return this.received(target(...carried));
      }
      return new Promise((resolve, reject) => {
        this.post(() => {
          (async () => this.received(await target(...carried)))().then(resolve, reject);
        });
      });
    });
  }

  windowById(id: number): WindowRef | undefined {
    const window = this.windows.byId(id);
    return window && this.reference(window);
  }

  /** A file made by a script lies nowhere; tests hand over objects with a `path`. */
  async filePaths(files: readonly object[]): Promise<readonly string[]> {
    return files.map((file) => ("path" in file ? String(file.path) : ""));
  }

  /** For the page: a message from the shell. */
  receive(channel: string, args: readonly unknown[]): void {
    this.listeners.emit(channel, {}, ...(args as never[]));
  }

  /** For the page: its document is gone. */
  end(): void {
    this.outbox = [];
    this.cleanup.run();
  }

  private post(message: () => void): void {
    this.outbox.push(message);
    this.turns.later(() => this.outbox.shift()?.());
  }

  /** What was sent before a blocking call is handled before it. */
  private flush(): void {
    for (const message of this.outbox.splice(0)) message();
  }

  /** The same function of the page is the same function in the shell. */
  private kept(listener: Callable): Callable {
    const known = this.functions.get(listener) ?? ((...args) => this.turns.later(() => listener(...copy(args))));
    this.functions.set(listener, known);
    return known;
  }

  private received(answer: unknown): unknown {
    if (typeof answer === "function") this.cleanup.add(answer as Undo);
    else if (isWindow(answer)) return this.reference(answer);
    else return copy(answer);
    return undefined;
  }

  private reference(window: AppWindow): WindowRef {
    return {
      id: window.id,
      focus: async () => window.focus(),
      close: async () => window.close(),
      send: async (channel, ...args) => window.page.send(channel, ...args),
      onNavigated: async (listener) => this.cleanup.add(window.page.on("navigated", listener)),
      isMaximized: () => window.isMaximized(),
      isFullScreen: () => window.isFullScreen(),
    };
  }
}
