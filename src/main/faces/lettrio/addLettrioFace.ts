import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Logger } from "@/common/logsink";
import { getUserAgent } from "@/main/account/getUserAgent";
import { addOfflineCache } from "@/main/faces/lettrio/addOfflineCache";
import { DocumentSession } from "@/main/faces/lettrio/DocumentSession";
import { LettrioNotices } from "@/main/faces/lettrio/LettrioNotices";
import { LettrioSchemaProtocolController } from "@/main/faces/lettrio/LettrioSchemaProtocolController";
import { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";
import { faceId } from "@/main/windows/BaseWindowController";

/** Gives online documents their windows. Answers what pages may call of them by name. */
export function addLettrioFace(shell: Shell) {
  const { desktop, halyx, invoke, mode } = shell;
  const session = new DocumentSession(desktop.sessions.named(LETTRIO_TYPE.SESSION_PARTITION).cookies, invoke);
  const windows = new LettrioWindowController({
    desktop,
    events: shell.events,
    invoke,
    session,
    getUserAgent: () => getUserAgent(desktop.sessions.default, halyx, mode),
  });
  shell.commonWindows.addFace(windows);
  endWithMember(shell, windows, session);
  addNotices(
    shell,
    windows,
    addOfflineCache(shell, () => {}),
  );
  return {
    LettrioWindowController: windows,
    LettrioSchemaProtocolController: new LettrioSchemaProtocolController(windows),
  } satisfies Partial<ShellModuleTable>;
}

function addNotices(shell: Shell, windows: LettrioWindowController, clearOfflineCache: () => void): void {
  const { account, driveWindows, events, invoke, notices, offlineState } = shell;
  const { handle } = new LettrioNotices({
    corpId: () => account.corpId,
    events,
    invoke,
    offlineState,
    clearOfflineCache,
    tellMainWindow: (...[channel, ...args]) => windows.getWindowByBizId("main")?.page.send(channel, ...args),
    tellDrive: (...[channel, ...args]) => driveWindows.getInstanceMainWindow()?.page.send(channel, ...args),
  });
  notices.noticeHandlerRegister(faceId.docs, handle);
}

/** The next member finds neither documents nor cookies of the last one. */
function endWithMember({ account, events }: Shell, windows: LettrioWindowController, session: DocumentSession): void {
  const log = new Logger("addLettrioFace");
  const memberNow = (): string => (account.corpId && account.vid ? `${account.corpId}/${account.vid}` : "");
  let member = memberNow();
  const end = (): void => {
    const ended = Promise.all([windows.closeAllWindows(), session.end()]);
    ended.catch((error: unknown) => log.error("documents' cookies are left", error));
  };
  events.on("loginOut", end);
  events.on("update_cookie", () => {
    const now = memberNow();
    if (member !== "" && member !== now) end();
    member = now;
  });
}
