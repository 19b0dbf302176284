import { Call, lasting } from "@/common/contract/call";

/** The session of the signed-in member. Every field is a text; an empty one is not known. */
export type SessionFields = {
  readonly vlUin: string;
  readonly nimbraUin: string;
  readonly vlSid: string;
  readonly vlSkey: string;
  readonly vlDataTicket: string;
  readonly vlHxticket: string;
  /** The token for a later sign-in without the host app; empty when there is none. */
  readonly vlUinPwd: string;
  readonly corpId: string;
  readonly vid: string;
};

/** A member's row in the public store. */
export type User = Omit<SessionFields, "corpId" | "vid"> & {
  readonly lastTimeLoginCorpId: string;
  readonly lastTimeLoginVid: string;
  readonly nickname: string;
  readonly avatar: string;
  readonly rootDirectory: string;
  /** Milliseconds since the epoch. */
  readonly loginTime: number;
  readonly isPersonalCorp: boolean;
};

/** What pages may know of the account: everything but its credentials. */
export type PublicUser = Omit<User, "vlSid" | "vlSkey" | "vlDataTicket" | "vlHxticket" | "vlUinPwd"> & {
  readonly mobile: string;
};

/** The company that the account is signed in to. */
export type SignedInCorp = {
  readonly corpid: string;
  readonly corpId: string;
  readonly vid: string;
  readonly isPersonalCorp: boolean;
};

export const loginAccount = {
  getUserInfo: new Call<() => PublicUser>(lasting),
  /** Empty texts while nobody is signed in. */
  getCorpInfo: new Call<() => SignedInCorp>(),
};
