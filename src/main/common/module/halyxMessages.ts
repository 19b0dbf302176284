import type { Invoke } from "@/common/contract/calls";
import type { HalyxVidReply } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import type { App } from "@/desktop/types";
import type { HalyxTransport } from "@/main/base/appConnect/HalyxSocket";
import type { LoginController } from "@/main/common/controller/LoginController";
import type { LoginWindowController } from "@/main/common/controller/WindowController/LoginWindowController";
import type { AppConnectionManager } from "@/main/common/module/AppConnectionManager";
import type { NimbraWindowController } from "@/main/nimbra/controller/NimbraWindowController";

export type HalyxMessageParts = {
  readonly transport: HalyxTransport;
  readonly halyx: AppConnectionManager;
  readonly account: LoginController;
  readonly driveWindows: NimbraWindowController;
  readonly loginWindow: LoginWindowController;
  readonly invoke: Invoke;
  readonly app: App;
};

/** Obeys what Halyx sends of its own accord. */
export function listenToHalyx(parts: HalyxMessageParts): void {
  const log = new Logger("main/common/module/appConnect");
  const on = <R>(name: string, handle: (record: R) => Promise<void>): void => {
    parts.transport.on<R>(name, (record) => {
      log.info(name, record);
      handle(record).catch((error: unknown) => log.error(`${name} fail`, error));
    });
  };
  on("halyx_didLogin", () => followMember(parts));
  on<{ data?: { logout?: boolean } }>("halyx_didLogout", async ({ data }) => {
    try {
      if (data?.logout) await parts.invoke("LoginManager.clearLoginAccountInfo");
    } finally {
      parts.app.quit();
    }
  });
}

/** Halyx has signed a member in, the one we know or another. */
async function followMember({ halyx, account, driveWindows, loginWindow, invoke }: HalyxMessageParts): Promise<void> {
  let reply: HalyxVidReply;
  try {
    reply = await halyx.halyx_getVid({ isNotNeedCode: true });
  } catch {
    if (loginWindow.hasInstanceLoginWindow()) await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
    return;
  }
  if (reply.ret === -2) {
    driveWindows.closeAllWindows();
    await loginWindow.openLoginWindow({ from: "loginOpenDisk" });
    return;
  }
  if (reply.ret !== 0) return;
  const vid = reply.data?.vid ?? "";
  if (!account.hasLogined || loginWindow.hasInstanceLoginWindow())
    await loginWindow.openLoginWindow({ from: "followHalyxLogin" });
  else if (vid !== "" && String(vid) !== account.vid)
    await invoke("LoginManager.forceToLoginPage", "loginOutBecauseOfConflictWithHalyx");
}
