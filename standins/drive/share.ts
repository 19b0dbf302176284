/**
 * `disk/share`: links to files and online documents. Besides `func`, `vid` and `corp_id`, with `Vorlix_ShareFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetDocInfo | `share_code` | `doc_id doc_title doc_url`; -9042 when it has been deleted |
 * | kAddToDrive | `share_code doc_id space_id father_id` | `file`, a `Vorlix_FileInfo`; -9042 when it has been deleted |
 * | kChangeLinkAuth | `file_id auth` | `share_auth`: what colleagues may do who have the link |
 * | kGetDownloadRecord | `file_id` | `down_list{items[{id, down_avatar, down_nick, down_corp_id, down_type, down_time}]}` |
 * | kGetShareUrls | `file_ids` or `doc_ids` | `share_urls[{file_id, doc_id, share_url, share_code, share_auth, form_desc}]`, in the order asked |
 *
 * `share_auth` has `enable_corp_internal internal_auth enable_corp_external external_auth`. What the member may not share is
 * left out of `share_urls`; when nothing is left, the answer is -28010.
 */
