/*
 * Routes messages from pages to handlers by channel name. One-way messages go to listeners, while
 * questions, awaited or blocking, go to a single answer kept in one of two tables. Unless a
 * registration admits others, only own pages get through. A refused one-way message is dropped
 * silently, whereas a refused question fails with an error.
 */
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { Admit, Channels, Sender } from "@/desktop/types";

type Handler = (from: Sender, ...args: never[]) => unknown;
type Answer = { readonly handler: Handler; readonly admit: Admit };

const ownPagesOnly: Admit = (from) => from.isOwnPage;

/** Who answers which channel, whatever carries the messages. */
export class DesktopChannels implements Channels {
  private readonly listeners = new Events<Record<string, Handler>>();
  private readonly answers = new Map<string, Answer>();
  private readonly syncAnswers = new Map<string, Answer>();

  on(channel: string, handler: Handler, admit = ownPagesOnly): Undo {
    return this.listeners.on(channel, (from: Sender, ...args: never[]) => {
      // An own page passes whatever admit says, so admit can let more senders in but keep no own
      // page out.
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
    this.listeners.emit(channel, from, ...(args as never[]));
  }

  /** What a page asks and waits for. */
  async ask(from: Sender, channel: string, args: readonly unknown[]): Promise<unknown> {
    return find(this.answers, from, channel)(from, ...(args as never[]));
  }

  /** What a page asks while it blocks. */
  askSync(from: Sender, channel: string, args: readonly unknown[]): unknown {
    return find(this.syncAnswers, from, channel)(from, ...(args as never[]));
  }
}

function register(table: Map<string, Answer>, channel: string, answer: Answer): Undo {
  // The two tables are checked separately: one name may have both an awaited and a blocking
  // answer, but not two of a kind.
  if (table.has(channel)) throw new Error(`"${channel}" has its answer already`);
  table.set(channel, answer);
  return () => table.delete(channel);
}

function find(table: ReadonlyMap<string, Answer>, from: Sender, channel: string): Handler {
  const answer = table.get(channel);
  // An unknown channel and a refused sender get the same error: a rejected promise from ask, a
  // direct throw from askSync.
  if (!answer || !(from.isOwnPage || answer.admit(from))) throw new Error(`nobody answers "${channel}"`);
  return answer.handler;
}
