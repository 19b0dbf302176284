import { driveSpeech, type SocketSpeech } from "@/main/notices/frames";
import { Notices } from "@/main/notices/Notices";
import type { Shell } from "@/main/shell/index";

type NoticeListeners = ConstructorParameters<typeof Notices>[1];

/** Lets the faces follow what changes on the server, from the first main window on. */
export function startNotices(shell: Shell): void {
  hearNotices(shell, driveSpeech, "main_window", {
    noticeHandler: (notice) => shell.notices.noticeHandler(notice),
    resumed: () => shell.events.emit("notices_resumed"),
  });
}

/** Keeps a socket to the drive server while that window exists, with the session of whoever is signed in. */
export function hearNotices(
  shell: Shell,
  speech: SocketSpeech,
  window: "main_window" | "blackboard_main_window",
  listeners: NoticeListeners,
): Notices {
  const { desktop, account, events, invoke, loginWindow, mode, road, store } = shell;
  const needs = {
    speech,
    session: account,
    road,
    findServer: () => invoke("RestManager.getAdminServerConfigExport"),
    renewSession: () => invoke("LoginManager.silentFollowHalyxLogin"),
    isSigningIn: () => loginWindow.hasInstanceLoginWindow(),
    isStandalone: () => mode.checkIsStandalongLogin(),
  };
  const connection = new Notices(needs, listeners);
  events.on(`${window}_open`, () => connection.start());
  events.on(`${window}_close`, () => connection.destroy());
  events.on("update_cookie", () => connection.sessionChanged());
  desktop.power.on("resume", () => connection.wake());
  store.watch(
    ({ status }) => status.onLine,
    (isOnline) => {
      if (isOnline) connection.networkReturned();
    },
  );
  return connection;
}
