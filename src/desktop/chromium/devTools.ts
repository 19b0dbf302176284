import type { Readable, Writable } from "node:stream";
import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";

type Commands = ProtocolMapping.Commands;
type ProtocolEvents = { [E in keyof ProtocolMapping.Events]: (...args: ProtocolMapping.Events[E]) => void };

type Message = {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string; readonly data?: string };
  readonly sessionId?: string;
};

type OpenCall = {
  readonly method: string;
  readonly sessionId: string | undefined;
  resolve(value: unknown): void;
  reject(error: Error): void;
};

const patienceMs = 5_000;
/** Pages decide how long some messages are, such as a line for the console: longer ones are dropped on their way. */
const mostBytes = 256 * 2 ** 20;

/** A page, frame or worker of the browser, or the browser itself: what commands are sent to and events come from. */
export class Target {
  private readonly events = new Events<ProtocolEvents>();
  private readonly ends = new Events<{ detached: () => void }>();
  private detached = false;
  private crashed = false;
  private revival: Promise<void> | undefined;

  constructor(
    private readonly connection: DevTools,
    /** Nothing for the browser itself. */
    readonly sessionId: string | undefined,
    readonly info: Protocol.Target.TargetInfo,
    /** The target through which this one was attached. */
    readonly parent: Target | undefined,
  ) {}

  /** Fails when the target or the browser is gone. */
  send<M extends keyof Commands>(method: M, ...params: Commands[M]["paramsType"]): Promise<Commands[M]["returnType"]> {
    return this.connection.call(this.sessionId, method, params[0]) as Promise<Commands[M]["returnType"]>;
  }

  /** The script's value; a promise is awaited. `userGesture` makes the page believe that the user has just acted. */
  async run<T>(expression: string, options: { readonly userGesture?: boolean; readonly contextId?: number } = {}): Promise<T> {
    const answer = await this.send("Runtime.evaluate", { expression, returnByValue: true, awaitPromise: true, ...options });
    const failure = answer.exceptionDetails;
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return answer.result.value as T;
  }

  on<E extends keyof ProtocolEvents>(name: E, handler: ProtocolEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  once<E extends keyof ProtocolEvents>(name: E, handler: ProtocolEvents[E]): Undo {
    return this.events.once(name, handler);
  }

  onDetached(handler: () => void): Undo {
    return this.ends.on("detached", handler);
  }

  isDetached(): boolean {
    return this.detached;
  }

  /** Of a page. It then answers no command but `revive`, until it shows something again. */
  isCrashed(): boolean {
    return this.crashed;
  }

  /** An empty page takes the place of a crashed one. */
  revive(): Promise<void> {
    if (!this.crashed) return Promise.resolve();
    return (this.revival ??= this.showEmptyPage().finally(() => (this.revival = undefined)));
  }

  private showEmptyPage(): Promise<void> {
    return new Promise((resolve, reject) => {
      let again: ReturnType<typeof setTimeout> | undefined;
      // The process that is to show it may be ended as well, without a word. Each try breaks off the one before: a busy machine gets longer.
      const show = (pauseMs: number): void => {
        this.send("Page.navigate", { url: "about:blank" }).catch(() => {}); // tried again
        again = setTimeout(() => show(2 * pauseMs), pauseMs);
      };
      const end = (settle: () => void): void => {
        clearTimeout(again);
        for (const undo of undos) undo();
        settle();
      };
      const undos = [
        this.once("Page.domContentEventFired", () => {
          this.crashed = false;
          end(resolve);
        }),
        this.onDetached(() => end(() => reject(new Error("the page is gone")))),
      ];
      show(patienceMs);
    });
  }

  /** For the connection only. */
  receive(name: string, params: unknown): void {
    if (name === "Inspector.targetCrashed") this.crashed = true;
    if (name === "Inspector.targetReloadedAfterCrash") this.crashed = false;
    this.events.emit(name as keyof ProtocolEvents, ...([params] as never));
  }

  /** For the connection only. */
  end(): void {
    if (this.detached) return;
    this.detached = true;
    this.ends.emit("detached");
  }
}

const browserInfo: Protocol.Target.TargetInfo = {
  targetId: "",
  type: "browser",
  title: "",
  url: "",
  attached: true,
  canAccessOpener: false,
};

/** A client of the DevTools protocol over the browser's debugging pipe: JSON messages, each ended by a zero byte. */
export class DevTools {
  readonly browser = new Target(this, undefined, browserInfo, undefined);
  private readonly targets = new Map<string, Target>();
  private readonly calls = new Map<number, OpenCall>();
  private readonly events = new Events<{ attached: (target: Target, isWaiting: boolean) => void; gone: () => void }>();
  private parts: Buffer[] = [];
  private size = 0;
  private lastId = 0;
  /** The pipe is closed: the browser has ended. */
  isGone = false;

