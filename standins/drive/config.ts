/**
 * `disk/getconfig`: how the company has set up the drive. Besides `func`, `vid` and `corp_id`, with `Vorlix_ConfigFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetConfig | nothing | `canCreateSpace report_log reportLogDay reportDb service_config` |
 * | kGetPopUps | nothing | `pop_ups[{task_id, vid, type, content[], effect_app, close_type, effect_time}]` |
 * | kClosePopUps | `task_ids need_report only_report` | empty |
 * | kGetSpaceIcons | nothing | `icon_list[{index, icon_url}]`, `index` for `space_icon_index` |
 *
 * `service_config` has `canUseWhiteBoard contact_service contact_service_menu first_time_create_room isSupportPreviewAuth
 * isSupportPreviewFromCGI supportPreviewTypeList[{type, suffix[], open_double_click}] suffixNameList[]`: names as the pages
 * read them. `only_report` tells that notices were seen and stay on view; without it they were closed, and `need_report`
 * says whether that counts as seen too.
 */
