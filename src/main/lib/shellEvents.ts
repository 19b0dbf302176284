import { Events } from "@/common/events";

/** What the shell's modules tell one another. */
export type ShellEvents = {
  /** The local service answers calls. */
  NODE_SERVER_READY: () => void;
  /** The local service has gone and is being started again: its port is another one from now on. */
  NODE_SVR_RESTART: () => void;
  /** It is on the screen; comes again after it was hidden. */
  main_window_shown: () => void;
};

export type EventCenter = Events<ShellEvents>;
export const createEventCenter = (): EventCenter => new Events<ShellEvents>();
