import type { BlackboardPost, RichMessage } from "@/common/contract/boardRecords";
import { boardPaths } from "@/common/wire/boards";

export type PostPicture = {
  readonly file_id: string;
  readonly file_name: string;
  readonly width: number;
  readonly height: number;
  readonly url: string;
  /** As it stands in its post. */
  readonly message: RichMessage;
};

/** The pictures of a post or reply. `serverBase` is the page's road to the drive server. */
export const picturesOf = (post: BlackboardPost, serverBase: string): readonly PostPicture[] =>
  (post.content_json?.messages ?? []).flatMap((message) => {
    const file = message["hx_richmessage_bb.FILE_MESSAGE"];
    return message.contenttype === 19 && file ? [{ ...file, message, url: serverBase + pathOf(post, file.file_id) }] : [];
  });

function pathOf({ blackid, postid, replyid }: BlackboardPost, file_id: string): string {
  const query = { file_id, auto_orient: "true", postid, blackboard_id: blackid, ...(replyid && { replyid }) };
  return `${boardPaths.downloadPic}?${new URLSearchParams(query)}`;
}
