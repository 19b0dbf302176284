import { Logger } from "@/common/logsink";
import { Connection, type ConnectionNeeds } from "@/main/notices/Connection";
import type { JsonRecord } from "@/main/notices/frames";

type NoticeListeners = {
  readonly noticeHandler: (notice: JsonRecord) => void;
  readonly resumed?: () => void;
  /** On a new connection, or with another session: the way is open in both directions. */
  readonly connected?: () => void;
};

/** Hears a server for as long as there is a window to tell. */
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
    const { noticeHandler, resumed, connected } = this.listeners;
    const connection = new Connection(this.needs);
    connection.on("event-received", (notice) => noticeHandler(notice));
    if (resumed) connection.on("resumed", resumed);
    if (connected) {
      connection.on("welcomed", () => connection.keepsock());
      connection.on("proven", connected);
    }
    this.connection = connection;
    void connection.connect();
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

  /** Whoever looks at the window need not wait for the next try. */
  connect(): void {
    void this.connection?.connect();
  }

  /** What was expected has not come. */
  reconnect(): void {
    this.connection?.reconnect();
  }

  /** After a sleep the server may have given us up. */
  wake(): void {
    this.connection?.keepsock();
  }
}
