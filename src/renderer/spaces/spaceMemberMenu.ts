import { AuthType, AuthTypeWeights } from "@/renderer/items/DriveConstants";
import type { SecureSetting } from "@/common/contract/rights";
import { belongsToLinkedCompany, MemberType, type ListedEntry } from "@/renderer/members/authMemberTree";
import type { LevelItem, LevelMenu } from "@/renderer/members/levelMenu";
import { removalItem } from "@/renderer/spaces/useSpaceLevels";

/** Who asks for the menu, and where. */
export type Standing = {
  readonly vid: string;
  readonly operatorAuth: number;
  readonly setting: Partial<SecureSetting>;
  /** What can be given here at all. */
  readonly levels: readonly LevelItem[];
  /** The space of a whole team: its members are those of the team. */
  readonly isTeamShareSpace: boolean;
};

const handOver: LevelItem = { key: AuthType.kManage, value: "转让管理员" };
const weightOf = (level: number): number => AuthTypeWeights[level] ?? -1;

/** Managers change everybody, others only whom they have added, and nobody gives more than they have. */
export function getDropMenu(entry: ListedEntry, standing: Standing): LevelMenu {
  const { vid, operatorAuth, setting, levels, isTeamShareSpace } = standing;
  const isManager = operatorAuth === AuthType.kManage;
  if (!isManager && (setting.add_member_only_admin || entry.fromVid !== vid)) return [];
  const isLinked = belongsToLinkedCompany(entry);
  const ceiling = Math.min(weightOf(operatorAuth), isLinked ? weightOf(AuthType.kDownload) : Infinity);
  const given = levels.filter(({ key }) => weightOf(key) <= ceiling);
  if (isTeamShareSpace) return [given];
  const canManage = isManager && !isLinked && entry.type === MemberType.colleague;
  const canLeave = !entry.isDepartment || entry.depth < 2; // who is in a department can be left out, a part of it can't
  return [given, canManage ? [handOver] : [], canLeave ? [removalItem(entry.isDepartment)] : []].filter(
    ({ length }) => length > 0,
  );
}
