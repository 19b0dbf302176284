/**
 * `disk/myfiles`: the lists that each member has for themselves, over all spaces. Besides `func`, `vid` and `corp_id`, with
 * `Vorlix_MyFilesFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetRecentFiles | `limit` (0: all) | `files`, newest first, with the member's `oper_type` and `oper_time` |
 * | kDeleteRecentFiles | `file_ids` | empty; the files themselves stay |
 * | kReportOperation | `file_id oper_type store_id` | empty; download 9, open 14; `store_id` of an earlier version, or "" |
 * | kGetStarFiles | nothing | `files` with the member's star, newest first |
 *
 * `files` are `Vorlix_FileInfo` records; what was deleted or closed to the member since is left out.
 */
