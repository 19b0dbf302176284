/** Numbers that the drive server fixes. Names are the server's own. */

export const ProductType = { kUnknowProduct: 0, kNimbra: 1 } as const;

/** How a member signs in: with a code of the host app, a stored token, or the current session. */
export const FromType = { kUnknowFrom: 0, kHalyxPc: 1, kPwd: 90, kSid: 91 } as const;

export const LogoutFunc = { kLogoutApp: 1 } as const;

export const HomeFunc = { kGetBriefInfo: 1, kGetDetailInfo: 2, kGetUinClientDBKey: 3 } as const;

export const SpaceMgrFunc = { kGetSpaceList: 1 } as const;

export const SpaceType = { unset: 0, normal: 1, personal: 2, trash: 3, document: 5, sharedDocument: 6 } as const;

export const AuthType = { kUnknowAuth: 0, kDownload: 1, kEdit: 2, kManage: 3, kPreviewOnly: 4, kNoAuth: 255 } as const;

/** `head.ret` of a reply whose session has run out. */
export const outOfSession = -20002;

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
