/** Messages of spaces, and those of the notification centre. Names and numbers are the server's. */

export const Vorlix_MsgListFunc = { kGetMsgRedPointOnly: 1, kGetMsgList: 2 } as const;

export const Vorlix_MsgMgrFunc = { kMsgMarkReadAll: 1 } as const;

/** Of the message list; the directory's list has one of the same name. */
export const Vorlix_ListFunc = { kSyncMsgsByMtime: 1 } as const;

export const Vorlix_NotifyCenterFunc = { kGetNotifyList: 1, kGetNotifyRedPoint: 2 } as const;

/** `type` of a message in the notification centre. */
export const MessageType = {
  text: 1,
  spaceEvent: 3,
  documentMention: 5,
  documentShared: 9,
  fileForwarded: 11,
  recalled: 12,
  boardMention: 13,
  markdown: 14,
} as const;

/** `msgtype` within its card: what has happened. */
export const SpaceEvent = {
  MT_BeAddMember: 1,
  MT_NewMember: 2,
  MT_ModifyAcl: 4,
  MT_RenameAcl: 5,
  MT_DelFromAcl: 6,
  MT_ModifyFile: 7,
  MT_DelFile: 8,
} as const;
