import { computed, onScopeDispose, shallowRef } from "vue";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import { PostFlag } from "@/common/contract/boardRecords";
import { BoardResult } from "@/common/wire/boards";
import type { ChangedTaskRow } from "@/common/contract/taskRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useShowPostDetail } from "@/renderer/pages/blackboard/list/useShowPostDetail";
import { useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import type { TaskPlace } from "@/renderer/pages/blackboard/tasks/detail/useTask";
import { useKeptText } from "@/renderer/pages/blackboard/tasks/useKeptText";
import { readTaskPush } from "@/renderer/pages/blackboard/tasks/useTaskPushes";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/blackboard/useDiscussion");

/** The post in which a task is discussed. `listedId`: as the list has it; nothing before the first message. */
export function useDiscussion({ boardId, listId, taskId }: TaskPlace, listedId: string | undefined) {
  const { Api } = usePlatform();
  const { store, $bus } = useBoardWindow();
  const request = useTaskRequest();
  const messages = useMessages();
  const showPostDetail = useShowPostDetail();

  const postId = shallowRef(listedId);
  const post = shallowRef<BlackboardPost>();
  const isBarOpen = shallowRef(Boolean(listedId));
  const hasFailed = shallowRef(false);
  const text = useKeptText(`discussion/${taskId}`);
  const isSending = shallowRef(false);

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
      if (!isOnView || wanted !== postId.value) return;
      hasFailed.value = false;
      const isNew = found && !post.value;
      post.value = found;
      if (!found) postId.value = undefined;
      if (isNew) showPostDetail(found);
      if (isNew || !found) isBarOpen.value = Boolean(found);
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
    taken = postId.value = id;
    void show();
  }
  $bus.on("TASKLIST_DISCUSS_CREATE", (notice) => {
    const row = readTaskPush<ChangedTaskRow>(notice, boardId);
    if (row?.id === taskId && row.table_id === listId && row.discuss_post_id) take(row.discuss_post_id);
  });
  $bus.on("POST_CHANGE", ({ blackid, postid }) => void (blackid === boardId && postid === postId.value && show()));

  async function createDiscuss(): Promise<void> {
    if (isSending.value) return;
    if (!text.value.trim()) return void messages.toast({ type: "error", message: "内容不能为空", duration: 1000 });
    isSending.value = true;
    const note = messages.toast({ type: "none", message: "发送中", duration: 0 });
    try {
      const of = { black_id: boardId, table_id: listId, row_id: taskId };
      const { post_id } = await request("createbbtaskdiscuss", { ...of, discuss_content: text.value });
      note.close();
      text.value = "";
      take(String(post_id));
    } catch (error) {
      logger.error("🚀 createbbtaskdiacuss fail: ", error);
      note.close();
      messages.toast({ type: "error", message: "发送失败", duration: 1000 });
    } finally {
      isSending.value = false;
    }
  }

  /** With the first message, which is the post itself. */
  const count = computed(() => (post.value ? (post.value.feature?.replynums ?? 0) + 1 : 0));
  return { postId, post, count, isBarOpen, hasFailed, text, isSending, show, take, createDiscuss };
}
