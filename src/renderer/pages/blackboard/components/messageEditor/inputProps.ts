import type { BlackboardInfo, BlackboardPost, BotCommand, RichMessage } from "@/common/contract/boardRecords";
import type { EditorValue } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import type { SendStatus } from "@/renderer/pages/blackboard/boardEvents";
import type { PostAuth } from "@/renderer/pages/blackboard/getPostAuth";

/** Where the editor stands: "" below the posts of a board. */
export type InputHost = "" | "postDetail" | "mentionme" | "carbonCopy";

export type InputPicture = {
  readonly file_id: string;
  readonly file_name: string;
  readonly width: number;
  readonly height: number;
  /** Where it is read, when it came with a post of somebody else's. */
  readonly url?: string;
};

/** A document that goes with the message. */
export type LettrioItem = {
  readonly doc_url: string;
  readonly name: string;
  readonly share_code: string;
  readonly creatorVid: string;
  readonly corpid: string;
  readonly type: number;
  readonly creatorName: string;
};

/** What the editor holds, as drafts keep it. */
export type EditorData = {
  readonly data: EditorValue;
  /** Those that have gone up. */
  readonly imglist: readonly InputPicture[];
  readonly lettrioItem?: LettrioItem;
};

/** The same as it would be sent. */
export type WrittenMessage = { readonly messages: readonly RichMessage[]; readonly wordNumber: number };

/** What is being written comes back by itself: hosts have no drafts to keep. */
export type InputProps = {
  readonly from: InputHost;
  readonly blackInfo: BlackboardInfo;
  readonly postAuth?: PostAuth;
  /** The one that replies go to. */
  readonly postInfo?: BlackboardPost;
  readonly isTaskDetail?: boolean;
  /** The board's bots, which are its commands as well. */
  readonly bots?: readonly BotCommand[];
  /** Called when a message has been sent. */
  readonly handleSend?: (status: SendStatus) => void;
};

export type InputEvents = {
  /** Each change, but for those of an older message. */
  editorDataChange: [data: EditorData, written: WrittenMessage];
};
