// What boards hold, as their server tells it and their windows keep it. All ids are text, and times of posts count in units of
// 1/1,048,576 s.

/** One piece of a message's text, by `content_type`. */
export type RichMessageItem =
  | { readonly content_type: 0 | 3; readonly text_msg: { readonly content: string; readonly data?: string } }
  /** "0" mentions everybody. */
  | { readonly content_type: 5; readonly at_msg: { readonly uin: string; readonly name: string } }
  | {
      readonly content_type: 73;
      readonly link_msg: {
        readonly title: string;
        readonly link_url: string;
        readonly "hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE": {
          readonly black_id: string;
          readonly creator: string;
          readonly theme: string;
        };
      };
    };

/** Who has used a bot's button. */
type Users = ReadonlyArray<{ readonly vid: string }>;

export type BotAction = {
  readonly name: string;
  readonly value: string;
  /** 0 and 5 pick an option, 1 writes a comment, 2 opens a link. */
  readonly type: number;
  readonly text: string;
  /** Stands there once the member has acted. */
  readonly replace_text?: string;
  readonly clicked_on_blackboard?: Users;
  readonly link_url?: string;
  readonly border_color?: string;
  readonly text_color?: string;
};

export type BotAttachment = {
  /** 0 with buttons, 1 a text. */
  readonly type: number;
  readonly callback_id: string;
  readonly actions?: readonly BotAction[];
  readonly attachment_result?: {
    readonly actions: readonly BotAction[];
    /** Seconds. */
    readonly attachment_end_time: number;
    readonly robot_id: string;
    readonly blackboard_id: string;
  };
  readonly text_area?: { readonly content: string };
};

/** The second layout of a bot's card. */
export type BotSections = {
  readonly sections: ReadonlyArray<{
    /** Markdown. */
    readonly content?: string;
    readonly actions?: ReadonlyArray<{
      readonly text: string;
      readonly border_color?: string;
      readonly text_color?: string;
      readonly interaction: {
        readonly interaction_type: string;
        readonly interaction_data: string;
        readonly url?: string;
        readonly replace_text?: string;
        readonly clicked_on_blackboard?: Users;
      };
    }>;
  }>;
  readonly userid_mapping?: { readonly item: UserIds };
};

/** What a bot calls members. */
export type UserIds = ReadonlyArray<{ readonly userid: string; readonly vid: string }>;

/** One part of a message, with one of the bodies. */
export type RichMessage = {
  /** Absent or 2 a text, 13 a document, 19 a picture, 80 a bot's card. */
  readonly contenttype?: number;
  readonly "hx_richmessage_bb.RICH_MESSAGE"?: { readonly messages: readonly RichMessageItem[] };
  readonly "hx_richmessage_bb.LINK_MESSAGE"?: {
    readonly link_url: string;
    readonly title: string;
    readonly "hx_richmessage_bb.NEW_GYDOC_MESSAGE": {
      readonly title: string;
      readonly doc_share_code?: string;
      readonly creator_id?: string;
      readonly creator_corp_id?: string;
      readonly doc_type?: number;
    };
  };
  readonly "hx_richmessage_bb.FILE_MESSAGE"?: {
    readonly file_id: string;
    readonly file_name: string;
    readonly width: number;
    readonly height: number;
  };
  readonly "hx_richmessage_bb.MARKDOWN_MESSAGE"?: {
    readonly content: string;
    readonly attachments?: readonly BotAttachment[];
    /** JSON text of `BotSections`. */
    readonly sections_message?: { readonly msg_json: string };
  };
  readonly "hx_richmessage_bb.extra_datas_json"?: {
    readonly "hx_richmessage_bb.USERID_MAPPING": { readonly items: UserIds };
  };
};

/** What is written, in the order in which it shows. */
export type PostContent = { readonly messages: readonly RichMessage[]; readonly message_title?: string };

export type BoardTag = { readonly tagid: string; readonly text: string; readonly postids?: readonly string[] };

/** Known by the address of its picture. */
type Reaction = {
  readonly url: string;
  /** 1: the signed-in member has given it. */
  readonly flag: number;
  /** How many have. */
  readonly num: number;
};

