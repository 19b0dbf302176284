/*
 * Writes to a board's posts and replies and tells its members about it. Each exported change that
 * a member asks for first finds the board through `ownBoard`, then checks what that member may do,
 * changes the records in place and only then announces, so that a refusal leaves nothing behind
 * and tells nobody. `addPost` is the one place where a record is made; the callers decide whether
 * rules, mentions and notices apply. Records are not removed from their lists, since a floor is
 * counted from the list's length.
 */
import { PostFlag, PostKind, type BlackboardPost, type PostContent } from "@/common/contract/boardRecords";
import { DriveResult } from "@/common/wire/results";
import { BoardResult, isBOT } from "@/common/wire/boards";
import { Refusal } from "../company/refusal";
import type { Board, Concern, Post } from "./Boards";
import type { BoardNotices } from "./BoardNotices";
import { countWords, hasAttachment, linksIn, mentionedIn } from "./content";
import { describePost, describeGroup, groupOf } from "./describe";
import { isAllowedBy, isManager, ownBoard, postOf, vidsOf, type BoardCompany } from "./rights";

export type BoardWorld = BoardCompany & { readonly boardNotices: BoardNotices };

/**
 * Whoever writes must give creator and content. The id, floor, flag and reactions can't be handed
 * in, as `addPost` sets them.
 */
type NewPost = Pick<Post, "creator" | "content"> &
  Partial<Pick<Post, "appinfo" | "kind" | "tips" | "quotes" | "copied" | "createdAt">>;

/** Adds a post or reply and tells nobody. */
export function addPost({ boards }: BoardCompany, to: Post[], post: NewPost): Post {
  // The given fields are spread last and so win over the defaults, `createdAt` among them; a key
  // given as undefined would win too. The floor is one more than the posts already there: the
  // first gets 1, and the count runs separately in each post's replies.
  const added: Post = {
    id: boards.newId(),
    floor: to.length + 1,
    createdAt: boards.now(),
    appinfo: "",
    kind: PostKind.post,
    flag: 0,
    isFolded: false,
    reactions: new Map(),
    tagIds: new Set(),
    replies: [],
    ...post,
  };
  // Changes the caller's own array, the board's posts or a post's replies.
  to.push(added);
  return added;
}

/** A record that comes twice makes one post. */
const findSent = (posts: readonly Post[], creator: string, appinfo: string): Post | undefined =>
  appinfo === "" ? undefined : posts.findLast((post) => post.appinfo === appinfo && post.creator === creator);

/**
 * Keeps the first of equal vids and their order: a, b, a, c without b gives a, c.
 */
const withoutDoubles = (vids: readonly string[], but: string): string[] => [...new Set(vids)].filter((vid) => vid !== but);

/** Who is mentioned there, but for the one who writes. */
function mentioned(world: BoardCompany, board: Board, { content, creator }: Pick<Post, "content" | "creator">): string[] {
  // Both are looked up first because "0" among the named stands for everybody on the board.
  // Otherwise only vids that belong to the board are kept, so naming an outsider has no effect.
  const [vids, named] = [vidsOf(world, board), mentionedIn(content)];
  return withoutDoubles(named.includes("0") ? vids : vids.filter((vid) => named.includes(vid)), creator);
}

/** Keeps for those whom the post or the reply to it concerns that it does. */
export function noteConcerns(world: BoardCompany, board: Board, post: Post, reply?: Post) {
  // With a reply, its text and its writer count, not those of the post above it.
  const named = mentioned(world, board, reply ?? post);
  // The post's creator counts as answered only if the reply is somebody else's and doesn't name
  // them already, so nobody gets both kinds for one reply. If A answers B's post and names B and
  // C, `named` is B and C and `answered` is empty; if A names only C, B is answered.
  const answered = reply && post.creator !== reply.creator && !named.includes(post.creator) ? [post.creator] : [];
  const note = (vids: readonly string[], kind: Concern["kind"], mark: object): void => {
    // Bots get no concern and no anchor, though they stay in the lists that are returned to the
    // caller.
    for (const vid of vids.filter((one) => !isBOT(one))) {
      const at = (reply ?? post).createdAt;
      world.boards.addConcern(vid, { boardId: board.id, postId: post.id, replyId: reply?.id ?? "", kind, at });
      // The floor is that of the post on the board, for replies as well. The list is replaced by a
      // longer copy, and earlier marks stay in front.
      board.anchors.set(vid, [...(board.anchors.get(vid) ?? []), { floor: post.floor, ...mark }]);
    }
  };
  // Kind 1 is a mention in a post, 3 a mention in a reply, and 2 below an answer to one's own
  // post.
  note(named, reply ? 3 : 1, reply ? { isReplyAt: true } : { isAt: true });
  note(answered, 2, { isReply: true });
  return { named, answered };
}

