type Callback<Payload> = (payload: Payload) => void;

/** Hands each payload to everybody registered, one after the other, before `dispatch` returns. */
export class Dispatcher<Payload> {
  private readonly callbacks = new Map<string, Callback<Payload>>();
  /** Of the dispatch under way: who was called, and who has returned. */
  private readonly pending = new Set<string>();
  private readonly handled = new Set<string>();
  private current?: { readonly payload: Payload };
  private lastId = 1;

  /** Answers the token under which the callback is known. */
  register(callback: Callback<Payload>): string {
    const token = `ID_${this.lastId++}`;
    this.callbacks.set(token, callback);
    return token;
  }

  unregister(token: string): void {
    this.find(token, "unregister");
    this.callbacks.delete(token);
  }

  /** From inside a callback: those named are called first. */
  waitFor(tokens: readonly string[]): void {
    if (!this.current) throw new Error("Dispatcher.waitFor(...): Must be invoked while dispatching.");
    for (const token of tokens) {
      if (this.handled.has(token)) continue;
      if (this.pending.has(token))
        throw new Error(`Dispatcher.waitFor(...): Circular dependency detected while waiting for \`${token}\`.`);
      this.call(token, this.find(token, "waitFor"), this.current.payload);
    }
  }

  dispatch(payload: Payload): void {
    if (this.current) throw new Error("Dispatch.dispatch(...): Cannot dispatch in the middle of a dispatch.");
    this.pending.clear();
    this.handled.clear();
    this.current = { payload };
    try {
      for (const [token, callback] of this.callbacks) if (!this.pending.has(token)) this.call(token, callback, payload);
    } finally {
      this.current = undefined;
    }
  }

  isDispatching(): boolean {
    return this.current !== undefined;
  }

  private call(token: string, callback: Callback<Payload>, payload: Payload): void {
    this.pending.add(token);
    callback(payload);
    this.handled.add(token);
  }

  private find(token: string, caller: string): Callback<Payload> {
    const callback = this.callbacks.get(token);
    if (!callback) throw new Error(`Dispatcher.${caller}(...): \`${token}\` does not map to a registered callback.`);
    return callback;
  }
}
