import type { EventCenter } from "@/node/lib/serviceEvents";

/** Until the server is asked for the first time, and between two questions. */
const askEveryMs = 1_000;
/** Where it answers and transfers fail all the same, they are begun again less and less often. */
const longestPauseMs = 60_000;

/** Asks for the server after somebody could not reach it, and tells when it answers again: else all might wait, and nobody ask. */
export class ServerWatch {
  private timer?: NodeJS.Timeout;
  private returns = 0;

  constructor(
    private readonly events: EventCenter,
    /** Fails while the server does not answer. */
    private readonly ask: () => Promise<unknown>,
  ) {}

  /** A request has had no answer. */
  noteLoss(): void {
    this.timer ??= this.askIn(Math.min(askEveryMs * 2 ** this.returns, longestPauseMs));
  }

  /** Something has got through since. */
  noteSuccess(): void {
    this.returns = 0;
  }

  /** Answers the undo. */
  onReturn(goOn: () => unknown): () => void {
    const undos = [
      this.events.on("SERVER_BACK", () => void goOn()),
      this.events.on("ONLINE_CHANGE", (isOnline) => {
        if (isOnline) void goOn();
      }),
    ];
    return () => undos.forEach((undo) => undo());
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private askIn(pauseMs: number): NodeJS.Timeout {
    const timer = setTimeout(async () => {
      const answers = await this.ask().then(
        () => true,
        () => false,
      );
      if (this.timer !== timer) return; // stopped meanwhile
      this.timer = answers ? undefined : this.askIn(askEveryMs);
      if (!answers) return;
      this.returns++;
      this.events.emit("SERVER_BACK");
    }, pauseMs).unref();
    return timer;
  }
}
