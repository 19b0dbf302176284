import type { BlackboardPost, RichMessage } from "@/common/contract/boardRecords";
import {
  EMPTY,
  getEditData,
  editorValueToRichMessages,
  richMessagesToEditorValue,
  textOf,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import type { SendStatus } from "@/renderer/pages/blackboard/boardEvents";
import type { EditorData, LettrioItem } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { FileType } from "@/renderer/items/DriveConstants";
import type { DocLinkType } from "@/renderer/pages/blackboard/content/linkCards";
import type { PostAuth } from "@/renderer/pages/blackboard/getPostAuth";
import type { I18n } from "@/renderer/i18n/i18n";
import type { BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { Api } from "@/renderer/platform/Api";

/** The message as it travels. Pictures and a document never go together. */
export function messagesOf({ data, imglist, lettrioItem }: EditorData): readonly RichMessage[] {
  const text: RichMessage = { "hx_richmessage_bb.RICH_MESSAGE": { messages: editorValueToRichMessages(data) } };
  if (imglist.length > 0) {
    const pictures = imglist.map(({ file_id, file_name, width, height }) => ({
      contenttype: 19,
      "hx_richmessage_bb.FILE_MESSAGE": { file_id, file_name, width, height },
    }));
    return [text, ...pictures];
  }
  if (!lettrioItem) return [text];
  const { doc_url, name: title, share_code, creatorVid, corpid, type } = lettrioItem;
  const document = { doc_share_code: share_code, creator_id: creatorVid, creator_corp_id: corpid, doc_type: type, title };
  const link = { link_url: doc_url, title, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": document };
  return [text, { contenttype: 13, "hx_richmessage_bb.LINK_MESSAGE": link }];
}

/** As it reads, with what goes with it. */
export function summaryOf({ data, imglist, lettrioItem }: EditorData, translate: I18n["translate"]): string {
  const attached = [...imglist.map(() => translate("[图片]")), ...(lettrioItem ? [translate("[文档]") + lettrioItem.name] : [])];
  return textOf(data).trim() + attached.join("");
}

export const mostWords = 4000;

/** Whether a text of so many signs is enough to be sent, by the board's rules. */
export function isEnough(count: number, hasAttachment: boolean, { img, wordNum }: Pick<PostAuth, "img" | "wordNum">): boolean {
  if (count > mostWords || count < wordNum || (img && !hasAttachment)) return false;
  return count > 0 || hasAttachment;
}

const documentTypes: Partial<Record<DocLinkType, number>> = {
  word: FileType.kEntryWordV2,
  excel: FileType.kEntryExcelV2,
  collect: FileType.kEntryCollectTable,
};

/** The document of a message. Its address tells best what it is. */
export function cardOf(link: NonNullable<RichMessage["hx_richmessage_bb.LINK_MESSAGE"]>, kind?: DocLinkType): LettrioItem {
  const { link_url: doc_url, title: name, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": document } = link;
  const { doc_share_code: share_code = "", creator_id = "", creator_corp_id = "", doc_type = 0 } = document;
  const [creatorVid, corpid] = [String(creator_id), String(creator_corp_id)];
  const type = (kind && documentTypes[kind]) ?? doc_type;
  return { doc_url, name, share_code, creatorVid, corpid, type, creatorName: "" };
}

/** An older message as the editor holds it. */
export function dataOf(messages: readonly RichMessage[], kindOf: (link: string) => DocLinkType | undefined): EditorData {
  const { RICH_MESSAGE, FILE_ARR, LETTRIO } = getEditData(messages);
  const value = richMessagesToEditorValue(RICH_MESSAGE ?? []);
  return {
    data: value.length > 0 ? value : EMPTY,
    imglist: FILE_ARR,
    ...(LETTRIO && FILE_ARR.length === 0 && { lettrioItem: cardOf(LETTRIO, kindOf(LETTRIO.link_url)) }),
  };
}

/** Where a message goes: to a board, or below one of its posts. */
export type Place = {
  readonly blackid: string;
  readonly post?: Pick<BlackboardPost, "postid">;
  /** The one that is changed. */
  readonly edited?: BlackboardPost;
};

/** `appinfo`: the server takes a new message with the same one once. */
type Addressed = Place & { readonly appinfo: string };

type Host = { readonly Api: Api; readonly window: Pick<BoardWindow, "noticeCenter" | "store"> };

export const newToken = (): string => Math.random().toString(36).slice(2) + Date.now();

/** A new post of the board, or another text for one of its posts. */
export async function postMessage(
  { Api, window }: Host,
  { blackid, edited, appinfo }: Addressed,
  data: EditorData,
): Promise<SendStatus> {
  const record = { blackid, appinfo, post_json: { messages: messagesOf(data) } };
  const status = { type: "post", isEdit: Boolean(edited), syncToMain: false } as const;
  if (edited) {
    const { postid } = edited;
    await Api.modifyBlackBoardPost({ ...record, postid });
    window.noticeCenter.preconsume("POST_CHANGE", { blackid, postid });
    return status;
  }
  window.store.commit("setJustCreatePost", blackid); // its list follows the post to the end, whoever tells of it first
  try {
    const { postid } = (await Api.createBlackBoardPost(record)) ?? {};
    if (postid) window.noticeCenter.preconsume("CREATE_POST", { blackid, postid });
    return status;
  } finally {
    if (window.store.state.blackboard.justCreatePost === blackid) window.store.commit("setJustCreatePost", "");
  }
}

/** `syncToMain`: it also goes to the board's posts. */
export async function replyMessage(
  { Api, window }: Host,
  { blackid, post, edited, appinfo }: Addressed & { readonly post: Pick<BlackboardPost, "postid"> },
  data: EditorData,
  syncToMain: boolean,
): Promise<SendStatus> {
  const { postid } = post;
  const content_json = { messages: messagesOf(data) };
  const record = { blackid, postid, appinfo, reply_type: syncToMain ? 1 : 0, content_json };
  const replyid = edited?.replyid;
  const answer = replyid
    ? await Api.modifyBlackBoardPostReply({ ...record, replyid })
    : await Api.createBlackBoardPostReply(record);
  const notice = { blackid, postid, replyid: answer?.replyid ?? replyid };
  if (notice.replyid) window.noticeCenter.preconsume(replyid ? "POSTREPLY_CHANGE" : "CREATE_POSTREPLY", notice);
  return { type: "reply", isEdit: replyid !== undefined, syncToMain };
}
