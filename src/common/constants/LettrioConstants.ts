/** Names that the shell and the windows of online documents share. */
export const LETTRIO_TYPE = {
  /** The document that a window is to show: whatever it needs on the way there has been done. */
  DOCREADY: "lettrio_docReady",
  /** The window that shows the document is asked for the same page again, perhaps with another query. */
  URL_CHANGE: "url_change",
  NETWORK_CHANGE: "network_change",
  APP_UNLOCK_SCREEN: "lettrio_unlockScreen",
  WINDOW_MAX: "lettrio_windowMax",
  WINDOW_MIN: "lettrio_windowMin",
  MSG_FOCUS: "lettrio_windowFocus",
  MSG_BLUR: "lettrio_windowBlur",
  /** Of the frame in which our page holds the document. */
  FRAME_NAME: "document",
  /** Of all document windows: their cookies, page storage and answers from the cache. */
  SESSION_PARTITION: "persist:lettrio",
  /** Below the profile: answers of the documents service, kept for the time without a network. */
  OFFLINE_DIR_PATH: "lettrioOffline",
  /** Beside it: what has been typed and not been sent. It outlives the other one. */
  STORE_DIR_PATH: "lettrioStore",
} as const;
