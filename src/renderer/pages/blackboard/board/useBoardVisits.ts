import { onBeforeRouteLeave, onBeforeRouteUpdate, useRoute, type RouteLocationNormalizedLoaded } from "vue-router";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";

const onTheWayIn = 2;
const onTheWayOut = 4;

/** Tells the server what the member has read, and Halyx which board they are in. */
export function useBoardVisits(): void {
  const { Api } = usePlatform();
  const { store, $utils, actions } = useBoardWindow();

  const idOf = ({ params }: RouteLocationNormalizedLoaded): string => (params["id"] === "0" ? "" : String(params["id"] ?? ""));
  // The server shows what it has missed as unread again: nobody has to be told.
  const quietly = (request: Promise<unknown>): void => void request.catch(() => {});

  function enter(id: string): void {
    if (!id) return;
    quietly(Api.reportNewPostRead({ black_id: id, readed_scene: onTheWayIn }));
    $utils.monitorBlackboard({ bbId: id, type: 1 });
  }
  function leave(id: string): void {
    if (!id) return;
    quietly(Api.reportNewPostRead({ black_id: id, readed_scene: onTheWayOut }));
    $utils.monitorBlackboard({ bbId: id, type: 2 });
    store.commit("setUnreadIdMap", { id, hasUnread: false });
    quietly(Api.eraseUnread({ blackboard_id: id, type: 1 }).then(() => actions.readUnreadCounts()));
  }

  enter(idOf(useRoute()));
  // Also from one post of a board to another: Halyx hears of the way out last.
  onBeforeRouteUpdate((to, from) => {
    enter(idOf(to));
    leave(idOf(from));
  });
  onBeforeRouteLeave((_to, from) => {
    if (!store.state.blackboard.disabledEraseUnread) return leave(idOf(from));
    store.commit("setDisabledEraseUnread", false);
    if (idOf(from)) $utils.monitorBlackboard({ bbId: idOf(from), type: 2 });
  });
}
