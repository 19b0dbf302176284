import { Call, change, lasting, making } from "@/common/contract/call";
import type {
  BlackboardInfo,
  BlackboardPost,
  BoardProfile,
  BoardTag,
  BotCommand,
  PostContent,
  SharedLink,
} from "@/common/contract/boardRecords";

// Services of the boards. Texts of posts are secret: no log holds what people write.

const first = { secret: [0] };
const writing = { ...change, ...first };

type Page<Item, Cursor = string> = {
  readonly list: readonly Item[];
  readonly last_id: Cursor;
  readonly has_more: boolean;
};
/** From the beginning without a `lastid`, or with "0". */
type PageQuery = { readonly lastid?: string; readonly limit: number };
type InBoard = { readonly blackid: string };
type OfPost = InBoard & { readonly postid: string };
type OfReply = OfPost & { readonly replyid: string };
type ReplyChange = OfPost & {
  /** 1: the reply also goes to the board. */
  readonly reply_type: number;
  /** Made by the window: a record that comes twice makes one post. */
  readonly appinfo: string;
  readonly content_json: PostContent;
};

export type BoardListEntry = { readonly info: BlackboardInfo; readonly unread_count: number };

/** A board with posts that the member has not read. */
export type NewPostGroup = {
  readonly black_id: string;
  readonly now_seq: string;
  readonly unread_count: number;
  readonly postlist: { readonly list: readonly BlackboardPost[] };
};

/** What concerns the member: 1 a mention in a post, 2 an answer, 3 a mention in a reply. */
export type BoardActivity = {
  readonly postinfo: BlackboardPost;
  readonly reply_list: readonly BlackboardPost[];
  readonly sub_type: number;
};

export type PostPage = {
  readonly postlist?: { readonly list: readonly BlackboardPost[] };
  readonly lastid: string;
  readonly forwardid: string;
  readonly isend: number;
  readonly merge_interval?: number;
};

export type BoardRules = {
  readonly post_constraint: { readonly constraint_type: number };
  readonly reply_constraint: { readonly constraint_type: number };
  readonly send_post_constraint: {
    readonly type: number;
    readonly must_add_attachment: boolean;
    readonly has_lest_word_num_limit: boolean;
    readonly lest_word_num: number;
  };
};

export type BoardUserConfig = {
  /** 1 a red dot, 2 messages of bots, 3 silent. */
  readonly configs: ReadonlyArray<{ readonly bbid: string; readonly type: number }>;
  /** Experimental switches by their keys. */
  readonly lab: Readonly<Record<string, number>>;
};

/** A member's deed on a bot's card, or a command for a bot. */
export type BotEvent =
  | {
      readonly type: 24;
      readonly robot_cmd: Readonly<Record<"blackid" | "roomid" | "webhookid" | "cmd" | "cmd_parm", string>> & {
        readonly type: number;
      };
    }
  | {
      readonly type: 23;
      readonly blackboard_attach_click: Readonly<
        Record<"msgsender" | "callback_id" | "blackid" | "postid" | "replyid", string>
      > & {
        readonly actions: ReadonlyArray<{
          readonly name: string;
          readonly value: string;
          readonly type: number;
          readonly comment?: string;
        }>;
      };
    };

