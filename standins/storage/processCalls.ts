/**
 * Carries function calls over a link of messages. ask numbers a call, sends it and keeps its
 * promise waiting; take on the other side runs the function and sends back the result or the error
 * under the same number, which settles the promise. Each side counts for itself, and since only
 * calls have a name, equal numbers from both sides do not get mixed up.
 */
type Functions = Readonly<Record<string, (...args: never[]) => unknown>>;
type Message =
  | { readonly id: number; readonly name: string; readonly args: readonly never[] }
  | { readonly id: number; readonly result?: unknown; readonly error?: string };

/** A process or thread, from either side. */
export type Link = { readonly send: (message: object) => void; readonly listen: (take: (message: unknown) => void) => void };

/** Lets two processes or threads call each other's functions. */
export class ProcessCalls<Theirs extends Functions> {
  private readonly waiting = new Map<number, { done: (result: never) => void; fail: (error: Error) => void }>();
  private asked = 0;

  constructor(
    private readonly link: Link,
    private readonly ours: Functions = {},
  ) {
    link.listen((message) => void this.take(message as Message));
  }

  ask<Name extends keyof Theirs & string>(
    name: Name,
    ...args: Parameters<Theirs[Name]>
  ): Promise<Awaited<ReturnType<Theirs[Name]>>> {
    const id = ++this.asked;
    return new Promise((done, fail) => {
      this.waiting.set(id, { done, fail });
      this.link.send({ id, name, args });
    });
  }

  /** The other side has gone. */
  fail(error: Error): void {
    for (const { fail } of this.waiting.values()) fail(error);
    this.waiting.clear();
  }

  private async take(message: Message): Promise<void> {
    const { id } = message;
    if ("name" in message) {
      try {
        // A name that is not among ours answers undefined, not an error.
        this.link.send({ id, result: await this.ours[message.name]?.(...message.args) });
      } catch (error) {
        // Only the text crosses over: the asking side gets a plain Error, whatever class was
        // thrown here.
        this.link.send({ id, error: String(error) });
      }
      return;
    }
    const asked = this.waiting.get(id);
    this.waiting.delete(id);
    if (message.error === undefined) asked?.done(message.result as never);
    else asked?.fail(new Error(message.error));
  }
}
