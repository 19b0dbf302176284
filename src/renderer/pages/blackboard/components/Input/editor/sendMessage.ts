/*
 * Turns what the editor holds into the list of rich messages that travels, and hands a post or a
 * reply to the API. `messagesOf` only builds; the two senders take finished content, add a token
 * and pick the creating or the modifying call. They catch nothing, so a refused call rejects to
 * whoever awaits them, and a returned status means that the call went through.
 */
import type { BlackboardPost, PostContent, RichMessage } from "@/common/contract/boardRecords";
import type { Api } from "@/renderer/platform/Api";
import { editorValueToRichMessages } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import type { EditorData, SendStatus } from "@/renderer/pages/blackboard/components/Input/inputProps";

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
  // Reached only without pictures, which therefore win: two pictures and a document give three
  // messages, the text and the pictures, with no link.
  if (!lettrioItem) return [text];
  const { doc_url, name: title, share_code, creatorVid, corpid, type } = lettrioItem;
  const document = { doc_share_code: share_code, creator_id: creatorVid, creator_corp_id: corpid, doc_type: type, title };
  const link = { link_url: doc_url, title, "hx_richmessage_bb.NEW_GYDOC_MESSAGE": document };
  return [text, { contenttype: 13, "hx_richmessage_bb.LINK_MESSAGE": link }];
}

/**
 * The slice cuts the leading "0." of the random number; the time in milliseconds behind it makes a
 * repeated token still less likely.
 */
const newToken = (): string => Math.random().toString(36).slice(2) + Date.now();

/** A new post of the board, or another text for one of it. */
export async function postMessage(api: Api, blackid: string, content: PostContent, edited?: BlackboardPost): Promise<SendStatus> {
  const record = { blackid, appinfo: newToken(), post_json: content };
  if (edited) await api.modifyBlackBoardPost({ ...record, postid: edited.postid });
  else await api.createBlackBoardPost(record);
  return { type: "post", isEdit: Boolean(edited), syncToMain: false };
}

export async function replyMessage(
  api: Api,
  { blackid, postid }: Pick<BlackboardPost, "blackid" | "postid">,
  content: PostContent,
  syncToMain: boolean,
  edited?: BlackboardPost,
): Promise<SendStatus> {
  // A reply that is to show on the board as well has `reply_type` 1, any other 0.
  const record = { blackid, postid, appinfo: newToken(), reply_type: syncToMain ? 1 : 0, content_json: content };
  if (edited?.replyid) await api.modifyBlackBoardPostReply({ ...record, replyid: edited.replyid });
  else await api.createBlackBoardPostReply(record);
  return { type: "reply", isEdit: Boolean(edited), syncToMain };
}