/**
 * Both demands hold only while the rules are on, and bots are exempt from them. With `leastWords`
 * at 5, four words are refused and five pass. A copied post needs no attachment but must still be
 * long enough.
 */
function keepRules(world: BoardCompany, board: Board, vid: string, content: PostContent, isCopy: boolean): void {
  const { areOn, mustAttach, leastWords } = board.rules;
  const isShort = areOn && countWords(content) < leastWords;
  const isBare = areOn && mustAttach && !hasAttachment(content) && !isCopy;
  if (!isBOT(vid) && (isShort || isBare)) throw new Refusal(BoardResult.againstRules, "the board asks for more");
}

function mustBeAllowed(world: BoardCompany, board: Board, vid: string, constraint: number): void {
  if (!isAllowedBy(world, board, vid, constraint)) throw new Refusal(BoardResult.againstRules, "not everybody may write here");
}

export function createPost(world: BoardWorld, boardId: string, sent: NewPost): Post {
  const board = ownBoard(world, boardId, sent.creator);
  // Comes before the checks, so that a record sent again gets its first post back even if the
  // board's constraint has changed since. Nothing is announced a second time. Without an `appinfo`
  // there is nothing to compare, and each call makes a new post.
  const earlier = findSent(board.posts, sent.creator, sent.appinfo ?? "");
  if (earlier) return earlier;
  mustBeAllowed(world, board, sent.creator, board.postConstraint);
  keepRules(world, board, sent.creator, sent.content, sent.copied !== undefined);
  const post = addPost(world, board.posts, sent);
  noteConcerns(world, board, post);
  announcePost(world, board, post);
  return post;
}

export function announcePost(world: BoardWorld, board: Board, { id: postid, creator, content }: Post): void {
  const { company, boardNotices } = world;
  const vids = vidsOf(world, board);
  const of = { blackid: board.id, postid };
  // Type 2 goes to the whole board with the creator passed along, type 9 to everybody but the
  // creator, and type 8 only if the content has links.
  boardNotices.announce(company, vids, { type: 2, ...of }, creator);
  boardNotices.announce(company, withoutDoubles(vids, creator), { type: 9, ...of });
  const share_urls = linksIn(content);
  if (share_urls.length > 0) boardNotices.announce(company, vids, { type: 8, blackid: board.id, share_urls });
}

/** The server's own grey line about what members have done: "陈思远，李文博加入了dez". */
export function noteDeed(world: BoardWorld, board: Board, vids: readonly string[], deed: string): void {
  // The first vid stands as the creator. An empty list would give an empty creator and no tips.
  const [creator = ""] = vids;
  // Each vid gets its own piece, followed by a comma or, for the last one, by the deed. Two vids
  // thus give "，" and then the deed.
  const tips = vids.map((vid, at) => ({ vid: [vid], tips: at === vids.length - 1 ? deed : "，" }));
  const post = addPost(world, board.posts, { creator, kind: PostKind.control, content: { messages: [] }, tips });
  world.boardNotices.announce(world.company, vidsOf(world, board), { type: 2, blackid: board.id, postid: post.id }, creator);
}

type Place = { readonly boardId: string; readonly postId: string; readonly replyId?: string };

/** Tells the board's members that a post or reply has changed. */
export function announceChange(world: BoardWorld, board: Board, { postId, replyId }: Place, by: string): void {
  // An empty `replyId` counts as none: the notice is then of type 3 and has no `replyid` key at
  // all.
  const notice = { type: replyId ? 5 : 3, blackid: board.id, postid: postId, ...(replyId && { replyid: replyId }) } as const;
  world.boardNotices.announce(world.company, vidsOf(world, board), notice, by);
}

