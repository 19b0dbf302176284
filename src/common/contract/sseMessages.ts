/*
 * Maps each message type to the data it carries and derives from that map the union of messages
 * that can be sent. The map is an intersection of smaller ones, so types with equal data share one
 * entry. A new event is added to the map alone; the union follows.
 */
import type { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import type { FileRow, RowStates } from "@/common/contract/fileRow";

type Names = typeof SSE_TYPE;

/** By the server's ids. */
export type ChangedFolders = {
  /** Their lists are other ones. */
  readonly folderIds: readonly string[];
  /** They have another name or place themselves, or are gone. */
  readonly movedIds: readonly string[];
};

/** What the local service tells every page, by type. */
export type SseEvents = {
  /**
   * One outer type covers three changes; the inner `type` tells which. Both names are optional in
   * all three, so checking it does not prove them present.
   */
  [Type in Names["DRIVE_UPDATE"]]: {
    readonly type: Names["DRIVE_UPDATE_REANME" | "DRIVE_UPDATE_ADD" | "DRIVE_UPDATE_DELETE"];
    readonly spaceId: string;
    readonly dirId: string;
    readonly fileId: string;
    readonly newName?: string;
    readonly oldName?: string;
  };
} & { [Type in Names["MIGRATE_START" | "REQUEST_WITH_NO_NETWORK" | "ALL_LISTED"]]: undefined } & {
  [Type in Names["MIGRATE_COMPLETE"]]: { readonly ret: 0 | -1 };
} & {
  [Type in Names["FOLDERS_CHANGED"]]: ChangedFolders;
} & {
  [Type in Names["FILE_DELETE_ERROR"]]: { readonly err: object; readonly fileItems: readonly object[] };
} & {
  [Type in Names["FILE_COPY_ERROR" | "FILE_MOVE_ERROR"]]: { readonly err: object; readonly fileIdList: readonly string[] };
} & {
  readonly MSG_FILE_FILE_ADD: readonly FileRow[];
  /**
   * An entry may be `RowStates` alone, so readers must tell the two apart before using other
   * fields of a row.
   */
  readonly MSG_FILE_FILE_UPDATE: ReadonlyArray<FileRow | RowStates>;
  /** The server's ids. */
  readonly MSG_FILE_FILE_DELETE: readonly string[];
  readonly MSG_FILE_DIRECTORY_ADD: { readonly fileItems: readonly FileRow[]; readonly isCreateByUpload: boolean };
  /** Folders whose states have changed. */
  readonly MSG_FILE_DIRECTORY_UPDATE: ReadonlyArray<FileRow | RowStates>;
} & {
  readonly [Type in "PREVIEW_FILE_FILE_ADD" | "PREVIEW_FILE_FILE_UPDATE" | "PREVIEW_FILE_FILE_DELETE"]: readonly FileRow[];
} & {
  readonly [Type in "MSG_OPERATION_ADD" | "MSG_OPERATION_UPDATE"]: OperationRecord;
} & {
  readonly MSG_OPERATION_DELETE: OperationRecord["id"];
};

/**
 * Indexing the mapped type by its own keys yields a union, so checking `type` narrows `data`:
 * MIGRATE_COMPLETE gives `{ ret: 0 | -1 }`, while MIGRATE_START has no `data` field.
 */
export type SseMessage = {
  [Type in keyof SseEvents]: SseEvents[Type] extends undefined
    ? { readonly type: Type }
    : { readonly type: Type; readonly data: SseEvents[Type] };
}[keyof SseEvents];
