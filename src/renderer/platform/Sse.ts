import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SseEvents, SseMessage } from "@/common/contract/sseMessages";
import { Events } from "@/common/events";
import { Logger } from "@/renderer/platform/Logger";

type Handlers = { [Type in keyof SseEvents]: (data: SseEvents[Type]) => void } & {
  /** After a break, in which messages were lost. */
  readonly reopened: () => void;
};

const quickRetries = 3;
const retryDelayMs = 30_000;

/** What the local service tells every page, by type. It holds one connection open for the life of the page. */
export class Sse extends Events<Handlers> {
  private readonly logger = new Logger("renderer/modules/Sse");
  private source?: EventSource;
  private retryNum = 0;
  private retryTimer?: ReturnType<typeof setTimeout>;
  private attempt = 0;
  private wasOpen = false;

  constructor(
    /** Waits until the local service is ready. */
    private readonly getSseUrl: () => Promise<string>,
    onRestart: (listener: () => void) => void,
  ) {
    super();
    onRestart(() => {
      if (this.attempt === 0) return;
      this.logger.error("receive NodeSvrRestart");
      this.retryNum = 0; // the new service is not to blame for the old one
      void this.connect();
    });
  }

  /** Takes the place of an earlier connection or attempt. */
  async connect(): Promise<void> {
    const attempt = ++this.attempt;
    clearTimeout(this.retryTimer);
    this.source?.close();
    try {
      const url = await this.getSseUrl();
      if (attempt === this.attempt) this.open(url);
    } catch (error) {
      this.logger.error("get url error", error);
      if (attempt === this.attempt) this.retryConnect();
    }
  }

  private open(url: string): void {
    const source = new EventSource(url);
    this.source = source;
    this.logger.info("connect sse");
    source.onopen = () => {
      this.logger.info("init sse success");
      this.retryNum = 0;
      if (this.wasOpen) this.emit("reopened");
      this.wasOpen = true;
    };
    source.onerror = () => {
      this.logger.error("reveive msg error");
      source.close(); // the browser's own attempts would go on at a port that is no longer ours
      this.retryConnect();
    };
    source.onmessage = ({ data }: MessageEvent<string>) => this.receive(data);
  }

  private retryConnect(): void {
    this.retryNum++;
    if (this.retryNum <= quickRetries) void this.connect();
    else this.retryTimer = setTimeout(() => void this.connect(), retryDelayMs);
  }

  private receive(text: string): void {
    if (text === SSE_TYPE.HEARTBEAT) return;
    try {
      const message = JSON.parse(decodeURIComponent(text)) as SseMessage & { data: never };
      this.logger.info("reveive msg data", message.type);
      this.emit(message.type, message.data);
    } catch (error) {
      this.logger.error("reveive msg error", error);
    }
  }
}
