import { Call } from "@/common/contract/call";

// Services of the boards. Where a record is only `object`, whoever builds the function says what it holds.

type Ask = (query: object) => Promise<unknown>;

export const BlackboardManager = {
  login: new Call<() => Promise<object | undefined>>(),
  getBBUserConfig: new Call<() => Promise<unknown>>(),
  setBBUserConfig: new Call<Ask>(),
  getBlackboardList: new Call<Ask>(),
  getBlackboardPostList: new Call<Ask>(),
  kickBlackboardFollower: new Call<Ask>(),
  getRelatedMePostList: new Call<Ask>(),
  getMyNewPostBlackBoardList: new Call<Ask>(),
  reportNewPostRead: new Call<Ask>(),
  createBlackBoardPost: new Call<Ask>(),
  modifyBlackBoardPost: new Call<Ask>(),
  createBlackBoardPostReply: new Call<Ask>(),
  modifyBlackBoardPostReply: new Call<Ask>(),
  reportAppEvent: new Call<Ask>(),
  checkOAuth: new Call<Ask>(),
  getPostReplyList: new Call<Ask>(),
  getPostReplyInfo: new Call<Ask>(),
  getBlackboardTagList: new Call<Ask>(),
  operBlackboardLike: new Call<Ask>(),
  createBlackboardTag: new Call<Ask>(),
  deleteBlackboardTag: new Call<Ask>(),
  getBlackboardInfo: new Call<Ask>(),
  getBlackboardPostInfo: new Call<Ask>(),
  modifyBlackboard: new Call<Ask>(),
  setBlackboardNewPostNotify: new Call<Ask>(),
  setBlackboardConstrainForNode: new Call<Ask>(),
  getVidVisibleTeam: new Call<Ask>(),
  isVidInBBTeam: new Call<Ask>(),
  requestAddUserToBBTeam: new Call<Ask>(),
  delBlackboard: new Call<Ask>(),
  delBlackboardPost: new Call<Ask>(),
  mergepost: new Call<Ask>(),
  delBlackboardPostReply: new Call<Ask>(),
  uploadPic: new Call<Ask>(),
  getWebHookBuildInFunctionList: new Call<Ask>(),
  getWebHookUrlSharedList: new Call<Ask>(),
  createBlackboard: new Call<Ask>(),
  searchRelatedBlackboard: new Call<Ask>(),
  followBlackboard: new Call<Ask>(),
  getRecommendBlackboardList: new Call<Ask>(),
  eraseUnread: new Call<Ask>(),
  batchGetShareUrlInfo: new Call<Ask>(),
  generalBBReport: new Call<Ask>(),
  postSendToRoom: new Call<Ask>(),
  getImageExif: new Call<(of: unknown) => Promise<unknown>>(),
  getBase64ByPath: new Call<(of: unknown) => Promise<unknown>>(),
  writeFileBase64Str: new Call<(path: string, content: string) => Promise<unknown>>(),
};

/** `type` 2: the announcement of a space. */
type Announced = { readonly type: number; readonly space_id: string };

export const WhiteBoardManager = {
  /** `content` is the document's JSON text. Nothing when the space has none. */
  getwhiteboard: new Call<
    (of: Announced) => Promise<{ readonly content: string; readonly vid: string; readonly time: number } | undefined>
  >(),
  setwhiteboard: new Call<(change: Announced & { readonly content: string; readonly oss_msg: object }) => Promise<void>>(),
  getreadrecord: new Call<(of: Announced) => Promise<{ readonly has_readed: boolean }>>(),
  setreadrecord: new Call<(of: Announced) => Promise<void>>(),
  pushwhiteboard: new Call<
    (
      message: Announced & {
        readonly push_all?: boolean;
        readonly push_vids?: readonly string[];
        readonly no_push_vids?: readonly string[];
        readonly subtitle: string;
        readonly content: string;
      },
    ) => Promise<void>
  >(),
  /** Tells the members of the space that it has changed. */
  notifywhiteboard: new Call<(of: Announced) => Promise<void>>(),
  /** In Base64. */
  uploadimg: new Call<(picture: string) => Promise<{ readonly url: string }>>(),
  getSpaceMemberList: new Call<(spaceId: string) => Promise<{ readonly vids: readonly string[] }>>(),
};
