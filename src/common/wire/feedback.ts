/** What members tell the maker's support, and its answers. Names and numbers are the server's. */

export const Vorlix_FeedbackFunc = { kGetFeedbackList: 1, kAddFeedback: 2, kGetMessageList: 3, kAddMessage: 4 } as const;

/** What a member can tell about. */
export const FeedbackFunction = { nimbra: 1, lettrio: 2, dez: 3 } as const;

/** `file_type` of what goes up with it. */
export const FeedbackFileType = { log: 1, picture: 2 } as const;

/** `content_type` of a message. */
export const SupportContent = { text: 1, picture: 2, file: 3, card: 4 } as const;

/** `msg_type` of a message: who has written it. */
export const SupportAuthor = { member: 1, support: 2 } as const;
