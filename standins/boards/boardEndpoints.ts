/*
 * Answers requests for lists of boards, search, unread posts and whatever concerns a member, as a
 * table from path to handler. A handler turns the calling member into an id, picks the boards by
 * that member's rights, cuts a page and describes each item as this member sees it. What has been
 * read is kept in the boards' readFloors and in the members' habits. Reports of reading move the
 * floors, and fetching the list of concerns moves a mark of its own.
 */
import { PostFlag } from "@/common/contract/boardRecords";
import { boardPath } from "@/common/wire/boards";
import { done, memberEndpoint, type Endpoints } from "../drive/endpoint";
import type { Board, Concern } from "./Boards";
import { describeBoard, describePost, describeProfile } from "./describe";
import { isMemberOf, postOf, readableBoard, vidOf, boardOf, mayRead } from "./rights";
import type { BoardWorld } from "./writePosts";

/**
 * Handlers have defaults for both, so a request without them gets the first page.
 */
const pageFields = { lastid: "number", limit: "number" } as const;

/** What comes after `lastid`, the highest place first. Places stay when something else comes or goes. */
function pageOf<Item>(items: readonly Item[], placeOf: (item: Item) => number, lastid: number, limit: number) {
  // A lastid of 0 starts at the top. With places 5 to 1 and a limit of 2, the first page is 5 and
  // 4, and lastid 4 then brings 3 and 2. Places must differ, or an equal one at the edge of a page
  // is skipped. The filter makes a new array, so sorting leaves the caller's order alone.
  const left = items.filter((item) => lastid === 0 || placeOf(item) < lastid).sort((a, b) => placeOf(b) - placeOf(a));
  const list = left.slice(0, limit);
  // An empty page hands lastid back unchanged; with limit 0, has_more still tells whether anything
  // is left.
  return { list, last_id: String(list.length > 0 ? placeOf(list.at(-1) as Item) : lastid), has_more: left.length > list.length };
}

/**
 * Floors count from 1 and posts stand in their order, so a read floor of 3 skips the first three
 * and leaves floor 4 onwards. This holds only while deleted posts keep their place in the array
 * and are merely flagged.
 */
const unreadPosts = ({ posts, readFloors }: Board, vid: string) =>
  posts
    .slice(readFloors.get(vid) ?? 0)
    .filter(({ creator, flag, tips }) => creator !== vid && flag !== PostFlag.DELETE_FLAG && !tips);

/** Names that share two neighbouring signs are alike. A single sign is one by itself. */
function pairsOf(name: string): string[] {
  // "Plan B" gives pl, la, an and nb. An empty name gives no pairs and so finds nothing, and a
  // single sign finds only boards named by just that sign.
  const signs = Array.from(name.toLowerCase().replace(/\s+/g, ""));
  return signs.length === 1 ? signs : signs.slice(1).map((sign, at) => `${signs[at]}${sign}`);
}

