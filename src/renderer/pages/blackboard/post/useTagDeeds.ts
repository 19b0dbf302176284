import { computed, shallowRef } from "vue";
import type { BlackboardPost, BoardTag } from "@/common/contract/boardRecords";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

/** The tags of a post's board, and what a member does with them. Each change shows here at once, as it does at others. */
export function useTagDeeds(post: () => BlackboardPost) {
  const { Api } = usePlatform();
  const { noticeCenter, $bus } = useBoardWindow();
  const tellFailure = useFailureNote();
  const tags = shallowRef<readonly BoardTag[]>([]);

  const place = () => ({ blackid: post().blackid, postid: post().postid });

  async function readTags(): Promise<void> {
    const { blackid } = post();
    try {
      const answer = await Api.getBlackboardTagList({ blackid, contain_postids: true });
      if (answer && blackid === post().blackid) tags.value = answer.list;
    } catch (error) {
      tellFailure(error);
    }
  }
  $bus.on("TAG_CHANGE", ({ blackid }) => void (blackid === post().blackid && readTags()));

  /** The server tells of both as well. */
  const tell = (hasPostChanged: boolean): void => {
    if (hasPostChanged) noticeCenter.preconsume("POST_CHANGE", place());
    noticeCenter.preconsume("TAG_CHANGE", { blackid: post().blackid });
  };
  async function putTag(tag: BoardTag, isWanted: boolean): Promise<void> {
    await Api.operBlackboardLike({ ...place(), taginfo: { ...tag, status: isWanted ? 0 : 1 } });
    tell(true);
  }

  return {
    tags: computed(() => tags.value),
    readTags,
    switchTag: (tag: BoardTag, isWanted: boolean): Promise<void> => putTag(tag, isWanted).catch(tellFailure),
    /** Answers whether there is such a tag now. Otherwise the member has been told. */
    async createTag(text: string): Promise<boolean> {
      try {
        await Api.createBlackboardTag({ ...place(), text });
        tell(true);
        return true;
      } catch (error) {
        tellFailure(error);
        return false;
      }
    },
    async deleteTag(tag: BoardTag): Promise<void> {
      try {
        if (post().feature?.taglist?.some(({ tagid }) => tagid === tag.tagid)) await putTag(tag, false);
        await Api.deleteBlackboardTag({ blackid: post().blackid, taginfo: tag });
        tell(false);
      } catch (error) {
        tellFailure(error);
      }
    },
  };
}