export const BlackboardManager = {
  /** Who is signed in, for all of the program. */
  login: new Call<() => Promise<{ readonly uin: string } | undefined>>(),
  getBBUserConfig: new Call<() => Promise<{ readonly config: BoardUserConfig }>>(),
  setBBUserConfig: new Call<(change: { readonly lab: Readonly<Record<string, number>> }) => Promise<void>>(change),

  getBlackboardList: new Call<(query: PageQuery & { readonly only_archived?: boolean }) => Promise<Page<BoardListEntry>>>(),
  getBlackboardInfo: new Call<(of: { readonly blackboard_id: string }) => Promise<{ readonly info: BoardProfile }>>(),
  /** `duplicate_name_id`: the team has a board of that name, and nothing has changed. */
  createBlackboard: new Call<
    (board: {
      readonly name: string;
      readonly desc: string;
      readonly is_private: number;
      readonly teamid: string;
      readonly board_type: number;
    }) => Promise<{ readonly info?: BlackboardInfo; readonly duplicate_name_id?: string }>
  >({ ...writing, ...making }),
  modifyBlackboard: new Call<
    (change: {
      readonly info: Pick<BlackboardInfo, "blackboard_id"> &
        Partial<Pick<BlackboardInfo, "is_private" | "is_archived" | "name" | "desc" | "follow_vids">>;
    }) => Promise<{ readonly duplicate_name_id?: string }>
  >(writing),
  delBlackboard: new Call<(of: InBoard) => Promise<void>>(change),
  followBlackboard: new Call<(of: InBoard) => Promise<void>>(change),
  /** With the member's own id they leave the board. */
  kickBlackboardFollower: new Call<(of: InBoard & { readonly vids: readonly string[] }) => Promise<void>>(change),
  searchRelatedBlackboard: new Call<(of: { readonly name: string }) => Promise<Page<BoardListEntry>>>(first),
  getRecommendBlackboardList: new Call<(query: PageQuery) => Promise<Page<BoardListEntry>>>(),
  setBlackboardNewPostNotify: new Call<(of: InBoard & { readonly type: number }) => Promise<void>>(change),
  setBlackboardConstrainForNode: new Call<(rules: InBoard & BoardRules) => Promise<void>>(change),
  getVidVisibleTeam: new Call<
    () => Promise<{ readonly list: ReadonlyArray<{ readonly teamid: string; readonly team_name: string }> }>
  >(),
  isVidInBBTeam: new Call<
    (of: {
      readonly teamid: string;
      readonly vids: readonly string[];
    }) => Promise<{ readonly not_in_team_vids: readonly string[]; readonly in_team_vids: readonly string[] }>
  >(),
  requestAddUserToBBTeam: new Call<
    /** A private board has no team. */
    (of: InBoard & { readonly teamid?: string; readonly vids: readonly string[] }) => Promise<void>
  >(change),

  getMyNewPostBlackBoardList: new Call<(query: PageQuery) => Promise<Page<NewPostGroup> & { readonly unread_count: number }>>(),
  getRelatedMePostList: new Call<(query: PageQuery) => Promise<Page<BoardActivity> & { readonly unread_count: number }>>(),
  /** Where the posts were read: 1 marked so, 2 by the jump to the board, 3 and 4 on the way in and out. */
  reportNewPostRead: new Call<
    (of: { readonly black_id: string; readonly readed_scene: number; readonly readed_seq?: string }) => Promise<void>
  >(change),
  eraseUnread: new Call<(of: { readonly blackboard_id: string; readonly type: 1 }) => Promise<void>>(change),

  getBlackboardPostList: new Call<
    (
      query: InBoard & {
        /** 0 newer, 1 older. */
        readonly direction: number;
        readonly limit: number;
        readonly lastid: string;
        readonly version: number;
        /** 1: the page around that place. */
        readonly getnearlast?: number;
      },
    ) => Promise<PostPage>
  >(),
  getBlackboardPostInfo: new Call<(of: OfPost) => Promise<{ readonly post: BlackboardPost }>>(),
  createBlackBoardPost: new Call<
    (
      post: InBoard & {
        readonly appinfo: string;
        readonly post_json: PostContent;
        readonly cc_quote_post_info?: BlackboardPost["cc_quote_post_info"];
      },
    ) => Promise<{ readonly postid: string }>
  >(writing),
  modifyBlackBoardPost: new Call<
    (post: OfPost & { readonly appinfo: string; readonly post_json: PostContent }) => Promise<{ readonly postid: string }>
  >(writing),
  delBlackboardPost: new Call<(of: OfPost) => Promise<void>>(change),
  /** Folds a post away, into the group beside it if there is one. */
  mergepost: new Call<(of: OfPost & { readonly replyid?: string }) => Promise<{ readonly fold_post?: BlackboardPost }>>(change),
  getPostReplyList: new Call<
    (query: OfPost & { readonly direction: number; readonly lastid: string; readonly limit: number }) => Promise<PostPage>
  >(),
  getPostReplyInfo: new Call<(of: OfReply) => Promise<{ readonly post: BlackboardPost }>>(),
  createBlackBoardPostReply: new Call<(reply: ReplyChange) => Promise<{ readonly postid: string; readonly replyid: string }>>(
    writing,
  ),
  modifyBlackBoardPostReply: new Call<
    (reply: ReplyChange & { readonly replyid: string }) => Promise<{ readonly postid: string; readonly replyid: string }>
  >(writing),
  delBlackboardPostReply: new Call<(of: OfReply) => Promise<void>>(change),

  /** A reaction, or a tag put on a post (`status` 0) and taken off (1). */
  operBlackboardLike: new Call<
    (
      change: OfPost & {
        readonly replyid?: string;
        readonly info?: { readonly url: string; readonly flag: number };
        readonly taginfo?: BoardTag & { readonly status: number };
      },
    ) => Promise<void>
  >(writing),
  getBlackboardTagList: new Call<
    (of: InBoard & { readonly contain_postids?: boolean }) => Promise<{ readonly list: readonly BoardTag[] }>
  >(),
  createBlackboardTag: new Call<
    (tag: InBoard & { readonly postid?: string; readonly text: string }) => Promise<{ readonly taginfo: BoardTag }>
  >(writing),
  deleteBlackboardTag: new Call<(of: InBoard & { readonly taginfo: BoardTag }) => Promise<void>>(writing),

  getWebHookBuildInFunctionList: new Call<
    (of: { readonly blackboard_id: string }) => Promise<{ readonly list: readonly BotCommand[] }>
  >(),
  getWebHookUrlSharedList: new Call<
    (of: InBoard) => Promise<{ readonly list: ReadonlyArray<{ readonly webhookid: string; readonly url_shared: string }> }>
  >(),
  reportAppEvent: new Call<(event: BotEvent) => Promise<{ readonly open_url_action_code?: string } | undefined>>({
    ...writing,
    ...making,
  }),
  checkOAuth: new Call<(of: { readonly uri: string }) => Promise<{ readonly redirecturi: string }>>(first),
  batchGetShareUrlInfo: new Call<
    (of: { readonly share_urls: string | readonly string[] }) => Promise<{ readonly share_url_infos: readonly SharedLink[] }>
  >(first),

  /** A picture of this machine. Answers when it has gone up. */
  uploadPic: new Call<(of: { readonly path: string }) => Promise<{ readonly file_id: string }>>(lasting),
  getImageExif: new Call<
    (of: { readonly path: string }) => Promise<{ readonly Orientation?: number; readonly fileType: string }>
  >(),
  getBase64ByPath: new Call<(of: { readonly path: string }) => Promise<string>>(),
  /** Answers where the file lies: its name may have become another one, which every disk takes. */
  writeFileBase64Str: new Call<(path: string, content: string) => Promise<string>>({ secret: [1] }),
  /** Both pass on what they are given. */
  generalBBReport: new Call<(record: object) => Promise<unknown>>(first),
  postSendToRoom: new Call<(record: object) => Promise<unknown>>({ ...writing, ...making }),
};

