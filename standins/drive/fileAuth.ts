/**
 * `disk/fileauth`: what a member may do with a file, folder or online document, and who else may. Besides `func`, `vid` and
 * `corp_id`, with `Vorlix_FileAuthFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetFileAuth | `file_id` or `doc_id` | `auth can_modify_share_auth can_get_share_url from_external_corp` |
 * | kGetFileRoleInfo | `file_ids` | `role_list[{file_id, role_info}]`, without those closed to the member |
 * | kGetFileAuthSetting | `file_id` or `doc_id` | `auth from_share_space share_auth role_info space_info` |
 * | kSetFileAuth | `file_id` or `doc_id`, `setting`, `mtime` | `share_auth conflict_auth_list{items[{type, id}]} notify_add_member` |
 * | kApproveFileAuth | `task_id auth` (255 rejects) | empty |
 *
 * `role_info` is `{role: {type, auth}, allow_operations[]}`. `setting` is the permission dialog's JSON text as it stands,
 * `mtime` the one of the `share_auth` that it was made from: another one by now gives -9055. Without the right: -28010.
 */