  constructor(
    input: Readable,
    private readonly output: Writable,
    private readonly reportFault: (error: unknown) => void,
  ) {
    input.on("data", (chunk: Buffer) => this.read(chunk));
    input.on("close", () => this.end());
    input.on("error", () => this.end());
    output.on("error", () => this.end());
  }

  /** Handlers run before any event of the new target is handed on. */
  onAttached(handler: (target: Target, isWaiting: boolean) => void): Undo {
    return this.events.on("attached", handler);
  }

  onGone(handler: () => void): Undo {
    return this.events.on("gone", handler);
  }

  call(sessionId: string | undefined, method: string, params: unknown): Promise<unknown> {
    if (this.isGone) return Promise.reject(new Error(`${method}: the browser is gone`));
    if (sessionId !== undefined && !this.targets.has(sessionId))
      return Promise.reject(new Error(`${method}: the target is gone`));
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.calls.set(id, { method, sessionId, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params: params ?? {}, sessionId })}\0`);
    });
  }

  private read(chunk: Buffer): void {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      this.keep(chunk.subarray(from, end));
      const { parts, size } = this;
      [this.parts, this.size, from] = [[], 0, end + 1];
      try {
        if (size > mostBytes) this.drop(parts);
        else this.receive(JSON.parse(Buffer.concat(parts).toString("utf8")) as Message);
      } catch (error) {
        this.reportFault(error); // one bad handler must not cost the messages behind it
      }
    }
    if (from < chunk.length) this.keep(chunk.subarray(from));
  }

  private keep(part: Buffer): void {
    this.size += part.length;
    if (this.size <= mostBytes) this.parts.push(part);
    else this.parts.length = 1; // says whose answer it is
  }

  private drop([start]: readonly Buffer[]): void {
    const [, id] = /^\{"id":(\d+)/.exec(start?.toString("latin1", 0, 99) ?? "") ?? [];
    if (id !== undefined) this.settle(Number(id), { error: { message: "the answer is too long" } });
  }

  private receive(message: Message): void {
    if (message.id !== undefined) {
      this.settle(message.id, message);
      return;
    }
    const source = message.sessionId === undefined ? this.browser : this.targets.get(message.sessionId);
    if (message.method === "Target.attachedToTarget")
      this.attach(message.params as Protocol.Target.AttachedToTargetEvent, source);
    if (message.method === "Target.detachedFromTarget") {
      this.detach((message.params as Protocol.Target.DetachedFromTargetEvent).sessionId);
    }
    source?.receive(message.method ?? "", message.params);
  }

  private settle(id: number, answer: Message): void {
    const call = this.calls.get(id);
    this.calls.delete(id);
    if (!call) return;
    if (answer.error)
      call.reject(new Error([`${call.method}: ${answer.error.message}`, answer.error.data].filter(Boolean).join(" ")));
    else call.resolve(answer.result);
  }

  private attach(params: Protocol.Target.AttachedToTargetEvent, parent: Target | undefined): void {
    const target = new Target(this, params.sessionId, params.targetInfo, parent);
    this.targets.set(params.sessionId, target);
    this.events.emit("attached", target, params.waitingForDebugger);
  }

  private detach(sessionId: string): void {
    const target = this.targets.get(sessionId);
    this.targets.delete(sessionId);
    this.failCalls((call) => call.sessionId === sessionId, "the target is gone"); // the browser answers them no more
    target?.end();
  }

  private end(): void {
    if (this.isGone) return;
    this.isGone = true;
    this.failCalls(() => true, "the browser is gone");
    for (const sessionId of this.targets.keys()) this.detach(sessionId);
    this.browser.end();
    this.events.emit("gone");
  }

  private failCalls(test: (call: OpenCall) => boolean, reason: string): void {
    for (const [id, call] of this.calls) {
      if (!test(call)) continue;
      this.calls.delete(id);
      call.reject(new Error(`${call.method}: ${reason}`));
    }
  }
}