/** Lists of boards, their profiles, and what each member has read. */
export function boardEndpoints(world: BoardWorld): Endpoints {
  const { boards } = world;
  // Boards that the member hasn't joined can be listed too; they show no unread posts.
  const entryOf = (vid: string) => (board: Board) => ({
    info: describeBoard(world, board, vid),
    unread_count: isMemberOf(world, board, vid) ? unreadPosts(board, vid).length : 0,
  });
  const membersBoards = (vid: string): Board[] => boards.all.filter((board) => !board.isDeleted && isMemberOf(world, board, vid));
  /** Live ones, joined or not. */
  const visible = (vid: string): Board[] => boards.all.filter((board) => !board.archivedAt && mayRead(world, board, vid));

  return {
    [boardPath("getBlackboardList")]: memberEndpoint(
      { ...pageFields, only_archived: "flag" },
      ({ lastid = 0, limit = 100, only_archived: isArchive = false }, member) => {
        const vid = vidOf(member);
        // The comparison with 0 binds first, so this asks whether being archived equals what was
        // asked for.
        const own = membersBoards(vid).filter(({ archivedAt }) => archivedAt > 0 === isArchive);
        // Archived boards go by the time of archiving, live ones by their place. The filter above
        // lets only one kind through, so the two scales don't mix.
        const page = pageOf(own, ({ archivedAt, place }) => archivedAt || place, lastid, limit);
        return { ...page, list: page.list.map(entryOf(vid)) };
      },
    ),
    [boardPath("getBlackboardInfo")]: memberEndpoint({ blackboard_id: "text" }, ({ blackboard_id: id = "" }, member) => ({
      info: describeProfile(world, boardOf(world, id), vidOf(member)),
    })),

    [boardPath("searchRelatedBlackboard")]: memberEndpoint({ name: "text" }, ({ name = "" }, member) => {
      const [vid, pairs] = [vidOf(member), pairsOf(name)];
      // One shared pair is enough. Everything found goes out at once, without pages.
      const found = visible(vid).filter((board) => pairsOf(board.name).some((pair) => pairs.includes(pair)));
      return { list: found.map(entryOf(vid)), last_id: "0", has_more: false };
    }),
    [boardPath("getRecommendBlackboardList")]: memberEndpoint(pageFields, ({ lastid = 0, limit = 20 }, member) => {
      const vid = vidOf(member);
      // Private boards are left out even for their own members, while joined public ones stay in.
      const page = pageOf(
        visible(vid).filter(({ isPrivate }) => !isPrivate),
        ({ place }) => place,
        lastid,
        limit,
      );
      return { ...page, list: page.list.map(entryOf(vid)) };
    }),

    [boardPath("getMyNewPostBlackBoardList")]: memberEndpoint(pageFields, ({ lastid = 0, limit = 20 }, member) => {
      const vid = vidOf(member);
      const unread = membersBoards(vid)
        .filter(({ archivedAt }) => archivedAt === 0)
        .map((board) => ({ board, posts: unreadPosts(board, vid) }))
        .filter(({ posts }) => posts.length > 0);
      // The board with the newest unread post comes first, so lastid is a time here and not a
      // board's place.
      const page = pageOf(unread, ({ posts }) => posts.at(-1)?.createdAt ?? 0, lastid, limit);
      // The total covers all boards with unread posts, not just this page, while each board shows
      // its latest three at most.
      return {
        ...page,
        unread_count: unread.reduce((sum, { posts }) => sum + posts.length, 0),
        list: page.list.map(({ board, posts }) => ({
          black_id: board.id,
          now_seq: String(posts.at(-1)?.floor),
          unread_count: posts.length,
          postlist: { list: posts.slice(-3).map((post) => describePost(board, post, vid)) },
        })),
      };
    }),
    [boardPath("getRelatedMePostList")]: memberEndpoint(pageFields, ({ lastid = 0, limit = 20 }, member) => {
      const vid = vidOf(member);
      const habits = boards.habitsOf(vid);
      const readable = boards.concernsOf(vid).filter(({ boardId }) => mayRead(world, boardOf(world, boardId), vid));
      // This has to be counted before the mark is moved below, or the answer would report nothing
      // new.
      const unread_count = readable.filter(({ at }) => at > habits.concernsReadAt).length;
      const byPost = new Map<string, Concern[]>();
      // Concerns come with the latest first, so each group starts with its latest one, and that
      // one gives the group its place.
      for (const one of readable) byPost.set(one.postId, [...(byPost.get(one.postId) ?? []), one]);
      const page = pageOf([...byPost.values()], ([latest]) => latest?.at ?? 0, lastid, limit);
      // Only a first page that can hold something marks the concerns as read; with limit 0 the
      // count can be asked for without losing it.
      if (limit > 0 && lastid === 0) habits.concernsReadAt = boards.now();
      const describe = (concerns: readonly Concern[]) => {
        const [latest] = concerns as [Concern];
        const board = boardOf(world, latest.boardId);
        const post = postOf(board, latest.postId);
        // A concern without a replyId adds no reply. The list is turned round below, so that
        // replies run from the oldest to the latest.
        const replies = concerns.flatMap(({ replyId }) => (replyId ? [postOf(board, post.id, replyId)] : []));
        return {
          postinfo: describePost(board, post, vid),
          reply_list: replies.reverse().map((reply) => describePost(board, reply, vid, post)),
          sub_type: latest.kind,
        };
      };
      return { ...page, unread_count, list: page.list.map(describe) };
    }),
    [boardPath("reportNewPostRead")]: memberEndpoint(
      { black_id: "text", readed_scene: "number", readed_seq: "number" },
      ({ black_id: id = "", readed_seq: floor }, member) => {
        const { posts, readFloors } = readableBoard(world, id, vidOf(member));
        // The mark never goes back: after floor 5, a report of 3 leaves it at 5. A report without
        // a floor means all posts.
        const read = Math.max(readFloors.get(vidOf(member)) ?? 0, floor ?? posts.length);
        return done(void readFloors.set(vidOf(member), read));
      },
    ),
    [boardPath("eraseUnread")]: memberEndpoint(
      { blackboard_id: "text", type: "number" },
      ({ blackboard_id: id = "" }, member) => {
        const { anchors, posts, readFloors } = readableBoard(world, id, vidOf(member));
        anchors.delete(vidOf(member));
        return done(void readFloors.set(vidOf(member), posts.length));
      },
    ),
    [boardPath("getBBUserConfig")]: memberEndpoint({}, (_none, member) => {
      // A member who has set nothing gets an empty record from habitsOf, so both parts are there
      // to be sent.
      const { notify, lab } = boards.habitsOf(vidOf(member));
      return { config: { configs: [...notify].map(([bbid, type]) => ({ bbid, type })), lab } };
    }),
  };
}