/** `type` 2: the announcement of a space. */
export type Announced = { readonly type: number; readonly space_id: string };

/** A message to members of the space: to all but some, or to some. */
export type AnnouncementMessage = {
  readonly push_all?: boolean;
  readonly push_vids?: readonly string[];
  readonly no_push_vids?: readonly string[];
  readonly subtitle: string;
  readonly content: string;
};
export type AnnouncementPush = Announced & AnnouncementMessage;

type AnnouncementChange = Announced & { readonly content: string; readonly oss_msg: object };

export const WhiteBoardManager = {
  /** `content` is the document's JSON text, empty when the space has none. `time` is in seconds. */
  getwhiteboard: new Call<(of: Announced) => Promise<{ readonly content: string; readonly vid: string; readonly time: number }>>(
    lasting,
  ),
  setwhiteboard: new Call<(change: AnnouncementChange) => Promise<void>>(writing),
  /**
   * Saves it, then tells the members, whatever becomes of the window that asks. Answers which of the messages have been refused within
   * three seconds, by their place in the list.
   */
  publishwhiteboard: new Call<
    (
      change: AnnouncementChange & { readonly messages: readonly AnnouncementMessage[] },
    ) => Promise<{ readonly refused: readonly number[] }>
  >({ ...writing, isOnce: true }),
  getreadrecord: new Call<(of: Announced) => Promise<{ readonly has_readed: boolean }>>(lasting),
  setreadrecord: new Call<(of: Announced) => Promise<void>>(change),
  pushwhiteboard: new Call<(message: AnnouncementPush) => Promise<void>>(writing),
  /** Tells the members of the space that it has changed. */
  notifywhiteboard: new Call<(of: Announced) => Promise<void>>(change),
  /** In Base64. */
  uploadimg: new Call<(picture: string) => Promise<{ readonly url: string }>>(writing),
  /** Also those who are members through a department. */
  getSpaceMemberList: new Call<(spaceId: string) => Promise<{ readonly vids: readonly string[] }>>(),
};
