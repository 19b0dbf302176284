/*
 * Holds the endpoints that make, change, join, leave and configure boards, with the questions
 * about teams and a member's own settings. Handlers translate the field names and numbers of the
 * wire, take the acting id from the signed-in member and pass both on. Rights are checked either
 * by the called function or by fetching the board through managedBoard or ownBoard before anything
 * is written. Boards, company and notices are shared by all handlers through the world.
 */
import { boardPath } from "@/common/wire/boards";
import type { Member } from "../company/company";
import { done, memberEndpoint, type Endpoints } from "../drive/endpoint";
import { changeBoard, createBoard, deleteBoard, joinBoard, removeMembers, requestToJoin } from "./changeBoards";
import { describeBoard } from "./describe";
import { isInTeam, managedBoard, ownBoard, vidOf, vidsOf } from "./rights";
import type { BoardWorld } from "./writePosts";

const ofBoard = { blackid: "text" } as const;
const constraint = { constraint_type: "number" } as const;

/** Making, changing and leaving boards. */
export function manageEndpoints(world: BoardWorld): Endpoints {
  const { boards, company, boardNotices } = world;
  const teamsOf = ({ departmentIds }: Member): bigint[] => [
    ...new Set([company.root.id, ...departmentIds.flatMap((id) => [...company.lineOf(id)].reverse())]),
  ];
  return {
    [boardPath("createBlackboard")]: memberEndpoint(
      { name: "text", desc: "text", is_private: "number", teamid: "text", board_type: "number" },
      ({ name = "", desc: description = "", is_private: isPrivate, teamid: teamId = "" }, member) => {
        const creator = vidOf(member);
        const made = createBoard(world, { creator, name, description, isPrivate: isPrivate === 1, teamId });
        // A name that is already taken is no refusal: the answer carries the id of the board that
        // has it, and no info.
        return "board" in made ? { info: describeBoard(world, made.board, creator) } : { duplicate_name_id: made.namesake.id };
      },
    ),
    [boardPath("modifyBlackboard")]: memberEndpoint(
      {
        info: {
          blackboard_id: "text",
          name: "text",
          desc: "text",
          is_private: "number",
          is_archived: "flag",
          follow_vids: { vids: "list" },
        },
      },
      ({ info }, member) => {
        const { name, desc: description, is_private: isPrivate, is_archived: isArchived, follow_vids: members } = info ?? {};
        // Only fields present in the request enter the change. The tests are against undefined, so
        // an empty description or a false is_archived still goes through, and so does an empty
        // list of members.
        const namesake = changeBoard(world, info?.blackboard_id ?? "", vidOf(member), {
          ...(name !== undefined && { name }),
          ...(description !== undefined && { description }),
          ...(isPrivate !== undefined && { isPrivate: isPrivate === 1 }),
          ...(isArchived !== undefined && { isArchived }),
          ...(members && { vids: [...members.vids] }),
        });
        return namesake ? { duplicate_name_id: namesake.id } : {};
      },
    ),
    [boardPath("delBlackboard")]: memberEndpoint(ofBoard, ({ blackid = "" }, member) =>
      done(deleteBoard(world, blackid, vidOf(member))),
    ),
    [boardPath("followBlackboard")]: memberEndpoint(ofBoard, ({ blackid = "" }, member) =>
      done(joinBoard(world, blackid, vidOf(member))),
    ),
    [boardPath("kickBlackboardFollower")]: memberEndpoint({ ...ofBoard, vids: "list" }, ({ blackid = "", vids }, member) =>
      done(removeMembers(world, ownBoard(world, blackid, vidOf(member)), vidOf(member), vids)),
    ),
    [boardPath("requestAddUserToBBTeam")]: memberEndpoint(
      { ...ofBoard, teamid: "text", vids: "list" },
      ({ blackid = "", vids }, member) => done(requestToJoin(world, blackid, vidOf(member), vids)),
    ),
    [boardPath("setBlackboardConstrainForNode")]: memberEndpoint(
      {
        ...ofBoard,
        post_constraint: constraint,
        reply_constraint: constraint,
        send_post_constraint: {
          type: "number",
          must_add_attachment: "flag",
          has_lest_word_num_limit: "flag",
          lest_word_num: "number",
        },
      },
      ({ blackid = "", post_constraint: post, reply_constraint: reply, send_post_constraint: rules }, member) => {
        // Fetched first because it refuses whoever does not manage the board, before any setting
        // is touched.
        const board = managedBoard(world, blackid, vidOf(member));
        // The settings are replaced as a whole. A constraint missing from the request becomes 0,
        // which isAllowedBy reads as open to everybody, so a client has to send the values it
        // wants to keep as well.
        board.postConstraint = post?.constraint_type ?? 0;
        board.replyConstraint = reply?.constraint_type ?? 0;
        // The word limit counts only together with its flag: lest_word_num 10 with the flag set
        // gives leastWords 10, without the flag 0.
        board.rules = {
          areOn: rules?.type === 1,
          mustAttach: rules?.must_add_attachment ?? false,
          leastWords: rules?.has_lest_word_num_limit ? (rules.lest_word_num ?? 0) : 0,
        };
        return done(boardNotices.announce(company, vidsOf(world, board), { type: 1, blackid }, vidOf(member)));
      },
    ),

    [boardPath("getVidVisibleTeam")]: memberEndpoint({}, (_none, member) => ({
      list: teamsOf(member).map((id) => ({ teamid: String(id), team_name: company.department(id)?.name ?? "" })),
    })),
    [boardPath("isVidInBBTeam")]: memberEndpoint({ teamid: "text", vids: "list" }, ({ teamid = "", vids }) => ({
      in_team_vids: vids.filter((vid) => isInTeam(world, teamid, vid)),
      not_in_team_vids: vids.filter((vid) => !isInTeam(world, teamid, vid)),
    })),
    [boardPath("setBBUserConfig")]: memberEndpoint({ lab: "text" }, ({ lab = "{}" }, member) => {
      const habits = boards.habitsOf(vidOf(member));
      // Merges at the top level: {"a":1} over {"a":0,"b":2} leaves {"a":1,"b":2}. Nested values
      // are replaced whole, and a request without lab changes nothing.
      habits.lab = { ...habits.lab, ...(JSON.parse(lab) as typeof habits.lab) };
      return {};
    }),
    [boardPath("setBlackboardNewPostNotify")]: memberEndpoint(
      { ...ofBoard, type: "number" },
      ({ blackid = "", type = 3 }, member) => {
        // Called for its refusals alone: the setting is stored only for a live board that the
        // member belongs to.
        ownBoard(world, blackid, vidOf(member));
        // The void drops the Map that set returns, so that done is not handed the settings.
        return done(void boards.habitsOf(vidOf(member)).notify.set(blackid, type));
      },
    ),
  };
}
