import { ErrorCode } from "@/common/error/errorMsgConfig";
import { getErrorMsg } from "@/common/error/getErrorMsg";
import { Logger } from "@/renderer/platform/Logger";
import { moniter } from "@/renderer/platform/moniter";

/** What the calls of a page need of it: whether to speak of failures, and how. */
export type CallHost = {
  readonly isOnline: () => boolean;
  /** A text of the code's; the host says it in the member's language. */
  readonly toast: (text: string) => void;
};

export type Members = Readonly<Record<string, (...args: never[]) => Promise<unknown>>>;

const systemFailure = "系统失败，请稍候重试";
/** Their pages have something to show without an answer, or show the failure in its place. */
const quiet: readonly string[] = [
  "createBlackBoardPost",
  "createBlackBoardPostReply",
  "createRoom",
  "deleteDirectoryOrFileInRecycle",
  "getFileAuthSetting",
  "getFileRoleInfo",
  "getHalyxSetting",
  "getSpaceMemberList",
  "getreadrecord",
  "getwhiteboard",
  "notifywhiteboard",
  "pushwhiteboard",
  "setreadrecord",
  "getMemberInfoList",
  "getPartyListByUin",
  "getRecentFiles",
  "getRestorePathInRecycle",
  "getRoomListExceptTrashRoom",
  "restoreDirectoryOrFileInRecycle",
  "getUserDetail",
  "getUsersCount",
  "modifyBlackBoardPost",
  "modifyBlackBoardPostReply",
  "reportAppEvent",
  "updateRoomInfoByRoomId",
  "uploadPic",
  "batchGetShareUrlInfo",
  "eraseUnread",
  "getBBUserConfig",
  "getBlackboardInfo",
  "getBlackboardPostList",
  "getBlackboardTagList",
  "getPostReplyList",
  "getWebHookBuildInFunctionList",
  "getWebHookUrlSharedList",
  "reportNewPostRead",
  "getBlackboardList",
  "getBlackboardPostInfo",
  "getMyNewPostBlackBoardList",
  "getPostReplyInfo",
  "getRecommendBlackboardList",
  "getRelatedMePostList",
  "searchRelatedBlackboard",
];

/** Sent again, they do no more than once: the server knows a post by its token. */
const repeatable: readonly string[] = ["createBlackBoardPost", "createBlackBoardPostReply", "eraseUnread", "reportNewPostRead"];

const logger = new Logger("api/frame");

const told = new WeakSet<object>();
const codeOf = (error: unknown): number | undefined => ((error ?? {}) as { readonly code?: number }).code;

/** Whether the member needs no further word of it. After a sign-out the sign-in window says what has happened. */
export const isTold = (error: unknown): boolean =>
  codeOf(error) === ErrorCode.SignedOut || (typeof error === "object" && error !== null && told.has(error));

/** What its code says, or "" when that is no more than that something has failed. */
export function ownTextOf(error: unknown): string {
  const text = getErrorMsg({ errCode: codeOf(error) });
  return text === systemFailure ? "" : text;
}

/** Measures every call, and tells the member of a failure that has a text of its own. The caller gets the error as well. */
export function frame<Framed extends Members>(members: Framed, host: CallHost): Framed {
  const framed = Object.entries(members).map(([name, member]) => [
    name,
    async (...args: never[]) => {
      const timer = moniter.assertTime(`api.${name}`);
      try {
        return await member(...args);
      } catch (error) {
        logger.error("--- error ---:", error);
        tell(name, error, host);
        throw error;
      } finally {
        timer.timeEnd();
      }
    },
  ]);
  return Object.fromEntries(framed) as Framed;
}

function tell(name: string, error: unknown, { isOnline, toast }: CallHost): void {
  // Pages would have it tried again, and two would be made.
  const isUncertain = codeOf(error) === ErrorCode.OutcomeUnknown && !repeatable.includes(name);
  const isLeftToPage = quiet.includes(name) && !isUncertain;
  if (isLeftToPage || isTold(error) || !isOnline()) return;
  const text = ownTextOf(error);
  logger.error("aop error methodName:", name, "errorMsg:", text || systemFailure);
  if (text === "") return;
  toast(text);
  told.add(error as object);
}
