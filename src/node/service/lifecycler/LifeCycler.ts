import type { SessionFields } from "@/common/contract/account";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { name, version } from "@/common/packageFacts";
import type { Preference } from "@/common/node/Preference";
import type { PathDamon } from "@/node/service/login/PathDamon";

/** Something that works for an account from its sign-in on. Nobody waits for it. */
type SignInStep = () => unknown;

type Who = Pick<SessionFields, "vlUin" | "nimbraUin" | "corpId" | "vid">;

const detail = `App detail: name[${name}] version[${version}]`;

/** Starts what belongs to an account once somebody has signed in. Its hooks log their failures and never fail. */
export class LifeCycler implements ServiceOf<"LifeCycler"> {
  private readonly log = new Logger("LifeCycler");
  private markLogin = (): void => {};
  private readonly firstLogin = new Promise<void>((resolve) => (this.markLogin = resolve));

  constructor(
    private readonly pathDamon: PathDamon,
    private readonly preference: Preference,
  ) {}

  /** The account's drive folder is there before anything asks for it. */
  async onLoginSuccessBeforeSaveCookie(vlUin: string): Promise<void> {
    this.log.info(`onLoginSuccessBeforeSaveCookie vlUin = ${vlUin}`, detail);
    try {
      await this.pathDamon.ensureDriveRootExist(vlUin);
    } catch (error) {
      this.log.error("there is no drive folder", error);
    }
  }

  /** After each sign-in and change of company. The steps begin in this order. */
  async onAppDidLogin({ vlUin, vid, corpId, nimbraUin }: Who, steps: readonly SignInStep[]): Promise<void> {
    this.log.info("onAppDidLogin", { vlUin, vid, corpId, nimbraUin }, detail);
    this.markLogin();
    for (const step of steps) void this.begin(step);
    await this.preference.set("client_lastLoginInfoForLoginReport", JSON.stringify({ corpId, vid }), true);
  }

  private async begin(step: SignInStep): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.log.error("onEnterMainWindow catched error ", error);
    }
  }

  /** Done as soon as somebody has signed in for the first time. */
  waitAppDidLoginPromise(): Promise<void> {
    return this.firstLogin;
  }

  /** From the first time on, the program may offer its shortcut for the desktop. */
  async onEnterMainWindow(): Promise<void> {
    await this.preference.set("NimbraWindowShown", 1);
  }

  onRoomListFetched(): void {
    this.log.info("onRoomListFetched ");
  }

  onMainProcessExit(code: number): void {
    this.log.info(`onExit code = ${code}`, detail);
  }
}
