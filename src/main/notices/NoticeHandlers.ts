import { Logger } from "@/common/logsink";
import type { JsonRecord } from "@/main/notices/frames";

type Handler = (notice: JsonRecord) => void;

/** Every face hears every notice and decides by itself what it means there. */
export class NoticeHandlers {
  private readonly log = new Logger("NoticeHandlers");
  private readonly handlers = new Map<string, Handler[]>();

  noticeHandlerRegister(appId: string, handler: Handler): void {
    this.handlers.set(appId, [...(this.handlers.get(appId) ?? []), handler]);
  }

  /** A handler that fails keeps no notice from the others. */
  noticeHandler(notice: JsonRecord): void {
    for (const [appId, handlers] of this.handlers)
      for (const handler of handlers) {
        try {
          handler(notice);
        } catch (error) {
          this.log.error(`${appId} fails on a notice`, error);
        }
      }
  }
}
