/** No more stay when nothing is downloaded. */
const mostIdle = 4;

/**
 * Memory that blocks arrive in, shared with the thread that makes files of them. It is used again and again: left to the garbage
 * collectors of two threads it would grow to gigabytes.
 */
export class Rooms {
  static readonly bytes = 4 * 1024 ** 2;
  private readonly free: SharedArrayBuffer[] = [];

  take(): SharedArrayBuffer {
    return this.free.pop() ?? new SharedArrayBuffer(Rooms.bytes);
  }

  /** Nobody reads or writes them any more. */
  giveBack(rooms: readonly SharedArrayBuffer[]): void {
    this.free.push(...rooms);
  }

  rest(): void {
    this.free.splice(mostIdle);
  }
}
