/** A file or folder of the per-account store, as far as pages read it. Names of the fields are the store's. */
export type FileRow = {
  /** The key of the row. */
  readonly local_id?: number;
  readonly file_id: string;
  readonly store_id: string;
  readonly father_id: string;
  readonly space_id: string;
  readonly name: string;
  readonly file_type: number;
  readonly file_status: number;
  readonly size: string;
  readonly mtime: number;
  readonly ctime: number;
  readonly open_time: number;
  readonly creater_vid: string;
  readonly creater_name: string;
  readonly update_vid: string;
  readonly update_name: string;
  readonly star: boolean;
  readonly thumb: string;
  readonly width: number;
  readonly height: number;
  readonly doc_id: string;
  readonly doc_url: string;
  readonly share_code: string;
  readonly share_auth_raw_json: string;
  readonly role_info_raw_json: string;
  readonly versionState: number;
  readonly transformState: number;
  readonly transformSubState: number;
  readonly syncByteCount: number;
  /** In the list of recent files: what the member did with it, and when, in seconds. */
  readonly isRecentFile: boolean;
  readonly recentOperateType: number;
  readonly recentOperateTime: number;
};
