import type { MemberEntry, RoleInfo, SecureSetting } from "@/common/contract/rights";

/** A space as pages hold it; `formatSpace` makes it of the server's record. */
export type SpaceItem = {
  readonly id: string;
  readonly name: string;
  /** Seconds. */
  readonly updateTime: number;
  readonly authList: readonly MemberEntry[];
  /** Who has left, though a department of the list may still hold them. */
  readonly quitList: readonly string[];
  readonly authListVersion: number | undefined;
  readonly secureSetting: SecureSetting | undefined;
  readonly spaceShareLink: string;
  /** What the signed-in member may do here. */
  readonly roleInfo: RoleInfo | undefined;
  readonly createCorpId: string;
  /** One of `SpaceType`. */
  readonly type: number;
  /** Place in the normal group from 1 on, 0 when the space is not in it. */
  readonly position: number;
  /** Place in the quick-access group from 1 on, 0 when the space is not in it. */
  readonly topPosition: number;
  /** The member's right, a `Vldiskfilecomm_AuthType`. */
  readonly operatorAuth: number;
  readonly spaceIconUrl: string;
  readonly setTopTime: number;
  readonly viewType: string;
  /** "FileSize|down" */
  readonly sortType: string;
  readonly isShieldNotice: boolean;
  /** Somebody from outside the company is a member. */
  readonly isOutSide: boolean;
  readonly redPointCount?: number;

  // What the page itself notes. A new record from the server leaves it as it is.
  readonly routeFromFile: boolean;
  readonly focusParentId: string;
  readonly allowOperationsInCurDirectory: readonly number[];
};
