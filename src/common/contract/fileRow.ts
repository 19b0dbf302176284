/** A file or folder of the per-account store, as far as pages read it. Names of the fields are the store's. */
export type FileRow = {
  /** The key of the row. */
  readonly local_id?: number;
  readonly file_id: string;
  readonly store_id: string;
  readonly father_id: string;
  readonly space_id: string;
  readonly corpId: string;
  readonly roomName: string;
  readonly name: string;
  readonly file_type: number;
  readonly file_status: number;
  readonly flag: number;
  /** Decimal texts, so that none is rounded; `total_size` of all versions. */
  readonly size: string;
  readonly total_size: string;
  readonly history_cnt: number;
  readonly mtime: number;
  readonly ctime: number;
  readonly open_time: number;
  readonly creater_vid: string;
  readonly creater_name: string;
  readonly update_vid: string;
  readonly update_name: string;
  readonly oper_type: number;
  readonly oper_time: number;
  readonly star: boolean;
  readonly share: boolean;
  readonly use_by_external: boolean;
  readonly thumb: string;
  readonly thumb_big: string;
  readonly width: number;
  readonly height: number;
  readonly orientation: number;
  readonly imageResolution: string;
  readonly doc_id: string;
  readonly doc_url: string;
  /** Only the answer to its making has it: the place of an online document in the drive, by names. */
  readonly doc_path?: string;
  readonly doc_path_list_raw_json: string;
  readonly share_code: string;
  readonly share_auth_raw_json: string;
  readonly role_info_raw_json: string;
  readonly versionState: number;
  readonly transformState: number;
  readonly transformSubState: number;
  readonly syncByteCount: number;
  readonly transmitErrorCode: number;
  readonly isSaveAs: number;
  /** The ids and the names from the top of the space down to the entry; the names as on this machine's disk. */
  readonly relativeIds: string;
  readonly relativePath: string;
  /** In the list of recent files: what the member did with it, and when, in seconds. */
  readonly isRecentFile: boolean;
  readonly recentOperateType: number;
  readonly recentOperateTime: number;
};

/** All that pages hear of a row that they know, when only its states have changed. */
export type RowStates = Pick<FileRow, "local_id" | "versionState" | "transformState" | "transformSubState">;
