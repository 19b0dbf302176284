import { Events } from "@/common/events";

/** What the services tell one another. */
export type ServiceEvents = {
  /** The drive server can be reached again, or no longer. */
  ONLINE_CHANGE: (onLine: boolean) => void;
};

export type EventCenter = Events<ServiceEvents>;
export const createEventCenter = (): EventCenter => new Events<ServiceEvents>();
