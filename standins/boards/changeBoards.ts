/*
 * Creates, changes and deletes boards and keeps their lists of members. The functions look the
 * board up, refuse what the asking member may not do, change the `Board` object in place and
 * announce it to the members concerned. They rely on `refuse` ending the call, since the code
 * after it takes the check as passed. A name that is taken is not refused but answered with the
 * other board, so callers have to look at the result. A request to join goes to the creator as a
 * message instead.
 */
import { isBOT } from "@/common/wire/boards";
import { MessageType } from "@/common/wire/messages";
import { DriveResult } from "@/common/wire/results";
import { writeMessage } from "../company/messages";
import { refuse } from "../company/refusal";
import { notUnderstood } from "../drive/form";
import { escapeMarkup } from "../drive/pages";
import { written } from "../languages";
import type { Board } from "./Boards";
import { findBot } from "./bots";
import { boardOf, isInTeam, isManager, managedBoard, ownBoard, vidsOf, type BoardCompany } from "./rights";
import { noteDeed, type BoardWorld } from "./writePosts";

/**
 * The notice carries nothing but the board's id, so it says that something has changed and not
 * what. The caller chooses who hears of it.
 */
function announce({ company, boardNotices }: BoardWorld, board: Board, vids: readonly string[], by: string): void {
  boardNotices.announce(company, vids, { type: 1, blackid: board.id }, by);
}

const longestName = 60;

/**
 * A name of blanks alone is refused, but blanks around a name are kept and count. 60 signs pass
 * and 61 do not, measured by `length`, so an emoji may count as two.
 */
function checkName(name: string): string {
  if (name.trim() === "" || name.length > longestName) refuse(notUnderstood, `a name has 1 to ${longestName} signs`);
  return name;
}

/** Another board of the team with that name. */
const findNamesake = ({ boards }: BoardCompany, teamId: string, name: string, but = ""): Board | undefined =>
  boards.all.find(
    (board) => board.id !== but && !board.isDeleted && !board.archivedAt && board.teamId === teamId && board.name === name,
  );

type NewBoard = Pick<Board, "creator" | "name" | "description" | "isPrivate" | "teamId">;

/** Answers the board whose name it would have, when there is one. */
export function createBoard(world: BoardWorld, facts: NewBoard): { board: Board } | { namesake: Board } {
  const { creator, isPrivate, name } = facts;
  // A private board drops whatever team was asked for. It is not compared with other boards
  // either, so private boards may share a name.
  const teamId = isPrivate ? "" : facts.teamId;
  checkName(name);
  if (!isPrivate && (teamId === "" || !isInTeam(world, teamId, creator)))
    refuse(DriveResult.notAllowed, "a public board belongs to a team of its creator");
  const namesake = isPrivate ? undefined : findNamesake(world, teamId, name);
  if (namesake) return { namesake };
  const board = world.boards.add({ ...facts, teamId });
  noteDeed(world, board, [creator], "创建了dez");
  announce(world, board, board.vids, creator);
  return { board };
}

type Change = Partial<Pick<Board, "name" | "description" | "vids">> & {
  readonly isPrivate?: boolean;
  readonly isArchived?: boolean;
};

/** Answers the board whose name it would have got; then nothing has changed. */
export function changeBoard(world: BoardWorld, id: string, by: string, change: Change): Board | undefined {
  const { name, description, vids, isPrivate, isArchived } = change;
  const isForManagers = vids === undefined;
  const board = isForManagers ? managedBoard(world, id, by) : ownBoard(world, id, by);
  if (name !== undefined) {
    // The board's own id is passed along, so sending its present name again does not make it its
    // own namesake.
    const namesake = board.isPrivate ? undefined : findNamesake(world, board.teamId, checkName(name), id);
    if (namesake) return namesake;
    board.name = name;
  }
  // Compared with undefined, so an empty text clears the description. Who wrote it and when, in
  // seconds, changes along with it.
  if (description !== undefined)
    Object.assign(board, { description, describedBy: by, describedAtS: Math.floor(Date.now() / 1000) });
  if (isPrivate === false) refuse(DriveResult.notAllowed, "a private board stays private");
  if (isPrivate) board.isPrivate = true;
  // `replaceMembers` ends in an announcement of its own, so only the other changes announce here.
  if (vids) replaceMembers(world, board, by, vids);
  else announce(world, board, vidsOf(world, board), by);
  if (isArchived) board.archivedAt = world.boards.now();
  return undefined;
}

