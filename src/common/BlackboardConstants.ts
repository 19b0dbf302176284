/** Messages to the blackboard window, which its page passes on to its own listeners. */
export const BLACKBOARD_WIN = {
  SHOW: "blackboard_win_show",
  FOCUS: "blackboard_win_focus",
  CLOSE: "blackboard_win_close",
  WINDOW_MAX: "blackboard_win_max",
} as const;

/** The blackboard's server has answered for the first time on a new connection: the page connects its views again. */
export const BLACKBOARD_WS = { CONNECTED: "blackboard_ws_connected" } as const;

/** Inside the blackboard's page: the network is back. */
export const BLACKBOARD_STATUS = { ONLINE: "blackboard_status_online" } as const;

/** To a task list's window once its page has loaded, with `id`, `isFirstLaunch` and `startTime` in milliseconds. */
export const TASKLIST = { READY: "tasklist_win_ready" } as const;

/** An address that leads into a board, or into its task list. */
export const BLACKBOARD_URL = { OPEN: "blackboard_url_open" } as const;
export const TASKLIST_URL = { OPEN: "tasklist_url_open" } as const;
