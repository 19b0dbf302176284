import { onScopeDispose } from "vue";
import { onBeforeRouteLeave, onBeforeRouteUpdate, useRoute, type RouteLocationNormalizedLoaded } from "vue-router";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";

const onTheWayIn = 2;
const onTheWayOut = 4;

/** Tells the server what the member has read, and Halyx which board they are in. */
export function useBoardVisits(): void {
  const { Api } = usePlatform();
  const { store, $bus, $utils, actions } = useBoardWindow();
  const route = useRoute();

  const idOf = ({ params }: RouteLocationNormalizedLoaded): string => (params["id"] === "0" ? "" : String(params["id"] ?? ""));
  // The server shows what it has missed as unread again: nobody has to be told.
  const quietly = (request: Promise<unknown>): void => void request.catch(() => {});

  async function enter(id: string): Promise<void> {
    if (!id) return;
    $utils.monitorBlackboard({ bbId: id, type: 1 });
    await actions.afterLatestPosts();
    if (idOf(route) === id) quietly(Api.reportNewPostRead({ black_id: id, readed_scene: onTheWayIn }));
  }

  /** Boards that were left, and the server has not heard of it yet. Whatever is posted there meanwhile keeps them unread. */
  const left = new Set<string>();
  $bus.on("CREATE_POST", ({ blackid = "" }) => left.delete(blackid));

  async function leave(id: string, postsOfNext?: Promise<void>): Promise<void> {
    if (!id) return;
    $utils.monitorBlackboard({ bbId: id, type: 2 });
    store.commit("setUnreadIdMap", { id, hasUnread: false });
    left.add(id);
    await postsOfNext;
    tellLeft(id);
  }
  function tellLeft(id: string): void {
    if (left.delete(id)) tellRead(id);
  }
  function tellRead(id: string): void {
    quietly(Api.reportNewPostRead({ black_id: id, readed_scene: onTheWayOut }));
    quietly(Api.eraseUnread({ blackboard_id: id, type: 1 }).then(() => actions.readUnreadCounts()));
  }
  /** Nobody waits for the next board's posts any more. */
  const tellAllLeft = (): void => left.forEach(tellLeft);

  let isAway = document.hidden;
  /** The window hides or ends: the board on view has been read, and what comes from now on has not. */
  function goAway(): void {
    tellAllLeft();
    if (!isAway && idOf(route) && !store.state.blackboard.disabledEraseUnread) tellRead(idOf(route));
    isAway = true;
  }
  const noteVisibility = (): void => {
    if (document.hidden) goAway();
    else isAway = false;
  };
  window.addEventListener("pagehide", goAway);
  document.addEventListener("visibilitychange", noteVisibility);
  onScopeDispose(() => {
    window.removeEventListener("pagehide", goAway);
    document.removeEventListener("visibilitychange", noteVisibility);
    tellAllLeft();
  });

  void enter(idOf(route));
  // Also from one post of a board to another: Halyx hears of the way out last.
  onBeforeRouteUpdate((to, from) => {
    void enter(idOf(to));
    void leave(idOf(from), actions.afterLatestPosts());
  });
  onBeforeRouteLeave((_to, from) => {
    if (!store.state.blackboard.disabledEraseUnread) return void leave(idOf(from));
    store.commit("setDisabledEraseUnread", false);
    if (idOf(from)) $utils.monitorBlackboard({ bbId: idOf(from), type: 2 });
  });
}
