/** What own pages tell the shell, and what they ask it and wait for. */
export const pageChannels = {
  /** () => void: the program ends, so that Halyx can renew it. */
  needUpdateHalyxByQuit: "needUpdateHalyxByQuit",
  /** (size) => void: of the own window, {`width`, `height`} in pixels. */
  updateBrowserWindowSize: "updateBrowserWindowSize",
  /** () => void: shows the logs and packs them. */
  openLog: "openLog",
  /** (file id or a list of them) => void: the page has left a drag to the shell. */
  ondragstart: "ondragstart",
  /** (product) => void: looks for a new version and downloads it. */
  autoUpdate: "autoUpdate",
  /** (product, version) => void: installs what is downloaded. */
  updateNow: "updateNow",
  /** (product, version) => void: goes on with the downloaded scripts. */
  hotUpdateNotice: "hotUpdateNotice",
  /** () => void: the member wants none now. */
  closeHotUpdate: "closeHotUpdate",
  /** () => void: what the boards' page has expected of their server does not come. */
  blackboard_reconnect: "blackboard_reconnect",

  /** (request, data, options) => the reply of Halyx. */
  nimbra_message: "nimbra_message",
  /** ("file" | "directory" | "all", multiple, withSize, onMainWindow) => [{`path`, `size` when asked for}] */
  MSG_TRANSMIT_OPEN_DIALOG: "MSG_TRANSMIT_OPEN_DIALOG",
} as const;
