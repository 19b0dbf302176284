const CANCEL_ERROR_MESSAGE = "user cancel request";

/** List of the calls that cancel no earlier ones. */
const noState = "no_state";

/** The waiting calls that may be cancelled, in a list for each method whose newer calls cancel the older ones. */
export class CancelQueue {
  private readonly lists = new Map<string, Set<AbortController>>();

  /** Runs a call until it ends or is cancelled; then it has no value, and its caller gets no error. */
  async run<Result>(replacedBy: string | undefined, call: (signal: AbortSignal) => Promise<Result>): Promise<Result | undefined> {
    if (replacedBy !== undefined) this.cancelList(replacedBy);
    const list = this.list(replacedBy ?? noState);
    const controller = new AbortController();
    list.add(controller);
    try {
      return await call(controller.signal);
    } catch (error) {
      if (controller.signal.aborted) return undefined;
      throw error;
    } finally {
      list.delete(controller);
    }
  }

  cancel(): void {
    for (const name of this.lists.keys()) this.cancelList(name);
  }

  private cancelList(name: string): void {
    for (const controller of this.list(name)) controller.abort(CANCEL_ERROR_MESSAGE);
  }

  private list(name: string): Set<AbortController> {
    let list = this.lists.get(name);
    if (!list) this.lists.set(name, (list = new Set()));
    return list;
  }
}
