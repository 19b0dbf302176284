import type { User } from "@/common/contract/account";

/** A company in which the account is a member. */
export type CorpItem = {
  readonly corpid: string;
  readonly name: string;
  readonly vid: string;
  readonly logo: string;
  readonly acct_type: number;
  readonly is_personal_corp: boolean;
};

export type CorpList = {
  readonly targetUser: Omit<User, "vlSid" | "vlSkey" | "vlDataTicket" | "vlHxticket" | "vlUinPwd"> | null;
  readonly targetCorpList: ReadonlyArray<{ readonly corpid: string; readonly corpInfo: CorpItem }>;
  readonly currentCorpId: string;
};

export type CorpManagerCalls = {
  /** `isLocal`: what is known already; else the server is asked, and its failure gives the local answer. */
  "CorpManager.getCorpList": (isLocal: boolean) => Promise<CorpList>;
  "CorpManager.updateCorpLoginTime": (corpId: string) => Promise<void>;
  "CorpManager.setCorpIdIntoCookie": (corpId: string) => Promise<void>;
};

export const corpManagerCallable: Readonly<Record<keyof CorpManagerCalls, true>> = {
  "CorpManager.getCorpList": true,
  "CorpManager.updateCorpLoginTime": true,
  "CorpManager.setCorpIdIntoCookie": true,
};
