import type { WindowMessages } from "@/common/constants/windowMessages";

/**
 * What a window is asked to do may come before its page listens, or while it comes back after a crash: the last message of each
 * waits for it. All else tells of changes, and a page that begins anew reads how things stand.
 */
export const heldChannels: ReadonlyArray<keyof WindowMessages> = [
  "jumpToSpaceOrFileFromHalyx",
  "jumpToSpaceOrFileFromPreview",
  "jumpToFilePosByOtherWindow",
  "jumpToSpaceFromFileAuthDialog",
  "jumpToHomepage",
  "updateWhiteBoard",
  "MSG_WINDOW_HANDLE_URL_ADPTER",
  "showErrorMessageFromMainProcess",
  "create_lettrio",
  "open_lettrio_list_page",
  "jumpToNimbraHomepageFromOtherAccount",
  "MSG_MENU_SETTING",
  "MSG_WINDOW_BROWSER_LOAD_URL",
  "jumpToLettrioHomepageFromOtherAccount",
  "redirectRouter",
  "showFormWindow",
  "lettrio_docReady",
  "open_blackboard",
  "open_blackboard_main",
  "open_tasklist",
  "tasklist_win_ready",
];
