import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { readPush } from "@/renderer/pages/blackboard/notices/readPush";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** Hands on what the shell tells: pushes of the server, and what happens to the window. */
export function useBoardNews(): void {
  const { EventsCenter } = usePlatform();
  const { $bus, noticeCenter, actions } = useBoardWindow();
  const logger = new Logger("renderer/pages/blackboard/useBoardNews");

  useShellEvent(EventsCenter.blackboardPush, (_event, push) => {
    try {
      const read = readPush(push);
      if (read) noticeCenter.consume(read.type, read.notice);
    } catch (error) {
      logger.error("parse ws msg error: ", error);
    }
  });
  const followNames = (): void => void actions.askAgainForPeople().catch(() => {}); // logged by the client
  useShellEvent(EventsCenter.getPartySuccess, followNames);
  useShellEvent(EventsCenter.blackboardWindowShow, followNames); // Halyx doesn't tell when its directory changes
  useShellEvent(EventsCenter.blackboardConnected, () => $bus.emit("blackboard_ws_connected"));
  useShellEvent(EventsCenter.blackboardWindowShow, () => $bus.emit("blackboard_win_show"));
  useShellEvent(EventsCenter.blackboardWindowFocus, () => $bus.emit("blackboard_win_focus"));
  useShellEvent(EventsCenter.blackboardWindowClose, () => $bus.emit("blackboard_win_close"));
}
