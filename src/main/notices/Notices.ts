import { Logger } from "@/common/logsink";
import { Connection, type ConnectionNeeds } from "@/main/notices/Connection";
import type { JsonRecord } from "@/main/notices/frames";

type NoticeListeners = {
  readonly noticeHandler: (notice: JsonRecord) => void;
  readonly resumed: () => void;
};

/** Hears the drive server for as long as there is a main window to tell. */
export class Notices {
  private readonly log = new Logger("Notices");
  private connection?: Connection;

  constructor(
    private readonly needs: ConnectionNeeds,
    private readonly listeners: NoticeListeners,
  ) {}

  start(): void {
    if (this.connection) return;
    this.log.info("connection starts");
    this.connection = new Connection(this.needs);
    this.connection.on("event-received", (notice) => this.listeners.noticeHandler(notice));
    this.connection.on("resumed", this.listeners.resumed);
    void this.connection.connect();
  }

  destroy(): void {
    this.connection?.disconnect();
    this.connection = undefined;
    this.log.info("notice off success");
  }

  /** The member's session may be another one. */
  sessionChanged(): void {
    this.connection?.request();
  }

  networkReturned(): void {
    this.connection?.networkReturned();
  }

  /** After a sleep the server may have given us up. */
  wake(): void {
    this.connection?.keepsock();
  }
}
