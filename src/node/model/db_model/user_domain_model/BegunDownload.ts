/** What a member has saved to a folder of their choice together, until all of it is there or they have seen what is not. */
export class BegunDownload {
  id?: number = undefined;
  corpId = "";
  /** Keys of the copies' rows, as JSON. */
  fileItemIds = "[]";
  /** Names of chosen entries that have no rows yet, or never get any, as JSON. */
  others = "[]";
}
