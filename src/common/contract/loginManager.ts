import { Call, lasting } from "@/common/contract/call";
import type { PublicUser, SessionFields } from "@/common/contract/account";

/** What a sign-in answers; an empty record when the server gave no session. */
export type SignInResult = Partial<Omit<SessionFields, "corpId" | "vid">> & {
  readonly lastTimeLoginCorpId?: string;
  readonly lastTimeLoginVid?: string;
  readonly isPersonalCorp?: boolean;
};

/** The account's profile; the server sends more fields than these. */
export type AccountProfile = Pick<PublicUser, "avatar" | "nickname"> & Readonly<Record<string, unknown>>;

export type LoginReport = {
  readonly sublogid: number;
  /** Also as a usage event, when the number has one. */
  readonly reportToLumiq?: boolean;
  readonly onlyReportToLumiq?: boolean;
  readonly reportToLumiqRealTime?: boolean;
  /** Also when the system has started the program at login. */
  readonly reportInLaunch?: boolean;
};

export type ReportData = Readonly<Record<string, string | number | boolean>>;

export const LoginManager = {
  followHalyxLogin: new Call<(code: { code: string; vcode: string }, retryHttpRequest?: boolean) => Promise<SignInResult>>({
    secret: [0],
  }),
  /** Signs in to another company of the account, with the session there is. */
  loginByCorpId: new Call<(choice: { corpId: string; retryHttpRequest?: boolean }) => Promise<{ readonly vid: string }>>(),
  /** Signs in with the stored token. */
  silentLogin: new Call<() => Promise<unknown>>(),
  /** The shell only waits for it: the answer is the failure marker even after a renewal. */
  silentFollowHalyxLogin: new Call<() => Promise<unknown>>(),
  /** Takes the session that a sign-in page has brought: cookies as text, "name=value;…". False when it can't, or there is none in them. */
  setCookie: new Call<(cookies: string) => Promise<boolean>>({ secret: [0] }),
  setLastTimeLoginInfo: new Call<(corpId?: string, vid?: string) => Promise<void>>(),
  /** Fetches the key of the company's directory: "" when the server has none, false when it can't be asked. */
  checkContactTicket: new Call<() => Promise<boolean | "">>(lasting),
  clearLoginInfoBeforeAppQuit: new Call<() => Promise<void>>(),
  clearLoginAccountInfo: new Call<() => Promise<void>>(),
  forceToLoginPage: new Call<(reason?: string) => Promise<void>>(),
  loginOut: new Call<() => Promise<void>>(),
  /** Leads to the sign-in page, where the member chooses another company. */
  switchCompany: new Call<() => Promise<void>>(),
  checkDiskOpenAndVidIsAdmin: new Call<
    (corpId: string, vid: string) => Promise<{ readonly is_disk_open: boolean; readonly is_corp_admin: boolean }>
  >(),
  /** Has a code sent to the phone; the answer has none of it. */
  getVerifyCode: new Call<(countryCode: string, phone: string) => Promise<unknown>>({ secret: [1] }),
  /** Binds the phone to the account; fails with the server's `ret` when the code is wrong. */
  checkVerifyCode: new Call<(code: string, countryCode: string, phone: string) => Promise<void>>({ secret: [0, 2] }),
  /** "" when the server does not tell. */
  getUserName: new Call<(corpId: string, vid: string) => Promise<string>>(),
  getUserInfoFromCGI: new Call<(corpId: string, vid: string) => Promise<AccountProfile>>(),
  reportLoginIDKey: new Call<(report: LoginReport, data?: ReportData) => Promise<void>>(),
  reportLoginInfoToLumiq: new Call<(event: string, data?: ReportData, isRealTime?: boolean) => Promise<void>>(),
};
