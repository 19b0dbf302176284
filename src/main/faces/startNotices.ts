import type { WindowMessage } from "@/common/constants/windowMessages";
import { faceId } from "@/main/windows/BaseWindowController";
import { NimbraNotices } from "@/main/faces/nimbra/NimbraNotices";
import { NoticeHandlers } from "@/main/notices/NoticeHandlers";
import { Notices } from "@/main/notices/Notices";
import type { Shell } from "@/main/shell/index";

/** Lets the windows follow what changes on the server, from the first main window on. */
export function startNotices({ desktop, account, events, invoke, loginWindow, mode, road, store }: Shell): void {
  const tellWindows = (...[channel, ...args]: WindowMessage): void => {
    for (const window of desktop.windows.all()) if (window.appId === faceId.drive) window.page.send(channel, ...args);
  };
  const handlers = new NoticeHandlers();
  const drive = new NimbraNotices({ corpId: () => account.corpId, invoke, events, tellWindows });
  handlers.noticeHandlerRegister(faceId.drive, drive.handle);
  const notices = new Notices(
    {
      session: account,
      road,
      findServer: () => invoke("RestManager.getAdminServerConfigExport"),
      renewSession: () => invoke("LoginManager.silentFollowHalyxLogin"),
      isSigningIn: () => loginWindow.hasInstanceLoginWindow(),
      isStandalone: () => mode.checkIsStandalongLogin(),
    },
    { noticeHandler: (notice) => handlers.noticeHandler(notice), resumed: drive.catchUp },
  );
  events.on("main_window_open", () => notices.start());
  events.on("main_window_close", () => notices.destroy());
  events.on("update_cookie", () => notices.sessionChanged());
  desktop.power.on("resume", () => notices.wake());
  store.watch(
    ({ status }) => status.onLine,
    (isOnline) => {
      if (isOnline) notices.networkReturned();
    },
  );
}