export const PostFlag = { MODIFY_FLAG: 2, DELETE_FLAG: 3 } as const;
/** Kinds of posts: without one it is what somebody has written. */
export const PostKind = { post: 0, control: 3, foldGroup: 8, reactiveControl: 10 } as const;

/** A post, or a reply, which has a `replyid`. */
export type BlackboardPost = {
  readonly blackid: string;
  readonly postid: string;
  readonly replyid?: string;
  /** Its place in the board, from 1. */
  readonly floor: number;
  readonly creator: string;
  readonly createus: string;
  readonly flag: number;
  readonly contenttype?: number;
  /** 1: it was folded away. */
  readonly attri?: number;
  /** Of the post that a reply belongs to which also went to the board. */
  readonly quotepostid?: string;
  readonly content_json: PostContent;
  readonly content_tips_json?: {
    readonly tipslist: ReadonlyArray<{ readonly vid: readonly string[]; readonly tips: string }>;
  };
  /** Copied from another board. */
  readonly cc_quote_post_info?: { readonly cc_quote_post: BlackboardPost; readonly blackboard_info: BlackboardInfo };
  readonly fold_posts?: { readonly list: readonly BlackboardPost[] };
  readonly from_conversation_id?: string;
  readonly feature?: {
    readonly replynums: number;
    readonly lastreplyinfos?: ReadonlyArray<{ readonly lastreplyvid: readonly string[] }>;
    readonly taglist?: readonly BoardTag[];
    readonly emojilist?: readonly Reaction[];
  };
};

/** 0 everybody, 2 administrators and bots alone. */
type Constraint = { readonly constraint_type: number };

/** A board. One from a list comes without its members: an all-member board has thousands. */
export type BlackboardInfo = {
  readonly blackboard_id: string;
  readonly name: string;
  readonly desc: string;
  /** Who has changed the description, and when, in seconds. */
  readonly desc_vid: string;
  readonly desc_time: number;
  readonly creator_vid: string;
  readonly is_private: number;
  readonly is_archived: boolean;
  readonly has_deleted: boolean;
  readonly is_all_memeber_blackboard: boolean;
  /** 0: the member is outside the board's team. */
  readonly is_in_team: number;
  readonly team_info: { readonly teamid: string; readonly team_name: string; readonly admins?: readonly string[] };
  readonly follow_num: number;
  readonly follow_vids?: { readonly vids: readonly string[] };
  readonly outside_team_follow_vids?: { readonly vids: readonly string[] };
  readonly lastpost_usec: string;
  readonly archive_info?: { readonly archive_usec: string; readonly posts_cnt: number };
  readonly post_constraint?: Constraint;
  readonly reply_constraint?: Constraint;
  readonly send_post_constraint?: {
    /** 1: the two below hold. */
    readonly type: number;
    readonly must_add_attachment: boolean;
    readonly lest_word_num: number;
  };
};

export type UnreadAnchor = {
  readonly floor: number;
  readonly isAt?: boolean;
  readonly isReply?: boolean;
  readonly isReplyAt?: boolean;
};

export type BoardProfile = { readonly info: BlackboardInfo; readonly unread?: { readonly list: readonly UnreadAnchor[] } };

/** What a bot understands. One that understands nothing has a single entry without `cmd`. */
export type BotCommand = {
  readonly vid: string;
  readonly name: string;
  readonly webhookid: string;
  readonly cmd?: string;
  /** Fixed, or a name in square brackets for what is to be typed. */
  readonly cmd_parm?: string;
  readonly description?: string;
  /** 1: it answers with a page. */
  readonly type?: number;
  readonly url?: string;
  /** Sent in place of `cmd`. */
  readonly ori_cmd?: string;
};

/** A shared file, space, folder or document, by its address. */
export type SharedLink = {
  readonly share_url: string;
  readonly name: string;
  readonly creater_vid: string;
  /** 1 a file, 2 a space, 4 a folder. */
  readonly obj_type?: number;
  readonly doc_type?: number;
  readonly has_permission: boolean;
  readonly is_deleted: boolean;
  readonly thumb?: string;
};
