import { onScopeDispose } from "vue";
import { onBeforeRouteLeave, onBeforeRouteUpdate, useRoute, type RouteLocationNormalizedLoaded } from "vue-router";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { isWindowInUse } from "@/renderer/pages/blackboard/isWindowInUse";
import { usePlatform } from "@/renderer/platform/platform";

const onTheWayIn = 2;
const onTheWayOut = 4;
/** New posts often come in a row. */
const pauseMs = 3_000;
/** Whoever clicks on another board in a window that lay behind, or follows a link there, has not looked at the last one. */
const glanceMs = 500;

/** Tells the server what the member has read, and Halyx which board they are in. */
export function useBoardVisits(): void {
  const { Api } = usePlatform();
  const { store, $bus, $utils, actions } = useBoardWindow();
  const { blackboard: state } = store.state;
  const route = useRoute();

  const idOf = ({ params }: RouteLocationNormalizedLoaded): string => (params["id"] === "0" ? "" : String(params["id"] ?? ""));
  // The server shows what it has missed as unread again: nobody has to be told.
  const quietly = (request: Promise<unknown>): void => void request.catch(() => {});
  const report = (id: string, scene: number): Promise<void> => Api.reportNewPostRead({ black_id: id, readed_scene: scene });
  const showRead = (id: string): void => store.commit("setUnreadIdMap", { id, hasUnread: false });

  /** Something in the board on view may still count as unread. */
  let hasNews = false;
  let inUseSince = isWindowInUse() ? -Infinity : Infinity;
  const isSeen = (): boolean => !hasNews || performance.now() - inUseSince > glanceMs;

  async function enter(id: string): Promise<void> {
    if (!id) return;
    const isUnread = state.unreadIdMap[id] ?? true;
    hasNews = true;
    $utils.monitorBlackboard({ bbId: id, type: 1 });
    await actions.afterLatestPosts();
    if (idOf(route) === id) quietly(isUnread ? tellSeen(id) : report(id, onTheWayIn));
  }
  /** Mentions of the member and answers to them stay marked until they go. */
  async function tellSeen(id: string): Promise<void> {
    showRead(id);
    await report(id, onTheWayIn);
    await actions.readUnreadCounts();
  }

  /** Boards that were left, and the server has not heard of it yet. Whatever is posted there meanwhile keeps them unread. */
  const left = new Set<string>();
  $bus.on("CREATE_POST", ({ blackid = "" }) => left.delete(blackid));

  async function leave(id: string, wasSeen: boolean, postsOfNext?: Promise<void>): Promise<void> {
    if (!id) return;
    $utils.monitorBlackboard({ bbId: id, type: 2 });
    if (!wasSeen) return;
    showRead(id);
    left.add(id);
    await postsOfNext;
    tellLeft(id);
  }
  function tellLeft(id: string): void {
    if (left.delete(id)) quietly(tellRead(id));
  }
  async function tellRead(id: string): Promise<void> {
    await Promise.all([report(id, onTheWayOut), Api.eraseUnread({ blackboard_id: id, type: 1 })]);
    await actions.readUnreadCounts();
  }
  /** Nobody waits for the next board's posts any more. */
  const tellAllLeft = (): void => left.forEach(tellLeft);

  let pause: ReturnType<typeof setTimeout> | undefined;
  function noteNews(): void {
    if (!idOf(route)) return;
    hasNews = true;
    clearTimeout(pause);
    if (inUseSince < Infinity) pause = setTimeout(() => quietly(tellSeen(idOf(route))), pauseMs);
  }
  $bus.on("CREATE_POST", ({ blackid }) => blackid === idOf(route) && noteNews());
  $bus.on("blackboard_ws_connected", noteNews); // nobody has told of what has come meanwhile

  /** The window is no longer in use, or ends: what comes from now on is new. */
  function goAway(): void {
    tellAllLeft();
    clearTimeout(pause);
    const id = idOf(route);
    const isToTell = id !== "" && hasNews && isSeen();
    inUseSince = Infinity;
    if (!isToTell) return;
    hasNews = false;
    showRead(id);
    const telling = state.disabledEraseUnread ? tellSeen(id) : tellRead(id);
    telling.then(
      () => hasNews || showRead(id), // a list of boards from before may have come meanwhile
      () => (hasNews = true),
    );
  }
  function noteUse(): void {
    const isInUse = isWindowInUse();
    if (isInUse === inUseSince < Infinity) return;
    if (!isInUse) return goAway();
    inUseSince = performance.now();
    if (hasNews) noteNews();
  }
  window.addEventListener("pagehide", goAway);
  window.addEventListener("focus", noteUse);
  window.addEventListener("blur", noteUse);
  document.addEventListener("visibilitychange", noteUse);
  onScopeDispose(() => {
    document.removeEventListener("visibilitychange", noteUse);
    window.removeEventListener("blur", noteUse);
    window.removeEventListener("focus", noteUse);
    window.removeEventListener("pagehide", goAway);
    clearTimeout(pause);
    tellAllLeft();
  });

  void enter(idOf(route));
  // Also from one post of a board to another: Halyx hears of the way out last.
  onBeforeRouteUpdate((to, from) => {
    const wasSeen = isSeen();
    clearTimeout(pause);
    void enter(idOf(to));
    void leave(idOf(from), wasSeen, actions.afterLatestPosts());
  });
  onBeforeRouteLeave((_to, from) => {
    if (!state.disabledEraseUnread) return void leave(idOf(from), isSeen());
    store.commit("setDisabledEraseUnread", false);
    if (idOf(from)) $utils.monitorBlackboard({ bbId: idOf(from), type: 2 });
  });
}
