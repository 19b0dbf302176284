import type { Undo } from "@/common/cleanup";
import type { BridgeListener } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import { fromErrorRecord } from "@/common/ipc/errorRecord";
import { fromText, type Kept, toText } from "@/desktop/page/jsonText";
import type { BlockingAnswer, BlockingCall, DocumentStart, PageMessage, ShellMessage, Target } from "@/desktop/page/messages";

type Sent = PageMessage extends infer M ? (M extends PageMessage ? Omit<M, "document" | "number"> : never) : never;
type OpenCall = { resolve(value: unknown): void; reject(error: unknown): void };
type Callable = (...args: unknown[]) => unknown;

/** Carries messages between this document and the shell, in the order sent. */
export class ShellLink {
  /** Tells a window that the shell answers from other values. */
  windowOf: (id: number) => unknown = () => undefined;
  private readonly openCalls = new Map<number, OpenCall>();
  private readonly listeners = new Events<Record<string, BridgeListener>>();
  private readonly heard = new Set<string>();
  private readonly functions: Callable[] = [];
  private document = 0;
  private number = 0;
  private lastId = 0;

  constructor(
    /** Proves who asks when the page blocks. */
    private readonly key: string,
    private readonly write: (text: string) => void,
    private readonly onState: (message: ShellMessage) => void,
  ) {}

  /** The first call. Only own pages get an answer, before their first script runs. */
  begin(isOwnPage: boolean): DocumentStart | undefined {
    const answer = isOwnPage ? (this.block() as DocumentStart) : undefined;
    this.document = answer?.document ?? 0;
    this.post({ kind: "begin" });
    return answer;
  }

  post(message: Sent): void {
    const { document } = this;
    this.write(this.textOf({ ...message, document, number: ++this.number }, message.kind === "ask" ? message.target : undefined));
  }

  ask(target: Target): Promise<unknown> {
    return this.open((id) => this.post({ kind: "ask", id, target }));
  }

  /** For messages that are answered under the number that they carry. */
  open(send: (id: number) => void): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.openCalls.set(id, { resolve, reject });
      send(id);
    });
  }

  block(target?: Target): unknown {
    const call: BlockingCall = { document: this.document, number: this.number, ...(target && { target }) };
    const request = new XMLHttpRequest();
    request.open("POST", "/_sync", false);
    request.send(`${this.key}\n${this.textOf(call, target)}`);
    if (request.status !== 200) throw new Error(`the shell answered with status ${request.status}`);
    const answer = this.read(request.responseText) as BlockingAnswer;
    if ("error" in answer) throw fromErrorRecord(answer.error);
    return answer.value;
  }

  on(channel: string, listener: BridgeListener): Undo {
    const undo = this.listeners.on(channel, listener);
    if (!this.heard.has(channel)) this.post({ kind: "listen", channel });
    this.heard.add(channel);
    return undo;
  }

  off(channel: string, listener: BridgeListener): void {
    this.listeners.off(channel, listener);
  }

  receive(text: string): void {
    const message = this.read(text) as ShellMessage;
    switch (message.kind) {
      case "message":
        this.tell(() => this.listeners.emit(message.channel, {}, ...(message.args as never[])));
        break;
      case "answer":
        this.close(message.id)?.resolve(message.value);
        break;
      case "failure":
        this.close(message.id)?.reject(fromErrorRecord(message.error));
        break;
      case "listener":
        this.tell(() => this.functions[message.id]?.(...message.args));
        break;
      default:
        this.onState(message);
    }
  }

  private tell(call: () => unknown): void {
    try {
      call();
    } catch (error) {
      reportError(error); // the page's own error monitor hears of it, not the shell
    }
  }

  private close(id: number): OpenCall | undefined {
    const call = this.openCalls.get(id);
    this.openCalls.delete(id);
    return call;
  }

  private read(text: string): unknown {
    return fromText(text, ({ kind, id }) => (kind === "window" ? this.windowOf(id) : undefined));
  }

  /** Only calls can pass functions; on channels they are left out like everything else that JSON lacks. */
  private textOf(value: unknown, target: Target | undefined): string {
    return toText(value, target && !("channel" in target) ? (part) => this.keep(part) : undefined);
  }

  /** The same function goes out under the same number, so that the shell can tell which one to take off. */
  private keep(value: unknown): Kept | undefined {
    if (typeof value !== "function") return undefined;
    const known = this.functions.indexOf(value as Callable);
    return { kind: "function", id: known >= 0 ? known : this.functions.push(value as Callable) - 1 };
  }
}
