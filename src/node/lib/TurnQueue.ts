import { AsyncLocalStorage, AsyncResource } from "node:async_hooks";
import PQueue from "p-queue";
import { Logger } from "@/common/logsink";

type Turn = { readonly queue: TurnQueue; isOver: boolean };

const log = new Logger("TurnQueue");
/** Of all queues together: each further storage would slow down every promise. */
const turnsOfCaller = new AsyncLocalStorage<readonly Turn[]>();

/**
 * One task after the other, each in the context of whoever asked for it: else it would run in the transaction of the one before it.
 *
 * A task that waits for another one of the same queue waits for ever, and so does everybody after it. Tests and development
 * (NB_STRICT) refuse what is asked for within a turn. Elsewhere it waits, for it may be that nobody waits for it.
 */
export class TurnQueue {
  private readonly tasks = new PQueue({ concurrency: 1 });

  /** Of the waiting tasks the one with the greatest priority goes first, of equal ones the oldest. Fails as the task does. */
  async add<Result>(task: () => Promise<Result>, options?: { readonly priority?: number }): Promise<Result> {
    const outer = (turnsOfCaller.getStore() ?? []).filter(({ isOver }) => !isOver);
    if (outer.some(({ queue }) => queue === this)) {
      const fault = new Error("a turn is asked for within a turn");
      if (process.env["NB_STRICT"]) throw fault;
      log.error("whoever waits for it waits for ever:", fault);
    }
    const turn: Turn = { queue: this, isOver: false };
    const run = (): Promise<Result> => turnsOfCaller.run([...outer, turn], task).finally(() => (turn.isOver = true));
    return this.tasks.add(AsyncResource.bind(run), options);
  }

  onIdle(): Promise<void> {
    return this.tasks.onIdle();
  }
}
