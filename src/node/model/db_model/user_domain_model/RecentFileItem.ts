import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";

/** An entry of the list of recent files. */
export class RecentFileItem {
  id?: number = undefined;
  roomId = "";
  corpId = "";
  /** The `local_id` of the file's row. */
  fileItemId = 0;
  /** Of the operation, in seconds. */
  modifyTime = 0;
  operateType = 0;

  static setup(corpId: string, row: FileItem): RecentFileItem {
    const { local_id = 0, oper_time, oper_type } = row;
    return Object.assign(new RecentFileItem(), {
      corpId,
      fileItemId: local_id,
      modifyTime: Number(oper_time),
      operateType: oper_type,
    });
  }
}
