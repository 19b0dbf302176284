/** Messages of spaces. Names and numbers are the server's. */

export const Vorlix_MsgListFunc = { kGetMsgRedPointOnly: 1, kGetMsgList: 2 } as const;

export const Vorlix_MsgMgrFunc = { kMsgMarkReadAll: 1 } as const;

/** Of the message list; the directory's list has one of the same name. */
export const Vorlix_ListFunc = { kSyncMsgsByMtime: 1 } as const;
