import { computed, onScopeDispose, shallowRef } from "vue";
import type { BlackboardInfo, BlackboardPost } from "@/common/contract/boardRecords";
import { PostFlag } from "@/common/contract/boardRecords";
import { BoardResult } from "@/common/wire/boards";
import type { ChangedTaskRow } from "@/common/contract/taskRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { textOf } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import { dataOf } from "@/renderer/pages/blackboard/components/Input/editor/sendMessage";
import { useDrafts } from "@/renderer/pages/blackboard/components/Input/useDrafts";
import { useSending } from "@/renderer/pages/blackboard/components/Input/useSending";
import { useShowPostDetail } from "@/renderer/pages/blackboard/list/useShowPostDetail";
import { BoardRefusal, useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import type { TaskPlace } from "@/renderer/pages/blackboard/tasks/detail/useTask";
import { getListShowData, HandleListData } from "@/renderer/pages/blackboard/tasks/taskTable";
import { readTaskPush } from "@/renderer/pages/blackboard/tasks/useTaskPushes";
import { useTypedField } from "@/renderer/pages/blackboard/tasks/useTypedField";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/blackboard/useDiscussion");

/** What has left its field. The first one begins the discussion, the others are replies to it. */
type Word = {
  readonly id: number;
  readonly text: string;
  /** Nobody knows whether it has arrived. */
  readonly isUnsure?: boolean;
};

/** The post in which a task is discussed. `listedId`: as the list has it; nothing before the first message. */
export function useDiscussion(
  { boardId, listId, taskId }: TaskPlace,
  listedId: string | undefined,
  board: () => BlackboardInfo | undefined,
) {
  const { Api } = usePlatform();
  const { store, $bus } = useBoardWindow();
  const request = useTaskRequest();
  const messages = useMessages();
  const showPostDetail = useShowPostDetail();

  const postId = shallowRef(listedId);
  const post = shallowRef<BlackboardPost>();
  /** It was deleted while the member was writing a reply. */
  const lostId = shallowRef<string>();
  /** Its post is being read, and the field still there: somebody may be typing. */
  const isBeginning = shallowRef(false);
  const isBarOpen = shallowRef(Boolean(listedId));
  const hasFailed = shallowRef(false);
  const { text, leaving, isSending, write } = useTypedField<Word>(`discussion/${taskId}`);
  /** An input method is at work in the field, which must neither go nor change. */
  const isComposing = shallowRef(false);
  const until = async (isSettled: () => boolean): Promise<void> => {
    while (!isSettled()) await new Promise((resolve) => setTimeout(resolve, 50));
  };
  const hasKeyboard = shallowRef(false);
  const drafts = useDrafts();
  const { sendLeaving } = useSending();

  let isOnView = true;
  onScopeDispose(() => {
    isOnView = false;
    store.commit("resetRightBar");
  });

  /** Nothing when there is no such post any more. */
  async function readPost(postid: string): Promise<BlackboardPost | undefined> {
    try {
      const found = (await Api.getBlackboardPostInfo({ blackid: boardId, postid }))?.post;
      return found?.flag === PostFlag.DELETE_FLAG ? undefined : found;
    } catch (error) {
      if ((error as { readonly code?: number }).code === BoardResult.notReadable) return undefined;
      throw error;
    }
  }

  async function show(): Promise<void> {
    const wanted = postId.value;
    if (!wanted) return;
    try {
      const found = await readPost(wanted);
      // What is on its way may be this very post.
      if (found && !post.value) await until(() => !isSending.value && !isComposing.value);
      if (!isOnView || wanted !== postId.value) return;
      hasFailed.value = false;
      const isNew = found && !post.value;
      post.value = found;
      isBeginning.value = false;
      if (!found) postId.value = undefined;
      if (isNew) {
        showPostDetail(found);
        handOver(found);
      }
      lostId.value = !found && drafts.leftIn(boardId, wanted).length > 0 ? wanted : undefined;
      if (isNew || !found) isBarOpen.value = Boolean(found ?? lostId.value);
    } catch (error) {
      logger.error("the discussion can't be read:", error);
      hasFailed.value = true; // it may well be there: nobody should begin a second one
    }
  }
  void show();

  /** Tasks name their post also when it is gone. */
  let taken = listedId;
  function take(id: string): void {
    if (id === taken) return;
    isBeginning.value = postId.value === undefined;
    taken = postId.value = id;
    void show();
  }
  $bus.on("TASKLIST_DISCUSS_CREATE", (notice) => {
    const row = readTaskPush<ChangedTaskRow>(notice, boardId);
    if (row?.id === taskId && row.table_id === listId && row.discuss_post_id) take(row.discuss_post_id);
  });
  $bus.on("POST_CHANGE", ({ blackid, postid }) => void (blackid === boardId && postid === postId.value && show()));

  /** There is a discussion now, be it a colleague's: what was sent after its first word follows, what is typed answers it. */
  function handOver(found: BlackboardPost): void {
    const at = drafts.at({ blackid: boardId, post: found });
    const blackInfo = board();
    const words = leaving.value.filter((word) => !isSame(found, word));
    const isSent = ({ isUnsure }: Word): boolean => !isUnsure && blackInfo !== undefined;
    for (const word of words.filter(isSent)) at.follow({ data: [{ children: [{ text: word.text }] }], imglist: [] });
    const typed = [...words.filter((word) => !isSent(word)).map((word) => word.text), text.value].filter(Boolean);
    if (typed.length > 0) at.writing.value.put([{ text: typed.join("\n") }]);
    leaving.value = [];
    text.value = "";
    if (hasKeyboard.value) store.commit("setIsReplying", true);
    const rules = { showInput: true, postTips: "", img: false, wordNum: 0 };
    const props = { from: "postDetail", blackInfo: blackInfo!, postInfo: found } as const;
    if (blackInfo) void sendLeaving(at, { place: { blackid: boardId, post: found }, props, rules });
  }

  /** The discussion that the server has for the task by now. */
  async function findBegun(): Promise<BlackboardPost | undefined> {
    const of = { black_id: boardId, table_ids: [listId], row_ids: [taskId] };
    const { list, schemas } = HandleListData(await request("getbbtasks", of));
    const id = getListShowData(list, schemas)[0]?.discuss_post_id;
    return id ? readPost(String(id)) : undefined;
  }
  const isSame = ({ creator, content_json }: BlackboardPost, word: Word): boolean =>
    creator === store.state.blackboard.WHOAMI &&
    textOf(dataOf(content_json?.messages ?? [], () => undefined).data).trim() === word.text.trim();

  /** Answers the id of its post. */
  async function begin(word: Word): Promise<string> {
    const begun = word.isUnsure ? await findBegun() : undefined; // the server doesn't know one that comes again
    if (begun) {
      if (isSame(begun, word)) leaving.value = leaving.value.filter((one) => one !== word);
      return begun.postid;
    }
    const left = { ...word, isUnsure: true };
    leaving.value = leaving.value.map((one) => (one === word ? left : one));
    await write();
    const of = { black_id: boardId, table_id: listId, row_id: taskId };
    const { post_id } = await request("createbbtaskdiscuss", { ...of, discuss_content: word.text });
    leaving.value = leaving.value.filter((one) => one !== left);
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

  /** With the first message, which is the post itself. */
  const count = computed(() => (post.value ? (post.value.feature?.replynums ?? 0) + 1 : 0));
  const field = { text, leaving, isSending, isComposing, hasKeyboard, takeBack, sendFirst, createDiscuss };
  return { postId, post, lostId, isBeginning, count, isBarOpen, hasFailed, show, take, field };
}
