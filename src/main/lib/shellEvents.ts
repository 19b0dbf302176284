import { Events } from "@/common/events";

/** What the shell's modules tell one another. */
type ShellEvents = {
  /** The local service answers calls. */
  NODE_SERVER_READY: () => void;
  /** The local service has gone and is being started again: its port is another one from now on. */
  NODE_SVR_RESTART: () => void;

  /** The main window's page hears messages from now on. */
  main_window_open: () => void;
  /** It is on the screen; comes again after it was hidden. */
  main_window_shown: () => void;
  /** It has closed for good; hiding does not count. */
  main_window_close: () => void;

  blackboard_main_window_open: () => void;
  blackboard_main_window_focus: () => void;
  /** For good; hiding does not count. */
  blackboard_main_window_close: () => void;

  /** A window has come to the screen or left it. */
  windows_changed: () => void;

  /** A link or Halyx leads the member to a place. What was asked for before, and isn't on view yet, no longer counts. */
  place_wanted: () => void;

  /** A member is signed in and about to see the main window. */
  loginIn: () => void;
  loginOut: () => void;
  /** Halyx speaks another language from now on, and so does the program. */
  language_changed: () => void;
  /** A session that names company and member has changed. */
  update_cookie: (cookies: Readonly<Record<string, unknown>>) => void;
  /** Notices of the drive server flow again after a break. Nobody tells what has changed meanwhile. */
  notices_resumed: () => void;
  /** The maker asks for the logs of these days. */
  uploadLogFile: (wish: { readonly url: string; readonly reportLogDay: unknown; readonly isNeedReportDb: unknown }) => void;
  /** Something that menus and trays show has changed. */
  updateMenu: () => void;
};

export type EventCenter = Events<ShellEvents>;
export const createEventCenter = (): EventCenter => new Events<ShellEvents>();
