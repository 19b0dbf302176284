/*
 * Decides whether a board may be opened, or whether the window goes to the empty board page or the
 * join page instead. The first check that applies wins, so their order is part of the rule.
 */
import type { RouteLocationRaw } from "vue-router";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";

/** Where the window goes in place of the board, and what it says there. */
type Jump = { readonly route: RouteLocationRaw; readonly message?: string };

/** Nothing for whoever may read the board. */
export function isJumpToJoinPage(info: BlackboardInfo, isFollowed: boolean): Jump | undefined {
  const { blackboard_id: id, name: blackName, team_info: team } = info;
  // A board that doesn't say counts as one of the own team.
  const isOutside = info.is_in_team === 0;
  if (info.has_deleted) return { route: boardRoute(), message: "该dez已被删除" };
  // Has to come after the check for deletion, which holds for members too, and before the others,
  // which don't concern them.
  if (isFollowed) return undefined;
  // Comes before the private check, so an archived private board never leads to the join page.
  if (info.is_archived) return isOutside || info.is_private ? { route: boardRoute(), message: "该dez已归档" } : undefined;
  if (info.is_private) return { route: { name: "joinBlackboard", params: { type: "1", id, blackName } } };
  if (!isOutside) return undefined;
  if (info.is_all_memeber_blackboard) return { route: boardRoute(), message: "无法加入公开范围外的全员dez" };
  const params = { type: "2", id, blackName, groupName: team?.team_name ?? "", team_id: team?.teamid ?? "" };
  return { route: { name: "joinBlackboard", params } };
}
