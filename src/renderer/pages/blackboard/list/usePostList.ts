/*
 * Loads the posts of one board by pages and keeps the list, the open post and the unread anchors
 * in step with the notices on `$bus`. Entering, route links and anchors lead either to the newest
 * posts or to those around a floor; `nextTick` comes before scrolling, since the posts must be in
 * the DOM first. `PagedPosts` holds the loaded entries, the store holds the open detail, and
 * `unreadList` holds the places still to visit. Work that outlasts the view is dropped through
 * `isOnView`.
 */
import { nextTick, onScopeDispose, shallowRef, watch } from "vue";
import { useRoute, useRouter } from "vue-router";
import { type BlackboardInfo, type BlackboardPost } from "@/common/contract/boardRecords";
import { BoardResult, type BlackboardNotice } from "@/common/wire/boards";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { ApiRetryWrapper } from "@/renderer/pages/blackboard/ApiRetryWrapper";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import { postPageSize } from "@/renderer/pages/blackboard/latestPosts";
import { PagedPosts, postsIn, type PageRequest } from "@/renderer/pages/blackboard/list/PagedPosts";
import { newPostAnchor, type Anchor } from "@/renderer/pages/blackboard/list/unreadAnchors";
import type { usePostScroll } from "@/renderer/pages/blackboard/list/usePostScroll";
import { useShowPostDetail } from "@/renderer/pages/blackboard/post/useShowPostDetail";
import { isGone } from "@/renderer/pages/blackboard/post/isGone";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useRetries } from "@/renderer/platform/useRetries";

type Notice = Omit<BlackboardNotice, "type">;
type Scroll = ReturnType<typeof usePostScroll>;

const logger = new Logger("renderer/pages/blackboard/usePostList");

/** The posts of one board, by pages. The list lives as long as the board is on view. */
export function usePagedPosts(blackid: string): PagedPosts {
  const { Api } = usePlatform();
  const { store, $bus, actions } = useBoardWindow();
  return new PagedPosts(async (request: PageRequest) => {
    try {
      // A `lastid` of "0" asks for the newest posts and goes through the window's shared action;
      // other pages go straight to the API. `request` is spread last, so its fields win over the
      // defaults before it.
      const page = await (request.lastid === "0"
        ? actions.getLatestPosts(blackid)
        : ApiRetryWrapper(Api.getBlackboardPostList, { blackid, limit: postPageSize, version: 1, ...request }));
      if (!page) return undefined;
      $bus.emit("catchBlackboardPostListError", false);
      if (page.merge_interval !== undefined) store.commit("setMergePostTime", page.merge_interval);
      return page;
    } catch (error) {
      // An error without a code goes out as 0, whereas success goes out as `false`.
      const { code = 0 } = error as { readonly code?: number };
      $bus.emit("catchBlackboardPostListError", code);
      if (code === BoardResult.notReadable) actions.removeBlackboardFromList({ id: blackid, delOrArchived: true });
      // Thrown on so that `initBlackboard` can tell a refusal from a failure worth retrying.
      throw error;
    }
  });
}

