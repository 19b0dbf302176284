/*
 * Adds members and bots to a board and removes members from it. Added vids end in `modifyVids`,
 * which merges them into a freshly read list, while people outside the team may first need the
 * creator's consent. Each deed works on the board it was given, not on the one on view, as a
 * picker can stay open while the member moves on. Failures end in the deed that was started, where
 * they are told.
 */
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useReport } from "@/renderer/pages/blackboard/components/messageEditor/editor/useReport";
import { usePickContacts } from "@/renderer/pages/blackboard/usePickContacts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

const logger = new Logger("renderer/pages/blackboard/useBoardMembers");

/** `operateType` of Halyx's bot picker. */
const picking = 1;
/**
 * Sent after a round to tell Halyx which bots the board has now.
 */
const picked = 2;

/** Who comes to a board, and who goes. The board on view may be another one before the member has chosen. */
export function useBoardMembers() {
  const { Api } = usePlatform();
  const { store, noticeCenter, $utils } = useBoardWindow();
  const { blackboard: state } = store.state;
  const { confirm, toast } = useMessages();
  const { translate } = useI18n();
  const { report } = useReport();
  const tellFailure = useFailureNote();
  const pickContacts = usePickContacts();

  /** The server takes whole lists alone: what colleagues have changed meanwhile has to be in it. */
  async function modifyVids({ blackboard_id }: BlackboardInfo, vids: readonly string[]): Promise<void> {
    // The list is read right before it is written, not taken from the board that was passed in,
    // which may be old by now.
    const known = (await Api.getBlackboardInfo({ blackboard_id }))?.info.info.follow_vids?.vids;
    // Going on without the list would send the new vids alone, and the board would lose its other
    // members.
    if (!known) throw new Error("the board's members are not known");
    // The Set drops whoever is there already: 9, 8, 7, 11 with 4 and 7 added becomes 9, 8, 7, 11,
    // 4.
    await Api.modifyBlackboard({ info: { blackboard_id, follow_vids: { vids: [...new Set([...known, ...vids])] } } });
    noticeCenter.preconsume("BLACKBOARD_CHANGE", { blackid: blackboard_id });
  }

  async function requestAddVids({ blackboard_id: blackid, team_info: { teamid } }: BlackboardInfo, vids: readonly string[]) {
    await Api.requestAddUserToBBTeam({ blackid, teamid, vids });
    toast({ type: "success", message: "已向创建者发送申请" });
  }

  async function addPicked(board: BlackboardInfo, vids: readonly string[]): Promise<void> {
    const teamid = board.team_info?.teamid;
    // A board without a team has no outside, so everybody counts as belonging and no question is
    // asked.
    const sides = teamid ? await Api.isVidInBBTeam({ teamid, vids }) : { in_team_vids: vids, not_in_team_vids: [] };
    if (!sides) throw new Error("nobody knows who belongs to the team");
    if (sides.not_in_team_vids.length === 0) return modifyVids(board, vids);

    const isCreator = board.creator_vid === state.WHOAMI;
    const message = isCreator
      ? "部分成员不在此dez的公开范围，添加后他们可以看到当前dez所有帖子，需要继续添加吗？"
      : "部分成员不在此dez的公开范围，添加公开范围外的成员需要创建者确认，将为你向创建者发送申请";
    if ((await confirm({ title: "提示", message, confirmButtonText: "确定", cancelButtonText: "取消" })) !== "confirm") return;
    // The creator's own yes is the consent, so people from outside are added directly together
    // with the rest.
    if (isCreator) return modifyVids(board, vids);
    // Comes first: if the request fails, the error ends the deed before anybody is added.
    await requestAddVids(board, sides.not_in_team_vids);
    // With nobody from the team among those picked, there is no list to change.
    if (sides.in_team_vids.length > 0) await modifyVids(board, sides.in_team_vids);
  }

  async function handleAdd(board: BlackboardInfo): Promise<void> {
    try {
      // Within this function `picked` is the chosen contacts and hides the constant of that name.
      const picked = await pickContacts({ title: "添加成员", knownIds: board.follow_vids?.vids });
      const vids = picked.map(({ vid }) => vid);
      // Closing the picker without a choice ends here, before anything is reported or sent.
      if (vids.length === 0) return;
      report({ itemname: "bb_ct_conv_add_member_manual", itemid: board.blackboard_id });
      await addPicked(board, vids);
    } catch (error) {
      logger.error("err: ", error);
      tellFailure(error);
    }
  }

  /** Halyx's picker takes one round of bots at a time, until the member has chosen none. */
  async function handleAddBot({ blackboard_id: blackboardId, ...board }: BlackboardInfo): Promise<void> {
    // Read once at the start; later rounds add to this copy and don't wait for the store to learn
    // of new bots.
    let vids = [...new Set((state.blackboardBotMap[blackboardId] ?? []).map(({ vid }) => vid))];
    try {
      for (;;) {
        const { robotIdList = [] } = await $utils.addRobot({ vids, blackboardId, operateType: picking });
        logger.info("add bot res: ", robotIdList.length);
        // Ids are compared as strings, as `vids` holds strings. Bots that the board has already
        // don't count as chosen, so a round that brings back just those ends the loop as well.
        const added = robotIdList.map(({ id }) => String(id)).filter((vid) => !vids.includes(vid));
        if (added.length === 0) return;
        try {
          await modifyVids({ blackboard_id: blackboardId, ...board }, added);
          // Grows only after the server has accepted the round.
          vids = [...vids, ...added];
        } finally {
          // Halyx is told after a failure too, then with the list as it was before the round. The
          // error goes on to the outer catch, which ends the loop.
          await $utils.addRobot({ vids, blackboardId, operateType: picked });
        }
      }
    } catch (error) {
      logger.error("add robot error: ", error);
      tellFailure(error);
    }
  }

  async function removeMember({ blackboard_id: blackid, name }: BlackboardInfo, vid: string): Promise<void> {
    // A member whose name has not been loaded leaves a gap in the question instead of stopping it.
    const message = translate("确定要将 {x} 移出 #{name} 吗？", { x: state.userinfoMap[vid]?.name ?? "", name });
    if ((await confirm({ title: "提示", message, confirmButtonText: "移出", cancelButtonText: "取消" })) !== "confirm") return;
    try {
      // Unlike adding, this names the one vid to go, so no list has to be read first.
      await Api.kickBlackboardFollower({ blackid, vids: [vid] });
      noticeCenter.preconsume("BLACKBOARD_CHANGE", { blackid });
    } catch (error) {
      tellFailure(error);
    }
  }

  return { handleAdd, handleAddBot, removeMember };
}
