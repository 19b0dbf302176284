/** When nothing is under way no more stay: as many as small files go up at once, or each pause between them would leave some to the collectors. */
const mostIdle = 10;

/**
 * Memory for blocks on their way, shared with the threads that read files or make them. It is used again and again: left to the garbage
 * collectors of two threads it would grow to gigabytes.
 */
export class Rooms {
  private readonly free: SharedArrayBuffer[] = [];

  constructor(private readonly bytes: number) {}

  take(): SharedArrayBuffer {
    return this.free.pop() ?? new SharedArrayBuffer(this.bytes);
  }

  /** Nobody reads or writes them any more. */
  giveBack(rooms: readonly SharedArrayBuffer[]): void {
    this.free.push(...rooms);
  }

  rest(): void {
    this.free.splice(mostIdle);
  }
}
