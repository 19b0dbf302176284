import type { MsgType } from "@/common/ipc/MsgType";
import { writeJson } from "@/common/writeJson";

type Listener = (message: unknown) => void;

/** The child as its parent sees it, or a child's own `process`. */
export type ProcessLink = {
  send?(message: object, handle: undefined, options: undefined, done: (error: Error | null) => void): boolean;
  on(event: "message", listener: Listener): unknown;
  off(event: "message", listener: Listener): unknown;
};

type Handler = (data: never) => void;

/** Typed messages between a process and its child. The parent moves it to each new child; the handlers stay. */
export class Channel {
  private readonly handlers = new Map<string, Set<Handler>>();

  constructor(private link: ProcessLink) {
    link.on("message", this.receive);
  }

  /**
   * Never fails because the other side has gone: whoever waits for it learns of that by the process's end.
   * `done` runs when the message has left, or can't.
   */
  send(type: MsgType, data?: unknown, done: () => void = () => {}): void {
    // Without a callback a closed channel raises an uncaught error, whose log line is sent here again, for ever.
    const post = (message: object) => this.link.send?.(message, undefined, undefined, done);
    const message = { type, data };
    try {
      post(message);
    } catch {
      post(JSON.parse(writeJson(message)) as object); // the channel refuses 64-bit integers
    }
  }

  on<Data>(type: MsgType, handler: (data: Data) => void): void {
    const known = this.handlers.get(type);
    if (known) known.add(handler);
    else this.handlers.set(type, new Set([handler]));
  }

  off<Data>(type: MsgType, handler: (data: Data) => void): void {
    this.handlers.get(type)?.delete(handler);
  }

  reconnect(link: ProcessLink): void {
    this.disconnect();
    this.link = link;
    link.on("message", this.receive);
  }

  disconnect(): void {
    this.link.off("message", this.receive);
  }

  private readonly receive = (message: unknown): void => {
    if (typeof message !== "object" || message === null || !("type" in message)) return;
    const { type, data } = message as { type: string; data?: never };
    for (const handler of this.handlers.get(type) ?? []) handler(data as never);
  };
}
