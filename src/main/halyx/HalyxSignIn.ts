import type { Invoke } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { AppConnectionManager } from "@/main/halyx/AppConnectionManager";

/** Scenes that the sign-in page explains. */
type SignInFailure = "halyxGetVidFail" | "followHalyxLoginFail" | "loginOpenDisk" | "certificateFail" | "wrongClock";

/** What a failed connection says of the server's certificate: a clock that is years behind finds each one too young. */
const certificateFailures: ReadonlyArray<readonly [says: string, SignInFailure]> = [
  ["certificate is not yet valid", "wrongClock"],
  ["certificate has expired", "certificateFail"],
];

const driveNotOpen = -2;

/** Signs the member in as Halyx knows him. */
export class HalyxSignIn {
  private readonly log = new Logger("HalyxSignIn");

  constructor(
    private readonly halyx: Pick<AppConnectionManager, "halyx_getVid">,
    private readonly invoke: Invoke,
    /** Waits until the local service answers. */
    private readonly serviceReady: () => Promise<void>,
  ) {}

  /** Answers what stands in the way, if anything does. */
  async follow(): Promise<SignInFailure | undefined> {
    await this.serviceReady();
    try {
      const { ret, data } = await this.halyx.halyx_getVid();
      if (ret === driveNotOpen) return "loginOpenDisk";
      if (ret !== 0 || !data?.code) return "halyxGetVidFail";
      return await this.signIn({ code: data.code, vcode: data.vcode ?? "" });
    } catch (error) {
      this.log.error("halyx_getVid fail", error);
      return "halyxGetVidFail";
    }
  }

  private async signIn(code: { readonly code: string; readonly vcode: string }): Promise<SignInFailure | undefined> {
    try {
      const session = await this.invoke("LoginManager.followHalyxLogin", code);
      if (!session?.vlSid) return "followHalyxLoginFail";
      await this.enterCompany(session.lastTimeLoginCorpId ?? "", session.lastTimeLoginVid ?? "");
      return undefined;
    } catch (error) {
      this.log.error("followHalyxLogin fail", error);
      return certificateFailures.find(([says]) => String(error).includes(says))?.[1] ?? "followHalyxLoginFail";
    }
  }

  /** What each sign-in ends with, before the main window opens. */
  async enterCompany(corpId: string, vid: string): Promise<void> {
    const { invoke } = this;
    await invoke("LoginManager.setLastTimeLoginInfo", corpId, vid);
    await invoke("CorpManager.updateCorpLoginTime", corpId);
    await invoke("CorpManager.setCorpIdIntoCookie", corpId);
    await invoke("CorpManager.getCorpList", false).catch((error: unknown) => this.log.error("getCorpList err:", error));
  }
}
