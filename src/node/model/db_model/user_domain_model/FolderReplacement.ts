/** A new folder that is to take the place and the name of an old one, once all of it is on the server. */
export class FolderReplacement {
  id?: number = undefined;
  corpId = "";
  /** The server's id of the new one. */
  file_id = "";
  /** That of the old one. */
  replacedId = "";
  name = "";
  /** Where the new one comes from on this machine. */
  path = "";
  /** The last change of the space that was known here when the member chose this. */
  knownChange = 0;
  /** What is left to do can be done without the folder on this machine. */
  isWhole = false;
}
