import { computed, onScopeDispose, shallowRef } from "vue";
import type { BlackboardInfo, BlackboardPost } from "@/common/contract/boardRecords";
import { PostFlag } from "@/common/contract/boardRecords";
import { BoardResult } from "@/common/wire/boards";
import type { ChangedTaskRow } from "@/common/contract/taskRecords";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import { useShowPostDetail } from "@/renderer/pages/blackboard/post/useShowPostDetail";
import { useFirstWord } from "@/renderer/pages/blackboard/tasks/detail/useFirstWord";
import type { TaskPlace } from "@/renderer/pages/blackboard/tasks/detail/useTask";
import { readTaskPush } from "@/renderer/pages/blackboard/tasks/useTaskPushes";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const logger = new Logger("renderer/blackboard/useDiscussion");

/** The post in which a task is discussed. `listedId`: as the list has it; nothing before the first message. */
export function useDiscussion(place: TaskPlace, listedId: string | undefined, board: () => BlackboardInfo | undefined) {
  const { boardId, listId, taskId } = place;
  const { Api } = usePlatform();
  const { store, $bus } = useBoardWindow();
  const showPostDetail = useShowPostDetail();

  const postId = shallowRef(listedId);
  const post = shallowRef<BlackboardPost>();
  /** It was deleted while the member was writing a reply. */
  const lostId = shallowRef<string>();
  /** Its post is being read, and the field still there: somebody may be typing. */
  const isBeginning = shallowRef(false);
  const isBarOpen = shallowRef(Boolean(listedId));
  const hasFailed = shallowRef(false);
  const drafts = useDrafts();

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
      if (found && !post.value) await firstWord.settled();
      if (!isOnView || wanted !== postId.value) return;
      hasFailed.value = false;
      const isNew = found && !post.value;
      post.value = found;
      isBeginning.value = false;
      if (!found) postId.value = undefined;
      if (isNew) {
        showPostDetail(found);
        firstWord.handOver(found);
      }
      lostId.value = !found && drafts.leftIn(boardId, wanted).length > 0 ? wanted : undefined;
      if (isNew || !found) isBarOpen.value = Boolean(found ?? lostId.value);
    } catch (error) {
      logger.error("the discussion can't be read:", error);
      hasFailed.value = true; // it may well be there: nobody should begin a second one
    }
  }

  /** Tasks name their post also when it is gone. */
  let taken = listedId;
  function take(id: string): void {
    if (id === taken) return;
    isBeginning.value ||= postId.value === undefined;
    taken = postId.value = id;
    void show();
  }
  const firstWord = useFirstWord(place, { board, readPost, take });
  void show();

  $bus.on("TASKLIST_DISCUSS_CREATE", (notice) => {
    const row = readTaskPush<ChangedTaskRow>(notice, boardId);
    if (row?.id === taskId && row.table_id === listId && row.discuss_post_id) take(row.discuss_post_id);
  });
  $bus.on("POST_CHANGE", ({ blackid, postid }) => void (blackid === boardId && postid === postId.value && show()));

  /** With the first message, which is the post itself. */
  const count = computed(() => (post.value ? (post.value.feature?.replynums ?? 0) + 1 : 0));
  return { postId, post, lostId, isBeginning, count, isBarOpen, hasFailed, show, take, field: firstWord.field };
}
