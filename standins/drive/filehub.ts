/**
 * `disk/filehub`: the member's folder for files that are deleted after a while. Besides `func`, `vid` and `corp_id`, with
 * `Vorlix_FilehubFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetExpiringFiles | `expire_time` (seconds) | `filehub_expire_files`, `Vorlix_FileInfo` records that so short a time would delete |
 * | kSetExpireTime | `expire_time` (seconds) | empty |
 *
 * The folder's id and the time in force come with `disk/getcorpstatistic`: `filehub_path filehub_expire_time`.
 */
