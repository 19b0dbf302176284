/*
 * Goes through the combinations of deleted, archived, private and foreign boards and checks where
 * each leads, for members and others.
 */
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { isJumpToJoinPage } from "@/renderer/pages/blackboard/board/isJumpToJoinPage";

/**
 * Without an id the route leads to board 0, which stands for no board.
 */
const emptyPage = "board 0";
/**
 * `wanted` is the route's name with its type, or with its id where it has no type; undefined means
 * that the board opens.
 */
const cases: ReadonlyArray<{ name: string; is: Partial<BlackboardInfo>; isFollowed?: boolean; wanted: string | undefined }> = [
  { name: "deleted, for its member", is: { has_deleted: true }, isFollowed: true, wanted: emptyPage },
  {
    name: "archived, for its member",
    is: { is_archived: true, is_private: 1, is_in_team: 0 },
    isFollowed: true,
    wanted: undefined,
  },
  { name: "archived and private", is: { is_archived: true, is_private: 1 }, wanted: emptyPage },
  { name: "archived, of another team", is: { is_archived: true, is_in_team: 0 }, wanted: emptyPage },
  { name: "archived, of the own team", is: { is_archived: true }, wanted: undefined },
  { name: "private", is: { is_private: 1 }, wanted: "joinBlackboard 1" },
  { name: "of another team", is: { is_in_team: 0 }, wanted: "joinBlackboard 2" },
  { name: "for all of another team", is: { is_in_team: 0, is_all_memeber_blackboard: true }, wanted: emptyPage },
  { name: "of the own team", is: {}, wanted: undefined },
];

test.each(cases)("a board that is $name", ({ is, isFollowed = false, wanted }) => {
  // Unless a case says otherwise, the board is public and of the member's own team.
  const info = { blackboard_id: "1", name: "x", is_private: 0, is_in_team: 1, ...is } as BlackboardInfo;
  const route = isJumpToJoinPage(info, isFollowed)?.route as { name: string; params: { type?: string; id: string } } | undefined;
  // Without a jump the left side is undefined, and so is the whole expression.
  expect(route && `${route.name} ${route.params.type ?? route.params.id}`).toBe(wanted);
});
