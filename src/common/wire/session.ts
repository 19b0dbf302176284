/** Opening and keeping a session with the drive service. Names and numbers are the server's. */

export const Nimbra_ProductType = { kUnknowProduct: 0, kNimbra: 1, kLettrio: 2, kPollaro: 3, kBlackBoard: 4 } as const;

/** How a member signs in: on the desktop with a code of the host app, a stored token, or the current session. */
export const Nimbra_FromType = {
  kUnknowFrom: 0,
  kHalyxPc: 1,
  kHalyxH5: 2,
  kHalyxApp: 3,
  kHalyxScanWeb: 4,
  kHalyxScanApp: 6,
  kTalkoraMina: 8,
  kTalkoraMp: 9,
  kTalkoraScanApp: 10,
  kTalkoraScanWeb: 11,
  kTalkoraMinaWithToken: 12,
  kVorlixWeb: 20,
  kCorvelWeb: 21,
  kOaWeb: 22,
  kPwd: 90,
  kSid: 91,
  kNimbraToken: 92,
  kOldOaCode: 93,
  kStaffLogin: 98,
  kAutoTest: 99,
} as const;

export const Nimbra_AcctType = { kUnknowAcct: 0, kTalkoraAcct: 1, kHalyxAcct: 2 } as const;

export const Nimbra_ChannelType = {
  kUnknowChannel: 0,
  kChannelAppForHalyx: 1,
  kChannelAppIndependent: 2,
  kChannelWeb: 3,
  kChannelHalyxApp: 4,
  kChannelTalkoraMina: 5,
} as const;

export const Vorlix_LogoutFunc = { kLogoutApp: 1 } as const;

/** `head.ret` of a reply whose session has run out. */
export const outOfSession = -20002;

/** The session still counts, but the server wants a new one. */
export const sessionToRenew = -20022;

/** The cookies that carry a session, each with the session field that holds its value. */
export const sessionCookies = {
  vl_uin: "vlUin",
  nimbra_uin: "nimbraUin",
  nimbra_sid: "vlSid",
  nimbra_skey: "vlSkey",
  nimbra_ticket: "vlDataTicket",
  vl_hxticket: "vlHxticket",
  nimbra_pwd: "vlUinPwd",
} as const;

type SignInFields = Readonly<Record<"vlSid" | "nimbraUin" | "vlSkey" | "vlHxticket" | "vlDataTicket", string>>;

/** By name, the cookies that say who asks, and no more. */
export const signInCookies = (session: SignInFields) => ({
  nimbra_sid: session.vlSid,
  nimbra_uin: session.nimbraUin,
  nimbra_skey: session.vlSkey,
  vl_hxticket: session.vlHxticket,
  nimbra_ticket: session.vlDataTicket,
});
