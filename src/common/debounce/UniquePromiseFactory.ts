/** Lets callers who want the same thing at the same time share one operation. Nothing is kept once it has ended. */
export class UniquePromiseFactory {
  private static readonly factories = new Map<string, UniquePromiseFactory>();
  private readonly running = new Map<string, Promise<unknown>>();

  /** One factory a name, for the life of the process. */
  static getInstance(name: string): UniquePromiseFactory {
    const factory = this.factories.get(name) ?? new UniquePromiseFactory();
    this.factories.set(name, factory);
    return factory;
  }

  /** Completes without a value, or fails with the error of the shared operation, for everybody who joined. */
  async uniqueAwait(key: string, operation: () => Promise<unknown>): Promise<void> {
    let running = this.running.get(key);
    if (!running) {
      running = operation().finally(() => this.running.delete(key));
      this.running.set(key, running);
    }
    await running;
  }
}
