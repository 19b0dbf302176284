/*
 * Serves reading and writing of posts, replies, reactions and tags. Reading handlers fetch the
 * board through readableBoard and describe its posts for the asking member. Writing handlers
 * gather the ids into one place and leave the change to the functions for posts; tags are changed
 * right here, on a board from ownBoard. After a tag change, notices go out for the posts it
 * touched and one for the board, once the data is already changed.
 */
import { boardPath } from "@/common/wire/boards";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { Member } from "../company/company";
import { done, memberEndpoint, type Endpoints } from "../drive/endpoint";
import type { Board, Post } from "./Boards";
import { readContent } from "./content";
import { describeBoard, describeGroup, describePost, readPage } from "./describe";
import { ownBoard, postOf, readableBoard, vidOf, vidsOf } from "./rights";
import {
  announceChange,
  createPost,
  createReply,
  deletePost,
  foldPost,
  modifyPost,
  quotePost,
  react,
  type BoardWorld,
} from "./writePosts";

const place = { blackid: "text", postid: "text", replyid: "text" } as const;
/**
 * Handlers with these fields pass on an empty replyId, which postOf takes to mean the post itself.
 * That is how posts and replies share deletePost and modifyPost.
 */
const { replyid: _replyid, ...postPlace } = place;
const pageFields = { ...postPlace, direction: "number", lastid: "number", limit: "number" } as const;
const replyFields = { ...place, reply_type: "number", appinfo: "text", content_json: "text" } as const;
const tagInfo = { tagid: "text", text: "text", postids: "list", status: "number" } as const;

/**
 * Missing ids become empty texts, so the functions for posts always get three strings and a
 * missing post ends in a refusal there.
 */
const placeOf = (fields: { readonly blackid?: string; readonly postid?: string; readonly replyid?: string }) => ({
  boardId: fields.blackid ?? "",
  postId: fields.postid ?? "",
  replyId: fields.replyid ?? "",
});

/** Posts whose times are this near to each other may be drawn as one. */
const mergeIntervalS = 60;