/** The list that comes takes the place of the old one. */
function replaceMembers(world: BoardWorld, board: Board, by: string, vids: readonly string[]): void {
  const { company } = world;
  // Both lists are taken before anything changes. From members a, b to a new list b, c, the added
  // is c and the removed is a.
  const [added, removed] = [vids.filter((vid) => !board.vids.includes(vid)), board.vids.filter((vid) => !vids.includes(vid))];
  // Bots must be in the table and people in the company. The test for digits comes first, because
  // `BigInt` throws on other text.
  const stranger = added.find((vid) => (isBOT(vid) ? !findBot(vid) : !/^\d+$/.test(vid) || !company.member(BigInt(vid))));
  if (stranger !== undefined) refuse(notUnderstood, `nobody has the id ${stranger}`);
  if (removed.length > 0 && !isManager(world, board, by)) refuse(DriveResult.notAllowed, "the new list lacks members");
  // Bots belong to no team, so they never count as outside and any bot of the table may be added
  // by a member.
  const isOutside = (vid: string): boolean => !isBOT(vid) && !isInTeam(world, board.teamId, vid);
  if (board.creator !== by && added.some(isOutside))
    refuse(DriveResult.notAllowed, "the creator alone lets in who is outside the team");
  if (removed.length > 0) removeMembers(world, board, by, removed);
  // Called even when nobody is added, since the announcement is made in there.
  addMembers(world, board, by, added);
}

export function addMembers(world: BoardWorld, board: Board, by: string, vids: readonly string[]): void {
  // The set drops ids that are there twice and keeps the order, old members first.
  board.vids = [...new Set([...board.vids, ...vids])];
  if (vids.length > 0) noteDeed(world, board, vids, "加入了dez");
  for (const vid of vids) {
    board.requests.delete(vid);
    // Posts from before the joining count as read. For someone who is already a member this would
    // move the mark, so callers pass new members only.
    board.readFloors.set(vid, board.posts.length);
  }
  announce(world, board, board.vids, by);
}

/** Members may leave; managers remove others. */
export function removeMembers(world: BoardWorld, board: Board, by: string, vids: readonly string[]): void {
  // Applies to managers and to the creator's own leaving as well.
  if (board.isForAll || vids.includes(board.creator)) refuse(DriveResult.notAllowed, "nobody leaves who belongs to it for good");
  if (vids.some((vid) => vid !== by) && !isManager(world, board, by)) refuse(DriveResult.notAllowed, "only for managers");
  // The old list is kept for the announcement, so those who were removed hear of it too.
  const before = board.vids;
  board.vids = before.filter((vid) => !vids.includes(vid));
  announce(world, board, before, by);
}

export function joinBoard(world: BoardWorld, id: string, vid: string): void {
  const board = boardOf(world, id);
  if (board.isDeleted || board.archivedAt || board.isPrivate || !isInTeam(world, board.teamId, vid))
    refuse(DriveResult.notAllowed, "this board has to be asked for");
  // Joining a second time changes nothing and sends no notice.
  if (!board.vids.includes(vid)) addMembers(world, board, vid, [vid]);
}

/** Its creator is told, and decides. */
export function requestToJoin(world: BoardWorld, id: string, by: string, vids: readonly string[]): void {
  const board = boardOf(world, id);
  if (board.isDeleted || board.archivedAt) refuse(DriveResult.notAllowed, "the board is archived or gone");
  if (vids.some((vid) => vid !== by) && !board.vids.includes(by)) refuse(DriveResult.notAllowed, "members alone ask for others");
  // Members and those whose request is still open are left out, so asking again sends the creator
  // no second message. `addMembers` clears the request.
  const asked = vids.filter((vid) => !board.vids.includes(vid) && !board.requests.has(vid));
  const creator = world.company.member(BigInt(board.creator));
  for (const vid of asked) {
    board.requests.add(vid);
    // Both names are chosen by people and end up in a message, so their markup is escaped first.
    const [who, where] = [world.company.nameOf(BigInt(vid)), board.name].map(escapeMarkup);
    const message = written(
      `${who} 申请加入dez “${where}”`,
      `${who} 申請加入dez “${where}”`,
      `${who} asks to join the board “${where}”`,
    );
    // The request is kept even when the creator is not found in the company; then just the message
    // is left out.
    if (creator) writeMessage(world.company, creator, { type: MessageType.text, message });
  }
}

export function deleteBoard(world: BoardWorld, id: string, by: string): void {
  const board = managedBoard(world, id, by);
  // The board itself stays in the list and is only marked, which joining, requests and the search
  // for namesakes check. Its posts are dropped by emptying the array in place.
  board.isDeleted = true;
  board.posts.length = 0;
  announce(world, board, vidsOf(world, board), by);
}
