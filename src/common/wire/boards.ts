/** What the board server pushes, by its number. `blackid`, `postid` and `replyid` say what has changed, as far as they apply. */
export const boardPushes = {
  1: "BLACKBOARD_CHANGE",
  2: "CREATE_POST",
  3: "POST_CHANGE",
  4: "CREATE_POSTREPLY",
  5: "POSTREPLY_CHANGE",
  /** A reply that concerns the member: `floor`, and `isReply` or `isReplyAt`. */
  6: "CREATE_POSTREPLY2",
  7: "TAG_CHANGE",
  /** `share_urls` can be told apart now. */
  8: "LINK_RESOLUTION",
  9: "MY_NEW_POST",
  // With the list's broker as "hxblackboardbroker.task_list".
  10: "TASKLIST_INFO_CHANGE",
  11: "TASKLIST_TASK_CHANGE",
  12: "TASKLIST_DISCUSS_CREATE",
} as const;
export type BoardPush = (typeof boardPushes)[keyof typeof boardPushes];

export type BlackboardNotice = {
  readonly type: keyof typeof boardPushes;
  readonly blackid?: string;
  readonly postid?: string;
  readonly replyid?: string;
  readonly floor?: number;
  readonly isReply?: boolean;
  readonly isReplyAt?: boolean;
  readonly share_urls?: readonly string[];
  /** What has changed in a task list, as JSON text. */
  readonly "hxblackboardbroker.task_list"?: { readonly json_data: string };
};

/** `head.ret` of the board server that somebody acts on. */
export const BoardResult = {
  /** The board is private now, archived or gone. */
  notReadable: -54009,
  /** Too short, or without the attachment that the board asks for. */
  againstRules: -54016,
} as const;

/** `head.ret` when the session has ended. */
export const endedSession: readonly number[] = [-20002, -20042, -20034];

/** Where a board's method is asked for, but for the addresses that are fixed. */
export const boardPath = (method: string): string => `/blackboard/${method.toLowerCase()}`;
export const boardPaths = {
  login: "/disklogin/login?f=json",
  batchGetShareUrlInfo: "/board/batchgetshareurlinfo",
  uploadPic: "/blackboard/uploadpic",
  downloadPic: "/blackboard/downloadpic",
} as const;

/** Below the program's own folder: pictures that a window opens or has just been given. */
export const boardPictureFolders = ["bbpreview", "tempimg"] as const;

/** Where boards tell of their changes, and what clients send there. */
export const boardSocket = {
  path: "/socket",
  hello: "/blackboard/hello",
  keepAlive: "/blackboard/heartbeat",
  /** `reply_id` of a keep-alive's answer. */
  keptAliveId: "104",
} as const;

/** In a browser, with the ids of the board, its task list and a task as its query. */
export const tasklistPath = "/cgi-bin/doc/list";

/** Bots have ids of a kind of their own. */
export const isBOT = (vid: string): boolean => /^\d+$/.test(vid) && BigInt(vid) >> 48n === 39n;
