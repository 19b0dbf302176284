import { shallowRef } from "vue";
import type { BlackboardInfo, BlackboardPost } from "@/common/contract/boardRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { textOf } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { dataOf } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import { useSending } from "@/renderer/pages/blackboard/components/messageEditor/useSending";
import { BoardRefusal, useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import type { TaskPlace } from "@/renderer/pages/blackboard/tasks/detail/useTask";
import { getListShowData, HandleListData } from "@/renderer/pages/blackboard/tasks/taskTable";
import { useTypedField } from "@/renderer/pages/blackboard/tasks/useTypedField";
import { Logger } from "@/renderer/platform/Logger";

/** What has left the field. The first one begins the discussion, the others are replies to it. */
type Word = {
  readonly id: number;
  readonly text: string;
  /** Nobody knows whether it has arrived. */
  readonly isUnsure?: boolean;
};

type Discussion = {
  readonly board: () => BlackboardInfo | undefined;
  readonly readPost: (postid: string) => Promise<BlackboardPost | undefined>;
  /** It has begun with this post. */
  readonly take: (postid: string) => void;
};

const logger = new Logger("renderer/blackboard/useFirstWord");

/** The field in which the discussion of a task begins. */
export function useFirstWord({ boardId, listId, taskId }: TaskPlace, { board, readPost, take }: Discussion) {
  const { store } = useBoardWindow();
  const request = useTaskRequest();
  const messages = useMessages();
  const drafts = useDrafts();
  const { sendLeaving } = useSending();

  const { text, leaving, isSending, isReady, write } = useTypedField<Word>(`discussion/${taskId}`);
  const hasKeyboard = shallowRef(false);
  /** An input method is at work in the field, which must neither go nor change. */
  const isComposing = shallowRef(false);
  const until = async (isSettled: () => boolean): Promise<void> => {
    while (!isSettled()) await new Promise((resolve) => setTimeout(resolve, 50));
  };
  const drop = (word: Word): void => void (leaving.value = leaving.value.filter((one) => one !== word));

  const isSame = ({ creator, content_json }: BlackboardPost, word: Word): boolean =>
    creator === store.state.blackboard.WHOAMI &&
    textOf(dataOf(content_json?.messages ?? [], () => undefined).data).trim() === word.text.trim();

  /** The discussion that the server has for the task by now. */
  async function findBegun(): Promise<BlackboardPost | undefined> {
    const of = { black_id: boardId, table_ids: [listId], row_ids: [taskId] };
    const { list, schemas } = HandleListData(await request("getbbtasks", of));
    const id = getListShowData(list, schemas)[0]?.discuss_post_id;
    return id ? readPost(String(id)) : undefined;
  }

  /** Answers the id of its post. */
  async function begin(word: Word): Promise<string> {
    const begun = word.isUnsure ? await findBegun() : undefined; // the server doesn't know one that comes again
    if (begun) {
      if (isSame(begun, word)) drop(word);
      return begun.postid;
    }
    const left = { ...word, isUnsure: true };
    leaving.value = leaving.value.map((one) => (one === word ? left : one));
    await write();
    const of = { black_id: boardId, table_id: listId, row_id: taskId };
    const { post_id } = await request("createbbtaskdiscuss", { ...of, discuss_content: word.text });
    drop(left);
    return String(post_id);
  }

  /** Before what has been typed since. */
  async function takeBack(): Promise<void> {
    await until(() => !isComposing.value);
    const words = [...leaving.value.map((word) => word.text), text.value];
    leaving.value = [];
    text.value = words.filter(Boolean).join("\n");
  }

  async function sendFirst(): Promise<void> {
    const [first] = leaving.value;
    if (!first || isSending.value) return;
    isSending.value = true;
    const note = messages.toast({ type: "none", message: "发送中", duration: 0 });
    try {
      const id = await begin(first);
      note.close();
      take(id);
    } catch (error) {
      logger.error("🚀 createbbtaskdiacuss fail: ", error);
      note.close();
      messages.toast({ type: "error", message: "发送失败", duration: 1000 });
      if (error instanceof BoardRefusal) await takeBack();
    } finally {
      isSending.value = false;
    }
  }

  async function createDiscuss(): Promise<void> {
    if (text.value.trim()) {
      leaving.value = [...leaving.value, { id: Math.random(), text: text.value }];
      text.value = "";
    } else if (leaving.value.length === 0) messages.toast({ type: "error", message: "内容不能为空", duration: 1000 });
    await sendFirst();
  }

  return {
    /** What is on its way may be the very post that a push tells of. */
    async settled(): Promise<void> {
      await isReady;
      await until(() => !isSending.value && !isComposing.value);
    },
    /** There is a discussion now, be it a colleague's: what was sent after the first word follows, what is typed answers it. */
    handOver(post: BlackboardPost): void {
      const at = drafts.at({ blackid: boardId, post });
      const blackInfo = board();
      const words = leaving.value.filter((word) => !isSame(post, word));
      const replies = blackInfo ? words.filter(({ isUnsure }) => !isUnsure) : [];
      const typed = [...words.filter((word) => !replies.includes(word)).map((word) => word.text), text.value];
      leaving.value = [];
      text.value = "";
      at.add(typed.filter(Boolean).join("\n"));
      if (hasKeyboard.value) store.commit("setIsReplying", true);
      if (!blackInfo || replies.length === 0) return;
      for (const reply of replies) at.follow(reply.text);
      const rules = { showInput: true, postTips: "", img: false, wordNum: 0 };
      const props = { from: "postDetail", blackInfo, postInfo: post } as const;
      void sendLeaving(at, { place: { blackid: boardId, post }, props, rules });
    },
    field: { text, leaving, isSending, isComposing, hasKeyboard, takeBack, sendFirst, createDiscuss },
  };
}
