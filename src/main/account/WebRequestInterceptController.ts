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
    const name = async (): Promise<void> => session.setUserAgent(await getUserAgent());
    events.on("loginIn", () => void name().catch((error: unknown) => log.error("servers don't hear which program asks:", error)));
    session.onRequestHeaders([supportHost], (_url, headers) => ({
      ...headers,
      "user-agent": `${headers["user-agent"] ?? ""}${HY_TK_UA}`,
    }));
  }
}
