import { driveFolderKey } from "@/common/constants/driveFolderKey";
import type { PublicUser, SessionFields, User } from "@/common/contract/account";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import { OSUtils } from "@/common/OSUtils";
import { sessionCookies } from "@/common/wire/session";
import type { Cookies } from "@/desktop/types";
import { driveOrigin, routeToTestServer } from "@/main/account/routeToTestServer";
import type { ShellModule } from "@/main/lib/ShellModule";

/** The names under which the session lies in the preferences. */
const cookieFields = { ...sessionCookies, corpId: "corpId", vid: "vid" } as const satisfies Record<string, keyof SessionFields>;

const cookies = Object.entries(cookieFields);

/** These lie in the local service's store, the secret ones sealed, and never under their own names in the preferences. */
const userFields: Readonly<Record<keyof User, true>> = {
  vlUin: true,
  nimbraUin: true,
  vlSid: true,
  vlSkey: true,
  vlDataTicket: true,
  vlHxticket: true,
  vlUinPwd: true,
  lastTimeLoginCorpId: true,
  lastTimeLoginVid: true,
  nickname: true,
  avatar: true,
  rootDirectory: true,
  loginTime: true,
  isPersonalCorp: true,
};

const platformNames: Partial<Record<NodeJS.Platform, string>> = { darwin: "MacOS", win32: "Windows" };

/** What a sign-in must have brought before it counts. */
const neededFields = ["vlSid", "vlUin", "nimbraUin", "vlSkey", "corpId", "vid"] as const;

/** What the sign-in state tells the windows. */
type LoginAnnouncer = {
  /** Windows' copies of the fields are old. */
  fieldsChanged(): void;
  /** The session has changed; windows read it anew. */
  cookieChanged(cookies: Readonly<Record<string, unknown>>): void;
  /** Once in the life of the process: a sign-in is complete. */
  didLogin(session: SessionFields): void;
  /** The sign-in page has finished. */
  loginIn(): void;
};

/** The session as the shell keeps it for windows, for Halyx, and for the local service over its restarts. */
export class LoginController implements SessionFields, ShellModule<"loginAccount"> {
  vlSid = "";
  vlUin = "";
  nimbraUin = "";
  vlSkey = "";
  vlDataTicket = "";
  vlUinPwd = "";
  vlHxticket = "";
  corpId = "";
  vid = "";
  user: PublicUser | undefined;
  isHalyxAppOnline = true;
  private readonly log = new Logger("LoginController");
  private appDidLogin = false;

  constructor(
    private readonly preference: Preference,
    private readonly announcer: LoginAnnouncer,
    private readonly openExternal: (address: string) => Promise<void>,
    private readonly cookies: Cookies,
  ) {}

  /** Takes up the session of the last run. */
  async restore(): Promise<void> {
    for (const [cookie, field] of cookies) this[field] = await this.getCookie({ name: cookie });
  }

  /** Whether there is a session to go on with; whether the server still knows it is found out by the local service. */
  get hasLogined(): boolean {
    return neededFields.every((field) => this[field] !== "");
  }

  get rootDirectory(): string | undefined {
    return this.user?.rootDirectory;
  }

  /** Without an account number nobody is signed in. */
  async updateUser(user: PublicUser): Promise<void> {
    this.user = user.vlUin === "" ? undefined : user;
    this.announcer.fieldsChanged();
    if (this.user) await this.preference.set(driveFolderKey(user.vlUin), user.rootDirectory, true);
  }

  setHalyxOnline(isOnline: boolean): void {
    this.isHalyxAppOnline = isOnline;
    this.announcer.fieldsChanged();
  }

  /** Takes session fields, and any further values that requests to the drive server carry. */
  async setCookie(values: Readonly<Record<string, unknown>> = {}): Promise<void> {
    for (const [, field] of cookies) {
      const value = values[field];
      const isNoTicket = field === "vlHxticket" && value === "NULL";
      if (!isNoTicket && (typeof value === "string" || typeof value === "number")) this[field] = String(value);
    }
    const merged = { ...values, ...Object.fromEntries(cookies.map(([cookie, field]) => [cookie, this[field]])) };
    for (const [name, value] of Object.entries(merged))
      if (!Object.hasOwn(userFields, name)) await this.preference.set(name, value, true);
    this.announcer.fieldsChanged(); // before the message: pages read them when they hear of it
    this.announcer.cookieChanged(merged);
    this.announceLogin();
  }

  async getCookie({ name }: { name: string }): Promise<string> {
    return String((await this.preference.get<string>(name)) ?? "");
  }

  /** All stored values that are no records, the shell's other preferences among them: callers leave out what is no cookie. */
  async getAllCookie(): Promise<Readonly<Record<string, string | number | boolean>>> {
    const values = Object.entries((await this.preference.getAll()) ?? {});
    return Object.fromEntries(values.filter(([, value]) => typeof value !== "object")) as Record<string, string>;
  }

  /** Starts Halyx or brings it forward. */
  async openHalyxApp(): Promise<void> {
    await this.tryToOpenHalyx();
  }

  /** False when the system knows no Halyx. */
  async tryToOpenHalyx(): Promise<boolean> {
    try {
      await this.openExternal("halyx://");
      return true;
    } catch (error) {
      this.log.error("openHalyxApp fail", error);
      return false;
    }
  }

  getLoginDevice(): { readonly platform: string; readonly hostname: string } {
    const { platform } = process;
    return { platform: platformNames[platform] ?? platform, hostname: OSUtils.getHardcodeHostname() };
  }

  /** One that leads a developer's requests: "" when there is none. */
  async getOldCookie({ name }: { readonly name: string }): Promise<string> {
    const [cookie] = await this.cookies.get({ url: driveOrigin(), name });
    return cookie?.value ?? "";
  }

  async setTollaan(name: string, tag: string): Promise<void> {
    await this.preference.set("tollanName", name);
    await this.preference.set("tollanTag", tag);
    await routeToTestServer(this.cookies, this.preference);
  }

  emit(event: "loginIn"): void {
    if (event === "loginIn" && this.hasLogined) this.announcer.loginIn();
  }

  /** Called whenever the session may have become complete. */
  announceLogin(): void {
    if (this.appDidLogin || !this.hasLogined) return;
    this.appDidLogin = true;
    this.announcer.didLogin(this);
  }
}
