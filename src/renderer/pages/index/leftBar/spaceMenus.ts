/*
 * Builds the two menus of a space as groups of entries, without touching the store or the server.
 * The entries mostly pass through `offered`, which keeps those whose code the role record allows,
 * and nothing when there is no record. Groups that end up empty are dropped last, so the caller
 * gets only groups with something in them.
 */
import type { MemberEntry } from "@/common/contract/rights";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { AuthType, OperationCodes as codes } from "@/renderer/items/DriveConstants";
import { isFromOutside } from "@/renderer/items/formatSpace";

export type SpaceMenuFacts = {
  readonly isPersonalCorp: boolean;
  readonly isDebugging: boolean;
  readonly canUseWhiteBoard: boolean;
};
type Groups = ReadonlyArray<readonly MenuItem[]>;

const addMember: MenuItem = { key: codes.kOperation_SpaceAddMember, value: "添加成员" };
/**
 * These two are shown whatever the role record says, as they don't pass through `offered`.
 */
const settings: readonly MenuItem[] = [
  { key: codes.client_kOperation_SpaceManager, value: "权限管理" },
  { key: codes.client_kOperation_SpaceShowSecureSetting, value: "安全设置" },
];
/**
 * The text names what a click will do, not the present state: a shielded space offers to turn
 * notices on.
 */
const shieldOf = ({ isShieldNotice }: Partial<SpaceItem>): MenuItem => ({
  key: codes.kOperation_SpaceShield,
  value: isShieldNotice ? "开启文件通知" : "关闭文件通知",
});

/** The server's role record says what is offered. */
const offered = ({ roleInfo }: Partial<SpaceItem>, entries: readonly MenuItem[]): readonly MenuItem[] =>
  entries.filter(({ key }) => roleInfo?.allow_operations.includes(Number(key)));
const withoutEmpty = (groups: Groups): Groups => groups.filter(({ length }) => length > 0);

/** In the header of the space. */
export const moreMenuOf = (space: Partial<SpaceItem>): Groups =>
  withoutEmpty([offered(space, [addMember]), settings, offered(space, [shieldOf(space)])]);

/** A manager who is alone can only disband the space. */
function canExit({ authList = [], operatorAuth }: Partial<SpaceItem>, isPersonalCorp: boolean): boolean {
  // Members without any right stay in the list but don't count: a manager and one such member make
  // a manager who is alone.
  const left = authList.filter(({ auth }: MemberEntry) => auth !== AuthType.kNoAuth);
  if (left.length === 1 && left[0]?.auth === AuthType.kManage) return false;
  // In a personal company the operator must manage the space, and someone from inside must be in
  // it. `every` is true for an empty list, so without members the answer is no there, and yes in
  // other companies.
  return !isPersonalCorp || (operatorAuth === AuthType.kManage && !left.every(isFromOutside));
}

/** On a space of the left bar. */
export function rightMenuOf(space: Partial<SpaceItem>, facts: SpaceMenuFacts): Groups {
  const { isPersonalCorp, isDebugging, canUseWhiteBoard } = facts;
  const announcement: MenuItem = { key: codes.kOperation_SpaceObjAnnouncement, value: "空间公告" };
  const exit: MenuItem = { key: codes.kOperation_SpaceExit, value: "退出空间" };
  // Leaving must pass both `canExit` and the role record. The debug entry skips `offered`, since
  // its key is no number and would be filtered out.
  return withoutEmpty([
    offered(space, [
      { key: codes.kOperation_SpaceTop, value: space.topPosition ? "取消快速访问" : "设为快速访问" },
      shieldOf(space),
    ]),
    offered(space, [
      addMember,
      { key: codes.kOperation_SpaceRename, value: "修改空间名称" },
      ...(canUseWhiteBoard ? [announcement] : []),
    ]),
    settings,
    offered(space, [...(canExit(space, isPersonalCorp) ? [exit] : []), { key: codes.kOperation_SpaceDelete, value: "解散空间" }]),
    isDebugging ? [{ key: "debug", value: "debug复制空间信息" }] : [],
  ]);
}
