/** Takes back what was set up: a listener, a timer, a process. */
export type Undo = () => void;

/** Undoes what an owner has set up, newest first. */
export class Cleanup {
  private undos: Undo[] = [];
  private done = false;

  /** After `run`, an undo given late runs at once: a slow start leaves nothing open. */
  add(undo: Undo): void {
    if (this.done) undo();
    else this.undos.push(undo);
  }

  run(): void {
    this.done = true;
    const failures: unknown[] = [];
    for (const undo of this.undos.splice(0).reverse()) {
      try {
        undo();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, "clean-up failed");
  }
}
