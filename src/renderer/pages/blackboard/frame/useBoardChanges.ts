/*
 * Reacts to two kinds of events on the window's bus. A changed board is fetched anew, then
 * updated, added to the list or removed from it, and a member looking at a board that is gone is
 * led away with a reason. Failed loads of a board's record and its posts are gathered in two
 * variables until together they explain why it can't be read. The watcher on the route resets
 * those for each board.
 */
import { useRoute, useRouter } from "vue-router";
import { BoardResult } from "@/common/wire/boards";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { watch } from "vue";

/** Keeps the member's list of boards as their colleagues change it, and says why one can't be read. */
export function useBoardChanges(): void {
  const { Api } = usePlatform();
  const { store, $bus, actions } = useBoardWindow();
  const { blackboard: state } = store.state;
  const messages = useMessages();
  const { translate } = useI18n();
  const route = useRoute();
  const router = useRouter();
  const logger = new Logger("renderer/pages/blackboard/useBoardChanges");

  let lastId = "0";

  async function handleBlackboardChange(id: string): Promise<void> {
    const info = (await Api.getBlackboardInfo({ blackboard_id: id }))?.info.info;
    // Without a record nothing is known about the board, so the list stays as it is and the
    // handler below logs the error.
    if (!info) throw new Error("getBlackboardInfo error: ");
    const isGone = info.has_deleted || info.is_archived;
    // A function and not a value, since the member may have gone to another board while an answer
    // was awaited.
    const isOnView = (): boolean => route.params["id"] === id;
    if (isGone || !info.follow_vids?.vids.includes(state.WHOAMI)) {
      actions.removeBlackboardFromList({ id, delOrArchived: isGone });
      if (info.has_deleted) store.commit("clearBlackboardInfo", id);
      if (!isOnView()) return;
      const reason = info.has_deleted ? "该dez已被删除" : info.is_archived ? "该dez已归档" : "你已不是该dez的成员";
      // Set before the route changes. The watcher below ignores the id "0", so the reason survives
      // the move and goes only when another board is opened.
      store.commit("setLostBoard", { id, reason });
      await router.push(boardRoute());
      messages.toast({ type: "none", message: reason });
      return;
    }
    if (state.blackboardList.some((entry) => entry.info.blackboard_id === id)) store.commit("updateBlackboardInfo", { info });
    else {
      store.commit("addBlackboardToList", { info });
      // Sent only for a board that is new to the list.
      $bus.emit("USER_CONFIG_CHANGE");
    }
    if (!isOnView()) return;
    const commands = await Api.getWebHookBuildInFunctionList({ blackboard_id: id });
    if (commands) store.commit("setBlackboardBotMap", { blackid: id, botList: commands.list });
  }
  $bus.on("BLACKBOARD_CHANGE", ({ blackid }) => {
    if (blackid) handleBlackboardChange(blackid).catch((error: unknown) => logger.error("BLACKBOARD_CHANGE", error));
  });

  // Either answer alone doesn't say which of the two it is. Both begin anew with each board.
  let infoError: number | false | undefined;
  let postListError: number | false | undefined;
  function explain(): void {
    // The post list must say notReadable and the record must have failed too. With `false` for the
    // record the board is called missing or deleted, with notReadable it is called another
    // company's. Other codes stay without explanation here.
    if (postListError !== BoardResult.notReadable || infoError === undefined) return;
    if (infoError !== BoardResult.notReadable && infoError !== false) return;
    const reason = infoError === false ? "该dez不存在或已被删除" : "没有权限打开其他企业的dez";
    // Both are emptied so that one pair of failures is told once.
    infoError = postListError = undefined;
    store.commit("setLostBoard", { id: lastId, reason });
    messages.toast({ type: "error", message: translate(reason) });
  }
  watch(
    () => route.params["id"],
    (id) => {
      if (!id || id === "0") return;
      // Kept because the error events carry a code but no board.
      lastId = String(id);
      infoError = postListError = undefined;
      store.commit("setLostBoard", undefined);
    },
    { immediate: true },
  );
  $bus.on("catchBlackboardInfoError", (code) => {
    infoError = code;
    explain();
  });
  $bus.on("catchBlackboardPostListError", (code) => {
    postListError = code;
    explain();
  });
}
