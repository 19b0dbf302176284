import { Logger } from "@/common/logsink";
import type { LoginController } from "@/main/account/LoginController";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { LoginWindowController } from "@/main/windows/LoginWindowController";

type Needs = {
  readonly account: Pick<LoginController, "hasLogined">;
  readonly events: EventCenter;
  readonly loginWindow: Pick<LoginWindowController, "hasInstanceLoginWindow" | "openLoginWindow">;
};

/** What a link or Halyx wishes of a face. One wish waits for the sign-in at most: whoever clicks twice wants the second thing. */
export class MemberWish {
  private readonly log = new Logger("MemberWish");
  private giveWay = (): void => {};

  constructor(private readonly needs: Needs) {}

  /** Nothing when another wish has taken its place, or the member has signed out meanwhile. */
  async whenSignedIn<Result>(act: () => Result): Promise<Awaited<Result> | undefined> {
    const { account, loginWindow } = this.needs;
    this.giveWay();
    if (!account.hasLogined || loginWindow.hasInstanceLoginWindow()) {
      const signedIn = this.waitForSignIn();
      loginWindow
        .openLoginWindow({ from: "followHalyxLogin" })
        .catch((error: unknown) => this.log.error("nobody can sign in", error));
      if (!(await signedIn)) return undefined;
    }
    return await act();
  }

  private waitForSignIn(): Promise<boolean> {
    const { events } = this.needs;
    return new Promise((resolve) => {
      const end = (isSignedIn: boolean) => (): void => {
        for (const stopWaiting of undos) stopWaiting();
        resolve(isSignedIn);
      };
      const undos = [events.on("loginIn", end(true)), events.on("loginOut", end(false))];
      this.giveWay = end(false);
    });
  }
}
