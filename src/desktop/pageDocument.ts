import { Cleanup } from "@/common/cleanup";
import type { HeldMessages } from "@/desktop/heldMessages";
import type { ShellMessage, WindowFacts } from "@/desktop/page/messages";

type Callable = (...args: unknown[]) => unknown;

/** One document of a page: what it hears, and what it has left in the shell. Its end takes all of that back. */
export class PageDocument {
  readonly cleanup = new Cleanup();
  private readonly listened = new Set<string>();
  private readonly functions = new Map<number, Callable>();
  private readonly waiting = new Set<{ readonly number: number; resolve(): void }>();
  private contextId: string | undefined;
  private early: ShellMessage[] = [];
  private handled = 0;
  private toldWindow: string;

  constructor(
    readonly number: number,
    /** Other pages see nothing of what is published, and hear nothing. */
    readonly isOwnPage: boolean,
    window: WindowFacts | undefined,
    /** Of the page, with what no document before has heard. */
    private readonly held: HeldMessages,
    private readonly write: (message: ShellMessage, contextId: string) => void,
  ) {
    this.toldWindow = JSON.stringify(window);
  }

  /** The document can be reached from now on. */
  begin(contextId: string): void {
    this.contextId = contextId;
    for (const message of this.early.splice(0)) this.write(message, contextId);
  }

  get hasBegun(): boolean {
    return this.contextId !== undefined;
  }

  post(message: ShellMessage): void {
    if (this.contextId === undefined) this.early.push(message);
    else this.write(message, this.contextId);
  }

  /** What nobody listens for does not leave the shell: not every page may see everything that is told to all. */
  send(channel: string, args: readonly unknown[]): void {
    this.held.put(channel, args);
    if (!this.listened.has(channel)) return;
    this.held.take(channel);
    this.post({ kind: "message", channel, args });
  }

  /** Not for an outside page: it could bend what our script in it sends, and windows are told who is signed in. */
  listen(channel: string): void {
    if (!this.isOwnPage) return;
    this.listened.add(channel);
    this.passHeld(channel);
  }

  passHeld(channel: string): void {
    const args = this.listened.has(channel) && this.held.take(channel);
    if (args) this.post({ kind: "message", channel, args });
  }

  /** The page reads its own window's state without asking. */
  tellWindow(state: WindowFacts): void {
    const text = JSON.stringify(state);
    if (text === this.toldWindow) return;
    this.toldWindow = text;
    this.post({ kind: "ownWindow", state });
  }

  /** The same function of the page is the same function here. */
  functionOf(id: number): Callable {
    const known = this.functions.get(id) ?? ((...args) => this.post({ kind: "listener", id, args }));
    this.functions.set(id, known);
    return known;
  }

  markHandled(number: number): void {
    this.handled = number;
    for (const wait of this.waiting) {
      if (wait.number > number) continue;
      this.waiting.delete(wait);
      wait.resolve();
    }
  }

  async untilHandled(number: number): Promise<void> {
    if (number > this.handled) await new Promise<void>((resolve) => this.waiting.add({ number, resolve }));
  }
}
