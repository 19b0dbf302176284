/*
 * Follows the host messenger when it goes on or off line, signs a member in or signs one out. The
 * listeners are set up once by listenToHalyx; a sign-in runs followMember, which asks who the
 * member is and then leaves things alone, opens the login window or forces a new login.
 */
import type { HalyxVidReply } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import { broadcast } from "@/main/common/controller/broadcast";
import type { Shell } from "@/main/shell";

/** Obeys what Halyx sends of its own accord. */
export function listenToHalyx(shell: Shell): void {
  const log = new Logger("main/common/module/appConnect");
  const on = <R>(name: string, handle: (record: R) => Promise<void>): void => {
    shell.transport.on<R>(name, (record) => {
      log.info(name, record);
      // Nobody awaits a handler, so its rejection has to end here in the log.
      handle(record).catch((error: unknown) => log.error(`${name} fail`, error));
    });
  };
  shell.transport.onLink((isOnline) => {
    // The account is updated before pages hear of the change, so one that asks back finds the new
    // state.
    shell.account.setHalyxOnline(isOnline);
    broadcast(shell.desktop, "HalyxAppOnlineChange", isOnline);
  });
  on("halyx_didLogin", () => followMember(shell));
  on<{ data?: { logout?: boolean } }>("halyx_didLogout", async ({ data }) => {
    try {
      if (data?.logout) await shell.invoke("LoginManager.clearLoginAccountInfo");
    } finally {
      // Stands in finally so that the program quits even when clearing the account fails; the
      // error still reaches the log.
      shell.desktop.app.quit();
    }
  });
}

/** Halyx has signed a member in, the one we know or another. */
async function followMember({ halyx, account, driveWindows, loginWindow, invoke }: Shell): Promise<void> {
  let reply: HalyxVidReply;
  try {
    reply = await halyx.halyx_getVid({ isNotNeedCode: true });
  } catch {
    // Without an answer the session stays as it is; only a login window already open is called up
    // again.
    if (loginWindow.hasInstanceLoginWindow()) await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
    return;
  }
  // Its failures are logged and not thrown, so the sign-in is followed either way.
  await halyx.halyx_getHalyxProxyConfig(); // it may have changed with the member
  if (reply.ret === -2) {
    driveWindows.closeAllWindows();
    await loginWindow.openLoginWindow({ from: "loginOpenDisk" });
    return;
  }
  if (reply.ret !== 0) return;
  const vid = reply.data?.vid ?? "";
  // With a member signed in here and no login window, the ids decide: a vid of 12 against the
  // account's "12" changes nothing, 13 forces a new login, and an empty one is ignored.
  if (!account.hasLogined || loginWindow.hasInstanceLoginWindow())
    await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
  else if (vid !== "" && String(vid) !== account.vid)
    await invoke("LoginManager.forceToLoginPage", "loginOutBecauseOfConflictWithHalyx");
}