/** Posts, replies, reactions and tags. */
export function postEndpoints(world: BoardWorld): Endpoints {
  const { company, boardNotices } = world;
  // Shared by posts and replies. `under` is the post that the listed replies belong to, and stays
  // undefined for the posts of the board.
  const list = (board: Board, vid: string, posts: readonly Post[], query: Parameters<typeof readPage>[1], under?: Post) => {
    const { page, ...cursors } = readPage(posts, query);
    // An entry of the page is a group of posts. It is described as a whole only when the query
    // folds groups and its first post is folded; otherwise that first post is described alone.
    const described = page.map((entry) =>
      query.groupsFolded && entry[0]?.isFolded
        ? describeGroup(board, entry, vid, under)
        : describePost(board, entry[0] as Post, vid, under),
    );
    return { postlist: { list: described }, ...cursors, merge_interval: mergeIntervalS };
  };
  // A notice about the board as a whole, sent to everybody in it. announceChange, in contrast, is
  // about one post.
  const tell = (board: Board, member: Member, type: 7): void =>
    boardNotices.announce(company, vidsOf(world, board), { type, blackid: board.id }, vidOf(member));

  return {
    [boardPath("getBlackboardPostList")]: memberEndpoint(
      { ...pageFields, version: "number", getnearlast: "number" },
      ({ blackid = "", direction = 0, lastid = 0, limit = 20, version = 0, getnearlast = 0 }, member) => {
        const board = readableBoard(world, blackid, vidOf(member));
        // Only an exact 1 switches either option on. With version 1 and getnearlast absent, groups
        // are folded and isAround is false.
        const query = { direction, lastid, limit, isAround: getnearlast === 1, groupsFolded: version === 1 };
        return list(board, vidOf(member), board.posts, query);
      },
    ),
    [boardPath("getPostReplyList")]: memberEndpoint(
      pageFields,
      ({ blackid = "", postid = "", direction = 0, lastid = 0, limit = 50 }, member) => {
        const board = readableBoard(world, blackid, vidOf(member));
        const post = postOf(board, postid);
        // This request has no version field: replies are folded at all times, and a page holds 50
        // unless the client sets a limit, against 20 for posts.
        const query = { direction, lastid, limit, isAround: false, groupsFolded: true };
        return list(board, vidOf(member), post.replies, query, post);
      },
    ),
    [boardPath("getBlackboardPostInfo")]: memberEndpoint(postPlace, ({ blackid = "", postid = "" }, member) => {
      const board = readableBoard(world, blackid, vidOf(member));
      return { post: describePost(board, postOf(board, postid), vidOf(member)) };
    }),
    [boardPath("getPostReplyInfo")]: memberEndpoint(place, ({ blackid = "", postid = "", replyid = "" }, member) => {
      const board = readableBoard(world, blackid, vidOf(member));
      // The post is needed as well as the reply, because a reply is described in relation to the
      // post above it.
      const post = postOf(board, postid);
      return { post: describePost(board, postOf(board, postid, replyid), vidOf(member), post) };
    }),

    [boardPath("createBlackBoardPost")]: memberEndpoint(
      {
        blackid: "text",
        appinfo: "text",
        post_json: "text",
        cc_quote_post_info: "text",
      },
      ({ blackid = "", appinfo = "", post_json = "", cc_quote_post_info: copy }, member) => {
        const creator = vidOf(member);
        // Resolved before the post is created, so a quote that the member may not read refuses the
        // request with nothing written.
        const copied = copy === undefined ? undefined : readQuote(world, copy, creator);
        // Spreading undefined adds nothing: a post without a quote has no `copied` key at all.
        const sent = { creator, appinfo, content: readContent(post_json), ...(copied && { copied }) };
        return { postid: createPost(world, blackid, sent).id };
      },
    ),
    [boardPath("modifyBlackBoardPost")]: memberEndpoint(
      { ...postPlace, appinfo: "text", post_json: "text" },
      ({ post_json = "", ...fields }, member) => {
        modifyPost(world, placeOf(fields), vidOf(member), readContent(post_json));
        return { postid: fields.postid };
      },
    ),
    [boardPath("createBlackBoardPostReply")]: memberEndpoint(
      replyFields,
      ({ content_json = "", appinfo = "", reply_type = 0, ...fields }, member) => {
        const sent = { creator: vidOf(member), appinfo, content: readContent(content_json) };
        return { postid: fields.postid, replyid: createReply(world, placeOf(fields), sent, reply_type === 1).id };
      },
    ),
    [boardPath("modifyBlackBoardPostReply")]: memberEndpoint(replyFields, ({ content_json = "", ...fields }, member) => {
      modifyPost(world, placeOf(fields), vidOf(member), readContent(content_json));
      return { postid: fields.postid, replyid: fields.replyid };
    }),
    [boardPath("delBlackboardPost")]: memberEndpoint(postPlace, (fields, member) =>
      done(deletePost(world, placeOf(fields), vidOf(member))),
    ),
    [boardPath("delBlackboardPostReply")]: memberEndpoint(place, (fields, member) =>
      done(deletePost(world, placeOf(fields), vidOf(member))),
    ),
    [boardPath("mergepost")]: memberEndpoint(place, (fields, member) => ({
      fold_post: foldPost(world, placeOf(fields), vidOf(member)),
    })),

    [boardPath("operBlackboardLike")]: memberEndpoint(
      { ...place, info: { url: "text", flag: "number" }, taginfo: tagInfo },
      ({ info, taginfo, ...fields }, member) => {
        const at = placeOf(fields);
        // A request may carry a reaction, a tag change or both, and the reaction is done first. A
        // flag of 1 gives it, any other value takes it back.
        if (info) react(world, at, vidOf(member), info.url ?? "", info.flag === 1);
        if (!taginfo) return {};
        const board = ownBoard(world, at.boardId, vidOf(member));
        const { tagIds } = postOf(board, at.postId);
        // Status 1 takes the tag off, any other status puts it on. Putting on needs a tag that the
        // board knows, so a post gets no unknown id here; taking off an absent tag does nothing.
        if (taginfo.status === 1) tagIds.delete(taginfo.tagid ?? "");
        else if (board.tags.some(({ tagid }) => tagid === taginfo.tagid)) tagIds.add(taginfo.tagid ?? "");
        announceChange(world, board, at, vidOf(member));
        return done(tell(board, member, 7));
      },
    ),
    [boardPath("getBlackboardTagList")]: memberEndpoint(
      { blackid: "text", contain_postids: "flag" },
      ({ blackid = "", contain_postids: hasPosts }, member) => {
        const { tags, posts } = readableBoard(world, blackid, vidOf(member));
        // Posts hold the ids of their tags, and the tags know nothing of their posts. So the posts
        // of a tag are found by going through the whole board, which is done only when the client
        // asks for them.
        const postids = (tagid: string) => posts.filter(({ tagIds }) => tagIds.has(tagid)).map(({ id }) => id);
        return { list: tags.map((tag) => ({ ...tag, ...(hasPosts && { postids: postids(tag.tagid) }) })) };
      },
    ),
    [boardPath("createBlackboardTag")]: memberEndpoint(
      { ...postPlace, text: "text" },
      ({ blackid = "", postid = "", text = "" }, member) => {
        const board = ownBoard(world, blackid, vidOf(member));
        // The text identifies a tag: asking for one that exists reuses it with its old id. A new
        // one is not in the board's list yet.
        const taginfo = board.tags.find((tag) => tag.text === text) ?? { tagid: world.boards.newId(), text };
        // Has to come before the push below: postOf refuses an unknown post, and then the board
        // has not gained a tag.
        if (postid) postOf(board, postid).tagIds.add(taginfo.tagid);
        // Compares by object, so a reused tag is found and only a fresh one is added.
        if (!board.tags.includes(taginfo)) board.tags.push(taginfo);
        if (postid) announceChange(world, board, { boardId: blackid, postId: postid }, vidOf(member));
        tell(board, member, 7);
        return { taginfo };
      },
    ),
    [boardPath("deleteBlackboardTag")]: memberEndpoint(
      { blackid: "text", taginfo: tagInfo },
      ({ blackid = "", taginfo }, member) => {
        const board = ownBoard(world, blackid, vidOf(member));
        const at = board.tags.findIndex(({ tagid }) => tagid === taginfo?.tagid);
        // Without the test, an unknown tag would give splice the position -1 and remove the last
        // tag instead.
        if (at >= 0) board.tags.splice(at, 1);
        // Takes the id off the posts too, since they keep it themselves. Set.delete is true only
        // where the tag was, so untouched posts cause no notice.
        for (const post of board.posts)
          if (post.tagIds.delete(taginfo?.tagid ?? ""))
            announceChange(world, board, { boardId: blackid, postId: post.id }, vidOf(member));
        return done(tell(board, member, 7));
      },
    ),
  };
}

/** The server looks the copied post up itself: a client could put any words into a colleague's mouth. */
function readQuote(world: BoardWorld, json: string, vid: string): NonNullable<Post["copied"]> {
  // Of what the client sends, only the three ids are used. The quoted words come from the stored
  // post, and the board's description is made anew.
  const { cc_quote_post: quoted } = parseWithTextIds(json) as NonNullable<Post["copied"]>;
  // Read with the rights of the quoting member, who can thus copy only from boards that they may
  // read.
  const board = readableBoard(world, String(quoted.blackid), vid);
  return {
    cc_quote_post: quotePost(board, postOf(board, String(quoted.postid), quoted.replyid), vid),
    blackboard_info: describeBoard(world, board, vid),
  };
}
