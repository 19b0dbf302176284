/*
 * Offers what a member can do with a whole board, from forwarding and archiving to renaming. The
 * deeds that need a confirmation run through `change`, which asks, sends the request and then
 * announces BLACKBOARD_CHANGE, so the window follows without waiting for word from the server.
 * Failures are told to the member here; apart from `rename`, which also rejects, the deeds swallow
 * them once told.
 */
import { shallowRef } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { cardPictures } from "@/common/packageFacts";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useReport } from "@/renderer/pages/blackboard/components/messageEditor/editor/useReport";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

type Question = {
  /** With the board's name as {x}. */
  readonly title: string;
  readonly message?: string;
  readonly confirmButtonText: string;
  readonly isDangerous?: boolean;
};

/** What members do with a whole board. Each change shows here at once, as it does at others. */
export function useBoardDeeds() {
  const { Api, standAlone } = usePlatform();
  const { store, actions, noticeCenter, $utils } = useBoardWindow();
  const { confirm, toast } = useMessages();
  const { translate } = useI18n();
  const { report } = useReport();
  const tellFailure = useFailureNote();

  /** Chats and bots are Halyx's. */
  const hasHalyx = shallowRef(false);
  // Stays false until the check has answered, so whatever depends on Halyx appears late rather
  // than wrongly.
  void standAlone.checkIsStandalongLogin().then((isAlone) => (hasHalyx.value = !isAlone));

  async function forward({ blackboard_id, name, desc, creator_vid }: BlackboardInfo): Promise<void> {
    const card = { bbName: name, bbIconUrl: cardPictures.board, bbDesc: desc, bbId: blackboard_id, bbCreator: creator_vid };
    try {
      await $utils.forwardBlackboard(card);
      // Reached only when forwarding has succeeded, so a failed attempt is not counted.
      report({ itemname: "bb_share_blackboard", itemid: blackboard_id });
    } catch (error) {
      tellFailure(error);
    }
  }

  // Answers true only when the member has agreed and the server has accepted. A refusal by either
  // gives false, and a failed request has been told by then.
  async function change(
    { blackboard_id: blackid, name }: BlackboardInfo,
    { title, ...question }: Question,
    request: () => Promise<unknown>,
  ): Promise<boolean> {
    // The title is taken out of the question beforehand, otherwise the spread would put the
    // untranslated text with its {x} back over this one.
    const answer = await confirm({ title: translate(title, { x: name }), cancelButtonText: "取消", ...question });
    if (answer !== "confirm") return false;
    try {
      await request();
      // Has to follow the request: a change that the server refuses must not show in the window.
      noticeCenter.preconsume("BLACKBOARD_CHANGE", { blackid });
      return true;
    } catch (error) {
      tellFailure(error);
      return false;
    }
  }

  async function makePrivate(board: BlackboardInfo): Promise<void> {
    const question = {
      title: "确定要将 #{x} 设为私密吗？",
      message: "设置为私密后，原公开范围内的成员无法通过浏览dez加入本主题，私密的dez不能重新设为公开。",
      confirmButtonText: "确认设为私密",
    };
    // Just the id and the changed field are sent, so the request carries no stale copy of the
    // board's other fields.
    const info = { blackboard_id: board.blackboard_id, is_private: 1 };
    // The one deed that uses the answer of `change`, to say that it has worked.
    if (await change(board, question, () => Api.modifyBlackboard({ info }))) toast({ type: "success", message: "已设为私密dez" });
  }

  async function archive(board: BlackboardInfo): Promise<void> {
    const question = {
      title: "确定要归档 #{x}吗？",
      message: "归档后，所有成员只能在「查看归档」中找到此主题，并且无法在此主题发帖或回复，归档的dez不可恢复。",
      confirmButtonText: "确认归档",
    };
    const info = { blackboard_id: board.blackboard_id, is_archived: true };
    await change(board, question, () => Api.modifyBlackboard({ info }));
  }

  async function quitBlackboard(board: BlackboardInfo): Promise<void> {
    // Leaving is the same request as removing a member, with the member's own vid as the only one.
    const leaving = { blackid: board.blackboard_id, vids: [store.state.blackboard.WHOAMI] };
    await change(board, { title: "确定要退出 #{x} 吗？", confirmButtonText: "退出" }, () => Api.kickBlackboardFollower(leaving));
  }

  async function deleteBlackboard(board: BlackboardInfo): Promise<void> {
    const question = {
      title: "确定要删除 #{x} 吗？",
      message: "删除后，所有帖子都无法找回。",
      confirmButtonText: "删除",
      isDangerous: true,
    };
    await change(board, question, () => Api.delBlackboard({ blackid: board.blackboard_id }));
  }

  /** `type` 1: a red point, 2: messages of a bot, 3: nothing. */
  async function setNewPostNotify({ blackboard_id: blackid }: BlackboardInfo, type: 1 | 2 | 3): Promise<void> {
    try {
      await Api.setBlackboardNewPostNotify({ blackid, type });
      // Runs after the server has taken the setting, so the configuration that is read again can
      // contain it. A failure of either step is told alike.
      await actions.updateUserConfig();
    } catch (error) {
      tellFailure(error);
    }
  }

  /** Answers whether the board has the name now. */
  /** Fails when the board keeps its name. The member has been told why. */
  async function rename({ blackboard_id }: BlackboardInfo, name: string): Promise<void> {
    // The catch belongs to the request alone. If it also covered the check below, a duplicate name
    // would be told twice.
    const answer = await Api.modifyBlackboard({ info: { blackboard_id, name } }).catch((error: unknown) => {
      tellFailure(error, "修改失败, 请稍后重试");
      throw error;
    });
    // The server reports a name already in use in a normal answer, not as a failure, so it has to
    // be looked for.
    if (answer?.duplicate_name_id) {
      toast({ type: "error", message: "当前团队已经有同名的dez了" });
      // Rejecting lets the caller keep its dialog open with the name in it, and skips the
      // announcement below.
      throw new Error("the team has a board of that name");
    }
    noticeCenter.preconsume("BLACKBOARD_CHANGE", { blackid: blackboard_id });
  }

  return { hasHalyx, forward, makePrivate, archive, quitBlackboard, deleteBlackboard, setNewPostNotify, rename };
}
