import type { RoleInfo, ShareAuth } from "@/common/contract/rights";

/** A file or folder as pages hold it; `formatFile` makes it of a `FileRow`. */
export type UIFileItem = {
  /** The server's id, the same in all versions. */
  readonly id: string;
  /** The key of the stored row. */
  readonly fileItemId: number | undefined;
  /** Names the content. */
  readonly fileId: string;
  readonly corpid: string | number;
  readonly parentId: string;
  /** Both are the space's id. */
  readonly rootId: string;
  readonly topId: string;
  readonly roomName: string;
  readonly name: string;
  /** A `Vldiskfilecomm_EntryType`, or -100 for a file on its way up. */
  readonly type: number;
  /** A `Vldiskfilecomm_ObjectStatus`. */
  readonly status: number;
  readonly flag: number;

  /** Bytes, as `totalSize` of all versions and `syncSize` of the part that is transferred. */
  readonly size: string;
  readonly totalSize: string;
  readonly syncSize: number;
  readonly historyCount: number;

  // Seconds.
  readonly createTime: number;
  readonly lastUpdateTime: number;
  readonly openTime: number;
  readonly open_time: number;

  readonly creatorVid: string;
  readonly creatorName: string;
  readonly updateVid: string;
  readonly updateName: string;
  /** A `Vldiskfilecomm_OpType`, and when. */
  readonly operateType: number;
  readonly operateTime: number;

  readonly thumbFileId: string;
  readonly thumbBig: string;
  readonly thumbWidth: number;
  readonly thumbHeight: number;
  readonly orientation: number;
  readonly imageResolution: string;

  readonly versionState: number;
  readonly transformState: number;
  readonly transformSubState: number;
  readonly transmitErrorCode: number;
  /** Per cent: the text of a whole number, or 0 while nothing is transferred. */
  readonly progress: string | 0;
  /** Bytes a second, and the same to be read. */
  readonly speed: number;
  readonly formatSpeed: string;
  /** Of its transfer, which the store does not know: per cent read before it is sent, and whether it comes from a colleague's machine. */
  readonly signingProgress?: number;
  readonly isP2PDownloading?: boolean;

  readonly star: boolean;
  readonly share: boolean;
  readonly share_code: string;
  readonly shareAuth: ShareAuth;
  readonly roleInfo: RoleInfo | Record<string, never> | undefined;
  /** Follows the rights of its folder. */
  readonly isHerit: boolean;
  /** Somebody outside the company may use it. */
  readonly isOutSide: boolean;

  readonly doc_id: string;
  readonly doc_url: string;
  /** JSON text of the places where an online document lies. */
  readonly docPathList: string | undefined;
  readonly drivePosition: readonly unknown[];

  /** The folders above, by their ids and as the member reads them. */
  readonly relativeIds: string;
  readonly relativePath?: string;
  readonly isSaveAs: number;

  readonly isRecentFile: boolean;
  readonly recentOperateType: number;
  readonly recentOperateTime: number;
  /** Known as a recent file, but not yet among the rows that are loaded. */
  readonly notShowInDynamicList?: boolean;
  /** Put in by the page before the list has delivered it. */
  readonly isAdd2ListByManual?: boolean;
};

/** A folder to open: rows of a list and steps of a path are such. The space's own id stands for its top. */
export type FolderTarget = {
  /** The space. */
  readonly topId: string;
  readonly id?: string;
  /** The same; it counts when both are there. */
  readonly folderid?: string;
  /** The server's id of a file there that is to be chosen and brought into view. */
  readonly selectedFileId?: string;
};
