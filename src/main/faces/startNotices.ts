import { Notices } from "@/main/notices/Notices";
import type { Shell } from "@/main/shell/index";

/** Lets the faces follow what changes on the server, from the first main window on. */
export function startNotices(shell: Shell): void {
  const { desktop, account, events, invoke, loginWindow, mode, road, store } = shell;
  const connection = new Notices(
    {
      session: account,
      road,
      findServer: () => invoke("RestManager.getAdminServerConfigExport"),
      renewSession: () => invoke("LoginManager.silentFollowHalyxLogin"),
      isSigningIn: () => loginWindow.hasInstanceLoginWindow(),
      isStandalone: () => mode.checkIsStandalongLogin(),
    },
    {
      noticeHandler: (notice) => shell.notices.noticeHandler(notice),
      resumed: () => events.emit("notices_resumed"),
    },
  );
  events.on("main_window_open", () => connection.start());
  events.on("main_window_close", () => connection.destroy());
  events.on("update_cookie", () => connection.sessionChanged());
  desktop.power.on("resume", () => connection.wake());
  store.watch(
    ({ status }) => status.onLine,
    (isOnline) => {
      if (isOnline) connection.networkReturned();
    },
  );
}
