import { AsyncResource } from "node:async_hooks";
import type { Undo } from "@/common/cleanup";
import type { ChangedFolders } from "@/common/contract/sseMessages";
import { Events } from "@/common/events";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";

type FileEventTable = {
  /** Rows are as the server's list has them: `renamed` under other names, and of the uploads `sent` it has made files. */
  ROWS_FOLLOWED: (rows: ChangedFolders & { readonly renamed: readonly FileItem[]; readonly sent: readonly FileItem[] }) => void;
  /** The server has deleted some. */
  ROWS_DELETED: () => void;
  /** Rows are gone, by their keys: the server has come back from its own backup, and what they stood for counts as new. */
  ROWS_FORGOTTEN: (localIds: readonly number[]) => void;
  /** A folder has been listed, or could not be. `room` is as it was before that; its id stands for its own folder. */
  FOLDER_LISTED: (room: RoomItem, folderId: string) => void;
  /** The drive folder has to follow. `fileIds` are those of files whose content may be another one; of all else the rows tell. */
  SPACE_CHANGED: (spaceId: string, fileIds: readonly string[]) => void;
  /** What lies at these paths has to be looked at again. The member has written to the files in `saved`, even if they seem as before. */
  PLACES_DOUBTED: (paths: readonly string[], saved?: readonly string[]) => void;
};

/**
 * How rooms tell those above them what has happened to a member's files, from the sign-in to its end. Nothing is lost where nobody
 * listens: what is left to do shows in the rows, and the start of the sync drive looks everywhere.
 */
export class FileEvents extends Events<FileEventTable> {
  /** Who tells may be in a transaction: what the listener begins is no part of that, and goes on when it is over. */
  override on<Name extends keyof FileEventTable>(name: Name, handler: FileEventTable[Name]): Undo {
    return super.on(name, AsyncResource.bind(handler));
  }
}
