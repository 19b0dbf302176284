import { createHash } from "node:crypto";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

/**
 * One text for all that is stored of a folder's files and documents: it is another one as soon as somebody has worked there. Empty when some
 * of it was never listed.
 */
export async function readFolderVersion(
  { files, rooms }: Pick<UserTables, "files" | "rooms">,
  folder: FileItem,
): Promise<string> {
  const isListedByFolder = await rooms.getPageRequestByRoomId(folder.space_id);
  if (isListedByFolder && (await files.getCountOfNeverListChildDirUnderCertainFolder(folder)) > 0) return "";
  const entries = await files.getFieldsOfEntriesInside(["file_id", "store_id", "mtime"], folder);
  const versions = entries.map(({ file_id, store_id, mtime }) => `${file_id} ${store_id || mtime}`); // documents have no content of their own
  return createHash("sha1").update(versions.sort().join()).digest("hex");
}
