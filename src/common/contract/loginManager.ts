import type { SessionFields } from "@/common/contract/account";

/** What a sign-in answers; an empty record when the server gave no session. */
export type SignInResult = Partial<Omit<SessionFields, "corpId" | "vid">> & {
  readonly lastTimeLoginCorpId?: string;
  readonly lastTimeLoginVid?: string;
  readonly isPersonalCorp?: boolean;
};

export type LoginManagerCalls = {
  "LoginManager.followHalyxLogin": (code: { code: string; vcode: string }, retryHttpRequest?: boolean) => Promise<SignInResult>;
  /** The shell only waits for it: the answer is the failure marker even after a renewal. */
  "LoginManager.silentFollowHalyxLogin": () => Promise<unknown>;
  "LoginManager.setLastTimeLoginInfo": (corpId: string, vid: string) => Promise<void>;
  "LoginManager.clearLoginInfoBeforeAppQuit": () => Promise<void>;
  "LoginManager.clearLoginAccountInfo": () => Promise<void>;
  "LoginManager.forceToLoginPage": (reason: string) => Promise<void>;
  "LoginManager.loginOut": () => Promise<void>;
};

export const loginManagerCallable: Readonly<Record<keyof LoginManagerCalls, true>> = {
  "LoginManager.followHalyxLogin": true,
  "LoginManager.silentFollowHalyxLogin": true,
  "LoginManager.setLastTimeLoginInfo": true,
  "LoginManager.clearLoginInfoBeforeAppQuit": true,
  "LoginManager.clearLoginAccountInfo": true,
  "LoginManager.forceToLoginPage": true,
  "LoginManager.loginOut": true,
};
