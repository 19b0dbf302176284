/*
 * Decides who belongs to a board, who manages it and who may read it, and finds boards and posts
 * for the other modules. Small tests build on one another: team, then membership, then management
 * and reading. On top of them stand functions that return the board or refuse, from the loosest,
 * boardOf, through readableBoard to ownBoard, with managedBoard beside them. Callers take the
 * board from the one that fits before they change anything. A refusal ends the call, so the code
 * after it can count on the check.
 */
import { DriveResult } from "@/common/wire/results";
import { BoardResult, isBOT } from "@/common/wire/boards";
import type { Company, Member } from "../company/company";
import { refuse } from "../company/refusal";
import type { Board, Boards, Post } from "./Boards";

/** A company with its boards. */
export type BoardCompany = { readonly company: Company; readonly boards: Boards };

/**
 * Boards keep ids as text while the company looks members up by bigint. Comparing without this
 * conversion would never match.
 */
export const vidOf = ({ vid }: Member): string => String(vid);

/** Teams are departments. Its first member runs one; the company's own is run by its administrator. */
export const isInTeam = ({ company }: BoardCompany, teamId: string, vid: string): boolean => {
  // A bot is not looked up among the company's members, so no department counts it in.
  const member = isBOT(vid) ? undefined : company.member(BigInt(vid));
  return teamId === "" || (member !== undefined && company.isWithin(member, BigInt(teamId)));
};

export function adminsOf({ company }: BoardCompany, teamId: string): string[] {
  // First by the order of company.members, so at most one administrator comes back. Without a team
  // id there is none, and the creator alone manages the board.
  const first = teamId && company.members.find((member) => company.isWithin(member, BigInt(teamId)));
  return first ? [vidOf(first)] : [];
}

/**
 * A board for all counts its team in without writing them into vids, so a change of department
 * changes membership at once.
 */
export const isMemberOf = (world: BoardCompany, board: Board, vid: string): boolean =>
  board.vids.includes(vid) || (board.isForAll && isInTeam(world, board.teamId, vid));

/** Everybody in it, by id. */
export const vidsOf = (world: BoardCompany, board: Board): string[] => {
  // This is the board's own array and no copy; whoever calls must leave it unchanged.
  if (!board.isForAll) return board.vids;
  const team = world.company.members.filter((member) => isInTeam(world, board.teamId, vidOf(member))).map(vidOf);
  // Somebody may be named and in the team as well. Named 3, 5 and team 5, 8 give 3, 5, 8, so a
  // notice has each id once.
  return [...new Set([...board.vids, ...team])];
};

export const isManager = (world: BoardCompany, board: Board, vid: string): boolean =>
  board.creator === vid || adminsOf(world, board.teamId).includes(vid);

/**
 * Wider than membership: a board that is not private can be read by its whole team. An archived
 * board stays readable, a deleted one does not.
 */
export const mayRead = (world: BoardCompany, board: Board, vid: string): boolean =>
  !board.isDeleted && (isMemberOf(world, board, vid) || (!board.isPrivate && isInTeam(world, board.teamId, vid)));

/**
 * Checks existence only. It also returns what is deleted or archived, and asks about nobody's
 * rights.
 */
export const boardOf = ({ boards }: BoardCompany, id: string): Board =>
  boards.find(id) ?? refuse(BoardResult.notReadable, `no board ${id}`);

/** The board, when that member may read it. */
export function readableBoard(world: BoardCompany, id: string, vid: string): Board {
  const board = boardOf(world, id);
  return mayRead(world, board, vid) ? board : refuse(BoardResult.notReadable, "the board can't be read by this member");
}

/** The board, when it is live and that member belongs to it. */
export function ownBoard(world: BoardCompany, id: string, vid: string): Board {
  const board = readableBoard(world, id, vid);
  // Comes after the right to read, so an outsider does not learn that the board is archived.
  if (board.archivedAt) refuse(BoardResult.notReadable, "the board is archived");
  return isMemberOf(world, board, vid) ? board : refuse(DriveResult.notAllowed, "only for members of the board");
}

export function managedBoard(world: BoardCompany, id: string, vid: string): Board {
  const board = boardOf(world, id);
  // Built on boardOf and not on readableBoard, because the team's administrator may manage a
  // private board without being in it.
  if (board.isDeleted || board.archivedAt) refuse(BoardResult.notReadable, "the board is archived or gone");
  return isManager(world, board, vid)
    ? board
    : refuse(DriveResult.notAllowed, "only for who has made the board, and administrators of its team");
}

/** A post of the board, or with `replyId` the reply to it. */
export function postOf(board: Board, postId: string, replyId = ""): Post {
  const post = board.posts.find(({ id }) => id === postId) ?? refuse(missing, `no post ${postId} in the board`);
  if (!replyId) return post;
  return post.replies.find(({ id }) => id === replyId) ?? refuse(missing, `no reply ${replyId} to the post`);
}
/**
 * Stands below its use; that works because postOf reads it only when called, after the module has
 * loaded.
 */
const missing = DriveResult.noSuchFile;

/** `constraint`: 0 everybody, 1 managers, 2 managers and bots, 3 nobody. */
export const isAllowedBy = (world: BoardCompany, board: Board, vid: string, constraint: number): boolean =>
  constraint === 0 || (constraint === 2 && isBOT(vid)) || (constraint !== 3 && isManager(world, board, vid));
