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

export type LoginManagerCalls = {
  "LoginManager.followHalyxLogin": (code: { code: string; vcode: string }, retryHttpRequest?: boolean) => Promise<SignInResult>;
  /** Signs in to another company of the account, with the session there is. */
  "LoginManager.loginByCorpId": (choice: { corpId: string; retryHttpRequest?: boolean }) => Promise<{ readonly vid: string }>;
  /** Signs in with the stored token. */
  "LoginManager.silentLogin": () => Promise<unknown>;
  /** The shell only waits for it: the answer is the failure marker even after a renewal. */
  "LoginManager.silentFollowHalyxLogin": () => Promise<unknown>;
  /** Takes the session that a sign-in page has brought: cookies as text, "name=value;…". */
  "LoginManager.setCookie": (cookies: string) => Promise<void>;
  "LoginManager.setLastTimeLoginInfo": (corpId?: string, vid?: string) => Promise<void>;
  /** Fetches the key of the company's directory. False when the server can't be reached or has none. */
  "LoginManager.checkContactTicket": () => Promise<boolean>;
  "LoginManager.clearLoginInfoBeforeAppQuit": () => Promise<void>;
  "LoginManager.clearLoginAccountInfo": () => Promise<void>;
  "LoginManager.forceToLoginPage": (reason?: string) => Promise<void>;
  "LoginManager.loginOut": () => Promise<void>;
  /** Leads to the sign-in page, where the member chooses another company. */
  "LoginManager.switchCompany": () => Promise<void>;
  "LoginManager.checkDiskOpenAndVidIsAdmin": (
    corpId: string,
    vid: string,
  ) => Promise<{ readonly is_disk_open: boolean; readonly is_corp_admin: boolean }>;
  /** Has a code sent to the phone; the answer has none of it. */
  "LoginManager.getVerifyCode": (countryCode: string, phone: string) => Promise<unknown>;
  /** Binds the phone to the account; fails with the server's `ret` when the code is wrong. */
  "LoginManager.checkVerifyCode": (code: string, countryCode: string, phone: string) => Promise<void>;
  /** "" when the server does not tell. */
  "LoginManager.getUserName": (corpId: string, vid: string) => Promise<string>;
  "LoginManager.getUserInfoFromCGI": (corpId: string, vid: string) => Promise<AccountProfile>;
  "LoginManager.reportLoginIDKey": (report: LoginReport, data?: ReportData) => Promise<void>;
  "LoginManager.reportLoginInfoToLumiq": (event: string, data?: ReportData, isRealTime?: boolean) => Promise<void>;
};

export const loginManagerCallable: Readonly<Record<keyof LoginManagerCalls, true>> = {
  "LoginManager.followHalyxLogin": true,
  "LoginManager.loginByCorpId": true,
  "LoginManager.silentLogin": true,
  "LoginManager.silentFollowHalyxLogin": true,
  "LoginManager.setCookie": true,
  "LoginManager.setLastTimeLoginInfo": true,
  "LoginManager.checkContactTicket": true,
  "LoginManager.clearLoginInfoBeforeAppQuit": true,
  "LoginManager.clearLoginAccountInfo": true,
  "LoginManager.forceToLoginPage": true,
  "LoginManager.loginOut": true,
  "LoginManager.switchCompany": true,
  "LoginManager.checkDiskOpenAndVidIsAdmin": true,
  "LoginManager.getVerifyCode": true,
  "LoginManager.checkVerifyCode": true,
  "LoginManager.getUserName": true,
  "LoginManager.getUserInfoFromCGI": true,
  "LoginManager.reportLoginIDKey": true,
  "LoginManager.reportLoginInfoToLumiq": true,
};