export function createReply(world: BoardWorld, { boardId, postId }: Place, sent: NewPost, alsoToBoard: boolean): Post {
  const { company, boardNotices } = world;
  const board = ownBoard(world, boardId, sent.creator);
  const post = postOf(board, postId);
  const earlier = findSent(post.replies, sent.creator, sent.appinfo ?? "");
  if (earlier) return earlier;
  mustBeAllowed(world, board, sent.creator, board.replyConstraint);
  // Checked before the reply is stored; otherwise a refusal here would leave a reply behind
  // although the call failed.
  if (alsoToBoard) mustBeAllowed(world, board, sent.creator, board.postConstraint);
  const reply = addPost(world, post.replies, sent);
  const { named, answered } = noteConcerns(world, board, post, reply);
  const of = { blackid: boardId, postid: postId, replyid: reply.id };
  boardNotices.announce(company, vidsOf(world, board), { type: 4, ...of }, sent.creator);
  // Without a `replyId` this tells of the post above, which has one more reply now.
  announceChange(world, board, { boardId, postId }, sent.creator);
  boardNotices.announce(company, named, { type: 6, ...of, floor: post.floor, isReplyAt: true });
  boardNotices.announce(company, answered, { type: 6, ...of, floor: post.floor, isReply: true });
  // The copy on the board gets an id and floor of its own and points back through `quotes`.
  // Concerns are not noted for it again, as the reply has done that. A reply sent twice returns
  // earlier and so makes no second copy.
  if (alsoToBoard) announcePost(world, board, addPost(world, board.posts, { ...sent, quotes: postId }));
  return reply;
}

export function modifyPost(world: BoardWorld, place: Place, by: string, content: PostContent): void {
  const board = ownBoard(world, place.boardId, by);
  const post = postOf(board, place.postId, place.replyId);
  // Stricter than `mayTidy`: a manager may delete or fold what others wrote but not reword it.
  if (post.creator !== by) throw new Refusal(DriveResult.notAllowed, "only their own");
  if (post.flag === PostFlag.DELETE_FLAG) throw new Refusal(DriveResult.noSuchFile, "it has been deleted");
  // The board's rules are for posts, so replies may be changed to something shorter.
  if (!place.replyId) keepRules(world, board, by, content, post.copied !== undefined);
  Object.assign(post, { content, flag: PostFlag.MODIFY_FLAG });
  announceChange(world, board, place, by);
}

const mayTidy = (world: BoardCompany, board: Board, { creator }: Post, by: string): void => {
  if (creator !== by && !isManager(world, board, by)) throw new Refusal(DriveResult.notAllowed, "only their own");
};

export function deletePost(world: BoardWorld, place: Place, by: string): void {
  const board = ownBoard(world, place.boardId, by);
  const post = postOf(board, place.postId, place.replyId);
  mayTidy(world, board, post, by);
  // The post stays in its list, emptied and flagged. Taking it out would shorten the list, and the
  // next post would get a floor that is already in use.
  Object.assign(post, { content: { messages: [] }, flag: PostFlag.DELETE_FLAG });
  announceChange(world, board, place, by);
  // The empty `replyId` makes this a notice about the post that held the reply.
  if (place.replyId) announceChange(world, board, { ...place, replyId: "" }, by);
}

/** Answers the group in which it lies now. */
export function foldPost(world: BoardWorld, place: Place, by: string): BlackboardPost {
  const board = ownBoard(world, place.boardId, by);
  const post = postOf(board, place.postId, place.replyId);
  mayTidy(world, board, post, by);
  post.isFolded = true;
  announceChange(world, board, place, by);
  // For a reply the group is sought among the replies of its post, otherwise among the board's
  // posts.
  const under = place.replyId ? postOf(board, place.postId) : undefined;
  return describeGroup(board, groupOf(under?.replies ?? board.posts, post), by, under);
}

export function react(world: BoardWorld, place: Place, by: string, url: string, isGiven: boolean): void {
  const board = ownBoard(world, place.boardId, by);
  const { reactions } = postOf(board, place.postId, place.replyId);
  // Taking the member out first makes a repeated reaction harmless: with A and B there, A giving
  // it again leaves B, A. An entry without members is deleted, so the map holds no empty lists.
  const others = (reactions.get(url) ?? []).filter((vid) => vid !== by);
  if (isGiven) reactions.set(url, [...others, by]);
  else if (others.length > 0) reactions.set(url, others);
  else reactions.delete(url);
  announceChange(world, board, place, by);
}

/** What the copy in another board shows of it. */
export const quotePost = (board: Board, post: Post, vid: string): BlackboardPost => {
  // Taking `feature` out by name leaves all other fields in `quoted`.
  const { feature: _feature, ...quoted } = describePost(board, post, vid);
  return quoted;
};
