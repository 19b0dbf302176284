/** What the member has said of a new entry of the drive folder that may hold something restricted. */
export class DisclosureAnswer {
  id?: number = undefined;
  space_id = "";
  /** Below the space's folder. */
  diskPath = "";
  /** Identity of what lay there. */
  statIno = "";
  mayGoUp = false;
}
