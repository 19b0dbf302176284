import type { DocumentCall, HostMessage } from "@/renderer/pages/document/start/messages";

type Listener = (value: never) => void;

/** The document's only way to our page. The page shares it: nothing that comes here is a secret from it. */
export class HostChannel {
  private readonly waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  private readonly listeners = new Map<string, Set<Listener>>();
  private lastId = 0;

  constructor(private readonly send: (text: string) => void) {
    const receive = (event: MessageEvent<HostMessage | null>): void => {
      if (event.data?.lettrio !== true) return;
      event.stopImmediatePropagation(); // the page's own listeners would not know what to do with it
      this.receive(event.data);
    };
    addEventListener("message", receive, true);
  }

  /** Carries on one awaited request. */
  invoke(method: string, ...args: unknown[]): Promise<unknown> {
    const call: DocumentCall = { id: ++this.lastId, method, args };
    return new Promise((resolve, reject) => {
      this.waiting.set(call.id, { resolve, reject });
      this.send(JSON.stringify(call));
    });
  }

  on(event: string, listener: Listener): void {
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
  }

  off(event: string, listener: Listener): void {
    this.listeners.get(event)?.delete(listener);
  }

  private receive(message: HostMessage): void {
    if ("event" in message) {
      for (const listener of this.listeners.get(message.event) ?? []) listener(message.value as never);
      return;
    }
    const call = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error === undefined) call?.resolve(message.value);
    else call?.reject(new Error(message.error));
  }
}
