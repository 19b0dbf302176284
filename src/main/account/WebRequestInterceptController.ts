import { HY_TK_UA } from "@/common/constants/driveHost";
import { Logger } from "@/common/logsink";
import { supportHost } from "@/common/packageFacts";
import type { Session } from "@/desktop/types";
import type { EventCenter } from "@/main/lib/shellEvents";

/** Has our windows tell servers which program asks. To the support they come as pages of Halyx, and get its chats. */
export class WebRequestInterceptController {
  constructor(
    session: Pick<Session, "setUserAgent" | "onRequestHeaders">,
    events: Pick<EventCenter, "on">,
    getUserAgent: () => Promise<string>,
  ) {
    const log = new Logger("WebRequestInterceptController");
    const name = async (): Promise<void> => {
      try {
        await session.setUserAgent(await getUserAgent());
      } catch (error) {
        log.error("servers don't hear which program asks:", error);
      }
    };
    events.on("loginIn", name);
    events.on("language_changed", name); // it is part of the name, and servers write their pages in it
    session.onRequestHeaders([supportHost], (_url, headers) => ({
      ...headers,
      "user-agent": `${headers["user-agent"] ?? ""}${HY_TK_UA}`,
    }));
  }
}
