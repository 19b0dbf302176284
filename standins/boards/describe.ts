/*
 * Turns stored boards and posts into the records that clients get, as one member sees them.
 * describeProfile builds on describeBoard, and describeGroup on describePost. readPage works on
 * entries, which are single posts or runs of folded ones, and answers stored posts that have yet
 * to be described. Floors have to rise along the list of posts, since paging searches by them.
 */
import { PostFlag, PostKind, type BlackboardInfo, type BlackboardPost, type BoardProfile } from "@/common/contract/boardRecords";
import { timeUnit, type Board, type Post } from "./Boards";
import { adminsOf, isInTeam, isMemberOf, mayRead, vidsOf, type BoardCompany } from "./rights";

const nameOfTeam = ({ company }: BoardCompany, teamId: string): string =>
  teamId === "" ? "" : (company.department(BigInt(teamId))?.name ?? "");

/** As lists have it, without the members. */
export function describeBoard(world: BoardCompany, board: Board, vid: string): BlackboardInfo {
  // An archivedAt of 0 means that the board is not archived; archive_info is then absent instead
  // of empty.
  const { archivedAt, posts, teamId, rules } = board;
  return {
    blackboard_id: board.id,
    name: board.name,
    desc: board.description,
    desc_vid: board.describedBy,
    desc_time: board.describedAtS,
    creator_vid: board.creator,
    is_private: Number(board.isPrivate),
    is_archived: archivedAt > 0,
    has_deleted: board.isDeleted,
    is_all_memeber_blackboard: board.isForAll,
    is_in_team: Number(isInTeam(world, teamId, vid)),
    team_info: { teamid: teamId, team_name: nameOfTeam(world, teamId), admins: adminsOf(world, teamId) },
    follow_num: vidsOf(world, board).length,
    lastpost_usec: String(posts.at(-1)?.createdAt ?? 0),
    ...(archivedAt > 0 && { archive_info: { archive_usec: String(archivedAt), posts_cnt: posts.length } }),
    post_constraint: { constraint_type: board.postConstraint },
    reply_constraint: { constraint_type: board.replyConstraint },
    send_post_constraint: {
      type: Number(rules.areOn),
      must_add_attachment: rules.mustAttach,
      lest_word_num: rules.leastWords,
    },
  };
}

/** Whoever may not read the board learns what the page needs on which they ask to join it. */
export function describeProfile(world: BoardCompany, board: Board, vid: string): BoardProfile {
  const info = describeBoard(world, board, vid);
  // Leaves here before the member lists and the unread list are added, and blanks the description.
  // The number of members stays.
  if (!mayRead(world, board, vid)) return { info: { ...info, desc: "" } };
  const vids = vidsOf(world, board);
  const outside = vids.filter((one) => !isInTeam(world, board.teamId, one));
  return {
    info: { ...info, follow_vids: { vids }, outside_team_follow_vids: { vids: outside } },
    unread: { list: isMemberOf(world, board, vid) ? (board.anchors.get(vid) ?? []) : [] },
  };
}

/** A post as that member sees it; `under` is the post that a reply belongs to. */
export function describePost(board: Board, post: Post, vid: string, under?: Post): BlackboardPost {
  const { tips, reactions, replies } = post;
  // A Set keeps the place of the first occurrence: replies by a, b, c, d and again a give a, b, c,
  // d, of which the last three are b, c, d. Deleted replies count neither here nor in replynums.
  const repliers = [...new Set(replies.filter(({ flag }) => flag !== PostFlag.DELETE_FLAG).map(({ creator }) => creator))];
  // A reply carries its parent's id as postid and its own as replyid. The conditional fields are
  // missing when there is nothing to say, because spreading undefined adds no key.
  return {
    blackid: board.id,
    postid: (under ?? post).id,
    ...(under && { replyid: post.id }),
    floor: post.floor,
    creator: post.creator,
    createus: String(post.createdAt),
    flag: post.flag,
    contenttype: post.kind,
    attri: Number(post.isFolded),
    ...(post.quotes && { quotepostid: post.quotes }),
    content_json: post.content,
    ...(tips && { content_tips_json: { tipslist: tips } }),
    ...(post.copied && { cc_quote_post_info: post.copied }),
    feature: {
      replynums: replies.filter(({ flag }) => flag !== PostFlag.DELETE_FLAG).length,
      lastreplyinfos: repliers.slice(-3).map((one) => ({ lastreplyvid: [one] })),
      taglist: board.tags.filter(({ tagid }) => post.tagIds.has(tagid)),
      emojilist: [...reactions].map(([url, vids]) => ({ url, flag: Number(vids.includes(vid)), num: vids.length })),
    },
  };
}