/** Keeps the list of a board as its members change it, and leads to the posts that links and anchors name. */
export function usePostList(info: () => BlackboardInfo, pages: PagedPosts, scroll: Scroll) {
  const { Api, Logic } = usePlatform();
  const { store, $bus, actions } = useBoardWindow();
  const { blackboard: state } = store.state;
  const showPostDetail = useShowPostDetail();
  const drafts = useDrafts();
  const messages = useMessages();
  const { translate } = useI18n();
  const route = useRoute();
  const router = useRouter();

  // Read once: requests, notice filters and the route check below compare with this id, even if
  // `info` later gives another.
  const blackid = info().blackboard_id;
  const isFailed = shallowRef(false);
  const unreadList = shallowRef<readonly Anchor[]>([]);
  // Running requests are not cancelled on disposal, so the code after an await asks this before it
  // touches the store, the route or the list.
  let isOnView = true;
  onScopeDispose(() => (isOnView = false));

  const toast = (message: string): void => void messages.toast({ type: "none", message: translate(message) });
  const report = (itemname: string): void =>
    void Api.oss({ itemname, corpid: Logic.getCorpInfo().corpid, itemid: blackid }, { biz: "new_report" });
  /** The post has been shown: the same link can be followed again. */
  const forgetPost = (): void => {
    // Without this the route would keep the post's id, and following the same link would change no
    // parameter and wake no watcher.
    if (isOnView && route.name === "board" && route.params["postid"] !== "0") void router.replace(boardRoute(blackid));
  };

  async function getFreshPostList(): Promise<void> {
    if (!(await pages.showLatest())) return;
    await nextTick();
    scroll.scrollToEnd();
  }

  /** `false` when there is no post of that floor. */
  async function getNearPostList(floor: number): Promise<boolean> {
    // A floor that is already in the list needs no request. Otherwise the second `showFloor`
    // decides: it gives `false` when the pages around the floor came without it.
    if (scroll.showFloor(floor)) return true;
    if (!(await pages.showAround(floor))) return true; // something else is wanted by now
    await nextTick();
    return scroll.showFloor(floor);
  }

  /** Nothing when it is gone. Fails when it can't be told. */
  async function readPost(postid: string): Promise<BlackboardPost | undefined> {
    const answer = await ApiRetryWrapper(Api.getBlackboardPostInfo, { blackid, postid });
    return answer?.post;
  }

  async function toPostOrReply(postid: string, replyid: string): Promise<void> {
    const post = await readPost(postid);
    if (!isOnView) return;
    // A link to a reply is followed even when its post is deleted; only a deleted post without a
    // wanted reply ends in the toast.
    const hasReply = replyid !== "" && replyid !== "0";
    if (!post || (isGone(post) && !hasReply)) {
      toast(post ? "帖子已删除" : "帖子不存在");
      // On first entry the list is still empty and gets the newest posts instead; whoever is
      // already reading keeps their place.
      if (pages.state.list.length === 0) await getFreshPostList();
    } else if (!(await getNearPostList(post.floor))) {
      toast(post.attri === 1 ? "原帖已被折叠" : "帖子不存在");
    } else {
      // A post with `attri` 1 gets the toast only, even if a reply was named: the detail is not
      // opened and the right bar stays.
      if (post.attri === 1) toast("原帖已被折叠");
      else if (hasReply) showPostDetail(post);
      else store.commit("resetRightBar");
    }
    forgetPost();
  }

  async function initBlackboard(): Promise<void> {
    isFailed.value = false;
    const { postid = "0", replyid = "0" } = route.params as Readonly<Record<string, string>>;
    try {
      if (postid === "0") await getFreshPostList();
      else await toPostOrReply(postid, replyid);
    } catch (error) {
      // The refusal has taken the board out of the list, and this page with it: to stay would only open it anew.
      if ((error as { readonly code?: number }).code === BoardResult.notReadable) {
        // The member may have gone to another board while the request ran; that route must not be
        // replaced.
        if (route.name === "board" && route.params["id"] === blackid) void router.replace(boardRoute());
        return;
      }
      if (!isOnView) return;
      logger.error("initBlackboard", error);
      isFailed.value = true;
    }
    // Reached after a logged failure, too: the info and tags below need only the board's id.
    await actions.afterLatestPosts();
    report("bb_ct_conv_enterboard");
    await Promise.allSettled([updateBlackboard(), readTags()]); // logged by the client
  }

  async function readTags(): Promise<void> {
    const answer = await Api.getBlackboardTagList({ blackid, contain_postids: true });
    if (answer && isOnView) store.commit("setBlackboardTagList", answer.list);
  }

  /** The board itself, and what of it the member has not read. */
  async function updateBlackboard(): Promise<void> {
    const profile = (await Api.getBlackboardInfo({ blackboard_id: blackid }))?.info;
    if (!profile || !isOnView) return;
    store.commit("updateBlackboardInfo", { info: profile.info });
    // The server forgets its own when the member goes to another window. They may not have followed them yet.
    const told = profile.unread?.list ?? [];
    // For a floor that both know, the server's record wins. With 3 and 7 known and 3 and 5 told,
    // the result is 3, 5, 7.
    const others = unreadList.value.filter(({ floor }) => !told.some((one) => one.floor === floor));
    unreadList.value = [...told, ...others];
  }

  const isShown = (postid: string): boolean =>
    state.postDetail?.postid === postid || pages.state.list.flatMap(postsIn).some((post) => post.postid === postid);

  /** Also those that quote it show what it says. */
  async function handlePostChange({ blackid: board, postid }: Notice): Promise<void> {
    if (!postid || board !== blackid) return;
    // If post 5 changes and entries 8 and 9 quote it, all three are read again; if 5 itself is not
    // on view, only 8 and 9.
    const quoting = pages.state.list.filter(({ quotepostid }) => quotepostid === postid).map((entry) => entry.postid);
    const changed = [...(isShown(postid) ? [postid] : []), ...quoting];
    // A failed read becomes `undefined` and drops out of `byId`, so that entry keeps its old
    // record while the others are renewed.
    const posts = await Promise.all(changed.map((id) => readPost(id).catch(() => undefined))); // logged by the client
    if (!isOnView) return;
    const byId = new Map(posts.flatMap((post) => (post ? [[post.postid, post] as const] : [])));
    pages.change((entry) => byId.get(entry.postid) ?? entry);
    const detail = byId.get(state.postDetail?.postid ?? "");
    if (detail && isGone(detail)) {
      if (drafts.leftIn(blackid, detail.postid).length > 0) store.commit("setPostDetail", detail); // a reply to it would go with it
      else store.commit("resetRightBar");
      toast("帖子已删除");
    } else if (detail) store.commit("setPostDetail", detail);
  }

  async function handleCreatePost({ blackid: board }: Notice): Promise<void> {
    if (board !== blackid) return;
    const isOwn = state.justCreatePost === blackid;
    // Used up at once, or the next post by somebody else would pass for the member's own.
    if (isOwn) store.commit("setJustCreatePost", "");
    // Taken before anything loads, as new posts move the end away from the reader.
    const wasAtEnd = scroll.isAtEnd.value && pages.state.isendBottom;
    // Readers at the end follow the new post, and so do writers when the last page is loaded.
    // Writers further up jump to the newest posts; other readers stay where they are and get an
    // anchor.
    if (wasAtEnd || (isOwn && pages.state.isendBottom)) {
      await pages.loadNewer();
      await nextTick();
      scroll.scrollToEnd();
    } else if (isOwn) await getFreshPostList();
    else {
      pages.openEnd();
      // Several new posts in a row share one anchor, because the first has already put it last.
      if (!unreadList.value.at(-1)?.isNewPost) unreadList.value = [...unreadList.value, newPostAnchor];
    }
  }

  const logged = (work: Promise<unknown>): void => void work.catch((error: unknown) => logger.error("list", error));
  /** Nobody has told of what has changed meanwhile. */
  async function catchUp(): Promise<void> {
    // After a failed start there may be no list to refresh, so the whole entry is run again.
    if (isFailed.value) return initBlackboard();
    // Without an open post the id is undefined, and `handlePostChange` returns at once.
    const openPost = { blackid, postid: state.postDetail?.postid };
    await Promise.all([scroll.refresh(), updateBlackboard(), readTags(), handlePostChange(openPost)]);
  }
  const refresh = (): void => logged(catchUp());

  $bus.on("POST_CHANGE", (notice) => logged(handlePostChange(notice)));
  $bus.on("POSTREPLY_CHANGE", (notice) => logged(handlePostChange(notice)));
  $bus.on("CREATE_POSTREPLY", (notice) => logged(handlePostChange(notice)));
  $bus.on("CREATE_POST", (notice) => logged(handleCreatePost(notice)));
  $bus.on("CREATE_POSTREPLY2", ({ blackid: board, postid, floor, isReply = false, isReplyAt = false }) => {
    // A reply to the post that is open in the right bar needs no anchor, and one without a floor
    // could not be reached.
    if (board !== blackid || floor === undefined || (state.rightBarShow && state.postDetail?.postid === postid)) return;
    // One anchor per floor, the latest notice winning. A reply on floor 6 turns 4, 9 into 4, 6, 9,
    // and `navToAnchor` starts from the back, with 9.
    const others = unreadList.value.filter((known) => known.floor !== floor);
    unreadList.value = [...others, { floor, isReply, isReplyAt }].sort((one, other) => one.floor - other.floor);
  });
  $bus.on("TAG_CHANGE", ({ blackid: board }) => board === blackid && logged(readTags()));
  $bus.on("blackboard_ws_connected", refresh);
  $bus.on("blackboard_status_online", refresh);
  $bus.on("blackboard_win_show", refresh);

  // What has come into view needs no sign any more.
  watch(
    [scroll.sortedVisibleFloors, () => pages.state.isendBottom, scroll.isAtEnd, unreadList],
    ([floors, isendBottom, isAtEnd]) => {
      const rest = unreadList.value.filter(({ isNewPost, floor }) =>
        isNewPost ? !(isendBottom && isAtEnd) : !floors.includes(floor),
      );
      // Assigned only when something has gone: `filter` makes a new array each time, and
      // `unreadList` is itself watched, so assigning it regardless would wake this watcher without
      // end.
      if (rest.length < unreadList.value.length) unreadList.value = rest;
    },
  );
  watch(
    () => [route.params["id"], route.params["postid"], route.params["replyid"]] as const,
    ([id, postid = "0", replyid = "0"]) => {
      // Handles links followed while the board is already open; the first one is read by
      // `initBlackboard`. A `postid` of "0" names no post.
      if (id === blackid && postid !== "0") logged(toPostOrReply(String(postid), String(replyid)));
    },
  );
  logged(initBlackboard());
  useRetries(
    () => isFailed.value,
    () => logged(initBlackboard()),
  );

  async function navToAnchor(): Promise<void> {
    report("bb_ct_conv_shortcut_clcik");
    const anchor = unreadList.value.at(-1);
    if (!anchor) return;
    // Removed before loading, so that another click meanwhile leads to the next anchor.
    unreadList.value = unreadList.value.slice(0, -1);
    if (anchor.isNewPost) {
      await getFreshPostList();
      return;
    }
    await getNearPostList(anchor.floor);
    const post = pages.state.list.find(({ floor }) => floor === anchor.floor);
    if (post && (anchor.isReply || anchor.isReplyAt)) showPostDetail(post);
  }

  return {
    isFailed,
    unreadList,
    initBlackboard: () => logged(initBlackboard()),
    navToAnchor: () => logged(navToAnchor()),
    reportAnchor: () => report("bb_ct_conv_shortcut_show"),
  };
}
