import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

/** Where the pages of documents lie that a server has made for the preview: in the first of them that no other user has taken. */
export function previewPageFolders(): readonly string[] {
  const usual = join(tmpdir(), ".previewTmp");
  return [usual, `${usual}-${userInfo().uid}`];
}
