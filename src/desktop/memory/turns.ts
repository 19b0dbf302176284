const nextTurn = setImmediate; // taken at load: a test's false clock holds back its own timers, not the desktop's events

/** What the outside world reports comes in the order it happened, and never before the caller's turn has ended. */
export class Turns {
  private readonly tasks: Array<() => void> = [];

  constructor(private readonly reportFault: (error: unknown) => void) {}

  later(task: () => void): void {
    this.tasks.push(task);
    if (this.tasks.length === 1) nextTurn(() => this.run());
  }

  /** Resolves when everything reported so far has been heard. */
  settledUpTo(): Promise<void> {
    return new Promise((resolve) => this.later(resolve));
  }

  /** Resolves when nothing more is on its way; what an event sets going has a turn to go on. */
  async settled(): Promise<void> {
    do {
      await this.settledUpTo();
      await new Promise<void>((resolve) => nextTurn(resolve));
    } while (this.tasks.length > 0);
  }

  private run(): void {
    try {
      this.tasks[0]?.();
    } catch (error) {
      this.reportFault(error);
    }
    this.tasks.shift();
    if (this.tasks.length > 0) nextTurn(() => this.run());
  }
}
