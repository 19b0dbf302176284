/*
 * Brings the window to the board, post or task list that a command or a link names. Links arrive
 * through the bus and are taken apart by `handleUrlOpenBlackboard`, which leaves foreign ones to
 * `handleLink`; commands of the shell come in already as places. Both end in
 * `handleSchemaOpenBlackboard` or `handleSchemaOpenTasklist`, which pick a route and pass it to
 * `go`.
 */
import { useRouter, type RouteLocationRaw } from "vue-router";
import type { BoardPlace, TasklistPlace } from "@/common/constants/windowMessages";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { tasklistPath } from "@/common/wire/boards";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { HOST } from "@/common/constants/driveHost";
import { isOnDriveServer } from "@/renderer/links/isOnDriveServer";
import { useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** What a command names, and how reports call it. */
function targetOf({ type, blackboardId, postId, replyId }: BoardPlace): { route?: RouteLocationRaw; channel: string } {
  switch (type) {
    case "1":
      // A missing or empty post becomes "0" in the route, and without a board the report says
      // "none".
      return { route: boardRoute(blackboardId, postId || "0"), channel: blackboardId ? "channel" : "none" };
    case "2":
      return { route: boardRoute(blackboardId, postId || "0", replyId || "0"), channel: replyId ? "post" : "channel" };
    case "3":
      return { route: { name: "newPost" }, channel: "newpost" };
    case "4":
    case "5":
      return { route: { name: "mentionMe", params: { postid: postId || "0" } }, channel: "activity" };
    case "6":
      return { route: { name: "createBlackboard" }, channel: "create" };
    case "7":
      return { route: { name: "blackboardSquare", params: { force: "true" } }, channel: "browse" };
    default:
      // Without a route the command is still reported, but the window stays where it is.
      return { channel: "ohter" }; // the reports' own spelling
  }
}

/** What a page of the drive server's boards stands for, and how reports call that. */
function placeOf({ pathname, searchParams }: URL): { place: BoardPlace; reportId: string } | undefined {
  // An address without `k` gives an empty id, not undefined.
  const blackboardId = searchParams.get("k") ?? "";
  switch (pathname) {
    case "/board/activity":
      return { place: { type: "4" }, reportId: "2" };
    case "/board/channel":
      return { place: { type: "1", blackboardId }, reportId: "3" };
    case "/board/post":
      // No reply is named here, so `targetOf` fills in "0" for it.
      return { place: { type: "2", blackboardId, postId: searchParams.get("post") ?? "" }, reportId: "4" };
    case "/board/create":
      return { place: { type: "6" }, reportId: "5" };
    case "/board/browse":
      return { place: { type: "7" }, reportId: "6" };
    default:
      return undefined;
  }
}

/** Boards, posts and task lists that a link or Halyx has named. */
export function useBoardCommands() {
  const platform = usePlatform();
  const { Api, EventsCenter, Logic } = platform;
  const { store, $bus } = useBoardWindow();
  const { handleLink } = useSchemaAdpter().schemaAdpterUtils;
  const router = useRouter();
  const logger = new Logger("renderer/pages/blackboard/useBoardCommands");

  const go = (route: RouteLocationRaw): void => {
    // Starting from a resolved promise brings errors that the router throws at once to the same
    // catch as a rejected navigation.
    Promise.resolve()
      .then(() => router.push(route))
      .catch((error: unknown) => logger.error("navigate fail: ", error));
  };

  /** `reportId`: it was a link in a text. */
  function handleSchemaOpenBlackboard(place: BoardPlace, reportId?: string): void {
    // Only commands come without a `reportId`; a click on a link in a text leaves this flag alone.
    if (reportId === undefined) store.commit("setDisabledEraseUnread", true);
    const { route, channel } = targetOf(place);
    // For a link to /board/post the report says "4", and the channel from `targetOf` is not used.
    const report = { itemname: "bb_halyx_start", corpid: Logic.getCorpInfo().corpid, channel1: reportId ?? channel };
    void Api.oss(report, { biz: "new_report" });
    if (route) go(route);
  }

  function handleSchemaOpenTasklist(place: TasklistPlace): void {
    // Both spellings of the names are taken. With blackId "5" and id "3" the board is 5; id counts
    // only when blackId is undefined.
    const { type, blackId: id = place.id, listId: listid = place.listid, taskId: taskid = place.taskid } = place;
    if (type === "1") go({ name: "tasklist", params: { id, listid } });
    else if (type === "2") go({ name: "task", params: { id, listid, taskid } });
    else logger.warn("handleSchemaOpenTasklist fail, type=== ", type);
  }

  async function handleUrlOpenBlackboard(url: string): Promise<void> {
    const address = URL.canParse(url) ? new URL(url) : undefined;
    // The path is looked at first, so that the server question below is asked only for addresses
    // that could name a board or task list. Text that is no address goes to `handleLink` as well.
    if (!address || !(address.pathname.startsWith("/board/") || address.pathname === tasklistPath)) return handleLink(url);
    // The known host needs no question; any other has to be recognised as a drive server first.
    if (address.host !== HOST && !(await isOnDriveServer(platform, address))) return handleLink(url);
    if (address.pathname === tasklistPath) {
      // The parameters keep their names, which works because `handleSchemaOpenTasklist` knows both
      // spellings.
      const { taskId, ...list } = Object.fromEntries(address.searchParams);
      return handleSchemaOpenTasklist({ type: taskId ? "2" : "1", taskId, ...list });
    }
    const found = placeOf(address);
    // An unknown page under /board/ on a drive server ends here without any navigation or report.
    if (found) handleSchemaOpenBlackboard(found.place, found.reportId);
  }

  $bus.on("openLink", (url) => void handleUrlOpenBlackboard(url));
  useShellEvent(EventsCenter.openBlackboard, (_event, place) => handleSchemaOpenBlackboard(place));
  useShellEvent(EventsCenter.openTasklist, (_event, place) => handleSchemaOpenTasklist(place));
  useShellEvent(EventsCenter.openBlackboardMain, (_event, { from = "", newpost } = {}) => {
    // Events from other senders, or without one, are ignored.
    if (from !== "winhalyx" && from !== "machalyx") return;
    store.commit("setDisabledEraseUnread", true);
    // Only "0" and "false" lead to the mentions; a missing `newpost` opens the editor for a new
    // post.
    go(newpost === "0" || newpost === "false" ? { name: "mentionMe", params: { postid: "0" } } : { name: "newPost" });
  });
  return { handleSchemaOpenBlackboard };
}
