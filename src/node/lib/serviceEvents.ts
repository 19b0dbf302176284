import { Events } from "@/common/events";

/** What the services tell one another. */
type ServiceEvents = {
  /** The drive server can be reached again, or no longer. */
  ONLINE_CHANGE: (onLine: boolean) => void;
  /** It did not answer for a moment, too short for a change, and answers again. */
  SERVER_BACK: () => void;
  /** Something may have changed on the server of which nobody has heard. */
  NOTICES_MISSED: () => void;
  /** A page has got a list of the member's spaces. */
  SPACES_LISTED: (isFromStore: boolean) => void;
  /** The member may do more in a space than before. */
  SPACE_RIGHT_GROWN: (spaceId: string) => void;
  /** The drive server's certificate was not trusted. */
  CERTIFICATE_ERROR: () => void;
  /** The drive server has opened no session. */
  SIGN_IN_FAILED: (errCode: string) => void;
  /** The token of an earlier sign-in was to open a session, and could not. */
  TOKEN_REFUSED: () => void;
};

export type EventCenter = Events<ServiceEvents>;
export const createEventCenter = (): EventCenter => new Events<ServiceEvents>();
