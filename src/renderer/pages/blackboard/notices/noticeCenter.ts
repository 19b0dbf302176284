import { Logger } from "@/common/logsink";
import type { BlackboardNotice, BoardPush } from "@/common/wire/boards";

type Notice = Omit<BlackboardNotice, "type">;
type Expected = { readonly type: BoardPush; readonly notice: Notice; readonly timer: ReturnType<typeof setTimeout> };

type Host = {
  readonly emit: (type: BoardPush, notice: Notice) => void;
  readonly isOnline: () => boolean;
  /** Has the connection for pushes made anew. */
  readonly reconnect: () => void;
};

const patienceMs = 10_000;
const ids = ["blackid", "postid", "replyid"] as const;
const logger = new Logger("renderer/pages/blackboard/noticeCenter");

/**
 * Shows the window's own changes at once, and once: the server tells of them, too, by another connection, and is often first.
 * What it does not tell in time shows that this connection is dead.
 */
export class NoticeCenter {
  private expected: readonly Expected[] = [];
  private unmatched: readonly Expected[] = [];
  private holdOff: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly host: Host) {}

  /** A change that this window has just made. */
  preconsume(type: BoardPush, notice: Notice): void {
    const told = this.unmatched.find((known) => isSame(known, type, notice));
    if (told) {
      this.unmatched = without(this.unmatched, told);
      return;
    }
    const entry: Expected = { type, notice, timer: setTimeout(() => this.giveUp(entry), patienceMs) };
    this.expected = [...this.expected, entry];
    this.host.emit(type, notice);
  }

  /** What the server has told. */
  consume(type: BoardPush, notice: Notice): void {
    clearTimeout(this.holdOff);
    this.holdOff = undefined;
    const own = this.expected.find((entry) => isSame({ type, notice }, entry.type, entry.notice));
    if (own) {
      this.expected = without(this.expected, own);
      return;
    }
    const entry: Expected = {
      type,
      notice,
      timer: setTimeout(() => (this.unmatched = without(this.unmatched, entry)), patienceMs),
    };
    this.unmatched = [...this.unmatched, entry];
    this.host.emit(type, notice);
  }

  private giveUp(entry: Expected): void {
    this.expected = without(this.expected, entry);
    const isOnline = this.host.isOnline();
    logger.warn("preconsume notice timeout, tryToReconnect. onLine= ", isOnline);
    if (!isOnline || this.holdOff) return;
    this.host.reconnect();
    this.holdOff = setTimeout(() => (this.holdOff = undefined), patienceMs);
  }
}

/** What the server leaves out is not compared. */
const isSame = (told: Pick<Expected, "type" | "notice">, type: BoardPush, notice: Notice): boolean =>
  told.type === type && ids.every((id) => told.notice[id] === undefined || told.notice[id] === notice[id]);

function without(entries: readonly Expected[], entry: Expected): readonly Expected[] {
  clearTimeout(entry.timer);
  return entries.filter((known) => known !== entry);
}