/**
 * The ids, floor and creator of the first post stand for the whole group, so `posts` must not be
 * empty. The group's own content is empty; the posts themselves are in fold_posts.
 */
export const describeGroup = (board: Board, posts: readonly Post[], vid: string, under?: Post): BlackboardPost => {
  const described = posts.map((post) => describePost(board, post, vid, under));
  const [first] = described as [BlackboardPost, ...BlackboardPost[]];
  return { ...first, contenttype: PostKind.foldGroup, content_json: { messages: [] }, fold_posts: { list: described } };
};

/** Posts that follow one another and were folded away are one entry. */
function* entriesOf(posts: readonly Post[], groupsFolded: boolean): Generator<readonly Post[]> {
  // With floors 1 to 4 of which 2 and 3 are folded, the entries are [1], [2, 3], [4]. Without
  // groupsFolded each post is an entry of its own.
  let folded: Post[] = [];
  for (const post of posts) {
    if (groupsFolded && post.isFolded) {
      folded.push(post);
      continue;
    }
    if (folded.length > 0) yield folded;
    // A new array, not an emptied one: the old one has been yielded and belongs to the caller.
    folded = [];
    yield [post];
  }
  // A run that reaches the end of the list has no later post to close it.
  if (folded.length > 0) yield folded;
}

/** The group in which a folded post lies. */
export const groupOf = (posts: readonly Post[], post: Post): readonly Post[] =>
  [...entriesOf(posts, true)].find((entry) => entry.includes(post)) ?? [post];

type PageQuery = {
  /** 0 newer, 1 older. */
  readonly direction: number;
  /**
   * Counts entries, so a folded run takes one place however many posts it has.
   */
  readonly limit: number;
  /** A floor; 0 for the latest page. */
  readonly lastid: number;
  /**
   * Puts the page around `lastid`, and takes precedence over `direction`.
   */
  readonly isAround: boolean;
  readonly groupsFolded: boolean;
};

/** Entries from the oldest to the newest, and the floors from which to go on in both directions. */
export function readPage(posts: readonly Post[], { direction, limit, lastid, isAround, groupsFolded }: PageQuery) {
  const entries = [...entriesOf(posts, groupsFolded)];
  // Compares with the last post of an entry, so a floor inside a folded run finds that run. A
  // floor beyond the end gives the number of entries.
  const indexFrom = (floor: number): number => {
    const found = entries.findIndex((entry) => (entry.at(-1) as Post).floor >= floor);
    return found < 0 ? entries.length : found;
  };
  // With ten single posts on floors 1 to 10 and a limit of 4, the latest page is 7 to 10. Older
  // than 7 gives 3 to 6, newer than 4 gives 5 to 8, and around 5 gives 3 to 6.
  let from = entries.length - limit;
  if (isAround) from = Math.min(from, indexFrom(lastid) - Math.floor(limit / 2));
  else if (direction === 1) from = indexFrom(lastid) - limit;
  else if (lastid > 0) from = indexFrom(lastid + 1);
  // Only a page around a floor is moved to the start and still filled up. Older than 3 with a
  // limit of 4 runs from -2 to 2 and gives floors 1 and 2; clamping before adding the limit would
  // repeat 3 and 4.
  const to = isAround ? Math.max(0, from) + limit : from + limit;
  const page = entries.slice(Math.max(0, from), to);
  // When going to older posts the end is the start of the list, otherwise its newest entry. An
  // empty page hands back the `lastid` it was asked with.
  const isAtEnd = direction === 1 && !isAround ? from <= 0 : to >= entries.length;
  return {
    page,
    lastid: String(page.at(-1)?.at(-1)?.floor ?? lastid),
    forwardid: String(page[0]?.[0]?.floor ?? lastid),
    isend: Number(isAtEnd),
  };
}

export const secondsOf = (time: number): number => Math.floor(time / timeUnit);
