/*
 * Ties the connection to the board server to the boards' window. `boardSpeech` supplies the
 * frames, `hearNotices` runs the connection under the window's name, and the controller hands
 * pushes and word of each connection to the page.
 */
import { pageChannels } from "@/common/constants/pageChannels";
import type { WindowMessages } from "@/common/constants/windowMessages";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import { readRoutingCookies } from "@/main/account/routeToTestServer";
import { boardSpeech } from "@/main/faces/chalkra/boardSpeech";
import type { ChalkraWindowController } from "@/main/faces/chalkra/ChalkraWindowController";
import { hearNotices } from "@/main/faces/startNotices";
import type { Shell } from "@/main/shell/index";

type Push = Parameters<WindowMessages["receiveBlackboardNoticeInfo"]>[0];

/** Passes on what the board server tells, for as long as the boards' window exists. Its page understands it. */
export function startBoardNotices(shell: Shell, windows: ChalkraWindowController): void {
  const { desktop, events } = shell;
  const log = new Logger("ChalkraNotices");
  // `boardSpeech` reads this anew for each frame, so frames written before the cookies have been
  // read go out without them.
  let routing = "";
  const readRouting = async (): Promise<void> => {
    const cookies = await readRoutingCookies(desktop.sessions.default.cookies);
    // Cookies a=1 and b=2 become ";a=1;b=2". The leading semicolon is needed because the text is
    // appended to the session's cookies.
    routing = cookies.map(({ name, value }) => `;${name}=${value}`).join("");
  };
  // The flag is read once, when notices are started.
  if (DebugHost.getDebugConfigFlag())
    events.on("blackboard_main_window_open", () => {
      readRouting().catch((error: unknown) => log.error("notices come from the usual server", error));
    });
  const connection = hearNotices(
    shell,
    boardSpeech(() => routing),
    "blackboard_main_window",
    {
      noticeHandler: (push: Push) => windows.tellMainWindow("receiveBlackboardNoticeInfo", push),
      connected: () => windows.tellMainWindow("blackboard_ws_connected"),
    },
  );
  events.on("blackboard_main_window_focus", () => connection.connect());
  desktop.channels.on(pageChannels.blackboard_reconnect, () => connection.reconnect());
}
