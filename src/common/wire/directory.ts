/** The company directory and its administration. Names and numbers are the server's. */

export const Vorlix_PartyFunc = { kPartyTree: 1, kGetArchChange: 2, kGetArchNodeData: 3, kTestGetArchNodeData: 4 } as const;

export const Vorlix_PartyReturnType = { kReturnJson: 1, kReturnPbBinary: 2, kReturnCSV: 3 } as const;

export const Vorlix_MemberFunc = { kGetAllCorpMember: 1, kGetSomeMember: 2 } as const;

export const Vorlix_ArchNodeFunc = { kArchNodeByPb: 1 } as const;

export const Hxcorplogic_ArchNodeType = { E_ARCH_NODE_USER: 1, E_ARCH_NODE_DEPARTMENT: 2, E_ARCH_NODE_CORP_REF: 3 } as const;

/** Of the directory's list; the message list has one of the same name. */
export const Vorlix_ListFunc = { kListTkFriend: 1, kListRecentContacts: 4 } as const;

export const Vorlix_AddrMemberMgrFunc = { kInviteTkFriend: 7 } as const;

export const Vorlix_MemberMgrFunc = { kAddMember: 1, kUpdateMember: 2, kDelMember: 3, kGetMemberInfo: 4 } as const;

export const Vorlix_PartyMgrFunc = { kAddParty: 1, kUpdateParty: 2, kDelParty: 3 } as const;

export const Vorlix_MoveOperation = { kMoveUp: 1 } as const;

export const Vorlix_SmsCodeType = { kVlDiskRegisterCorp: 1, kVlDiskBindMobile: 2 } as const;

export const Vorlix_ActiveFunc = { kGetProfileInfo: 1, kActiveHalyx: 2 } as const;

/** Administrators get a chat room with the support, everybody else a page. */
export const Vorlix_ContactUsFunc = { kContactUsAdmin: 1, kContactUsMember: 2 } as const;
