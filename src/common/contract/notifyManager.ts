import { Call } from "@/common/contract/call";

/** What has happened to a space or one of its files. */
type SpaceCard = {
  readonly row1: string;
  readonly row2: string;
  readonly row3: string;
  readonly icon_url: string;
  /** A `SpaceEvent`. */
  readonly msgtype: number;
  readonly file_id: string;
  readonly space_id: string;
  /** The folder that the file lies in. */
  readonly dest_id: string;
};

/** Something that the member may open from now on. */
type ShareCard = Pick<SpaceCard, "row1" | "row2" | "row3" | "icon_url" | "msgtype"> & {
  /** Of an online document. */
  readonly doc_url?: string;
  readonly file_forward_info?: {
    readonly store_info: { readonly file_id: string; readonly name: string };
    readonly link_info: { readonly url: string };
  };
};

/** Somebody asks for access to a file. */
export type ApplyCard = {
  readonly title: string;
  readonly description: string;
  readonly reason: string;
  readonly image_url: string;
  /** Of who asks, when that is another company. */
  readonly apply_corp_name: string;
  readonly task_id: string;
  /** Stands before the rights to choose from. */
  readonly approve_text: string;
  readonly menu?: ReadonlyArray<{ readonly key: string | number; readonly text: string }>;
  readonly buttons?: ReadonlyArray<{
    readonly key: string | number;
    readonly mobile_name?: string;
    readonly name?: string;
    readonly hide?: boolean;
  }>;
  /** It has been decided: how, and by whom. */
  readonly finish: boolean;
  readonly finish_info: string;
};

/** Somebody has named the member, in an online document or on a board. */
type MentionCard = {
  readonly title_msg?: { readonly content: readonly string[] };
  readonly title: string;
  readonly content: string;
  readonly image_url: string;
  readonly doc_url?: string;
  /** Of a board. */
  readonly space_id?: string;
};

/**
 * A message of the notification centre, with the server's names. Which of the records is there depends on its kind; people have
 * written some of the texts, so all of it is shown as text, or as markup that has been cleaned.
 */
export type NotifyMessage = {
  readonly msg_id: string;
  /** Seconds since the epoch. */
  readonly msg_time: number;
  /** A `MessageType`. */
  readonly type: number;
  readonly message?: string;
  /** `message` has a link from `begin_pos` up to, and without, `end_pos`. */
  readonly link_message?: { readonly begin_pos: number; readonly end_pos: number; readonly url: string };
  readonly card_message?: SpaceCard;
  readonly share_approve_card?: ShareCard;
  readonly share_apply_card?: ApplyCard;
  readonly at_message?: MentionCard;
  readonly white_board_card?: MentionCard;
  readonly image_url?: string;
  readonly h5_message?: {
    readonly title: string;
    readonly pic_url: string;
    readonly pc_jump_url: string;
    readonly app_jump_url: string;
  };
};

/** The newest before that message, the newest of all without one, or those that are named. */
export type NotifyQuery = { readonly before?: string; readonly limit?: number; readonly ids?: readonly string[] };

export type NotifyList = {
  /** The oldest first. */
  readonly items: readonly NotifyMessage[];
  /** There are older ones. */
  readonly has_more: boolean;
  readonly unread: number;
};

/** What the drive has to tell the member, kept by the server. */
export const NotifyManager = {
  getList: new Call<(query: NotifyQuery) => Promise<NotifyList>>(),
  /** The number of unread messages. With `read_id` that message and all before it count as read first. */
  getRedPoint: new Call<(query: { readonly read_id?: string }) => Promise<{ readonly unread: number }>>(),
};
