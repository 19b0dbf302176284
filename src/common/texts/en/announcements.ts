import type { announcements as sameKeys } from "@/common/texts/zh-TW/announcements";

export const announcements: Record<keyof typeof sameKeys, string> = {
  空间公告: "Space announcement",
  公告: "Announcement",
  未读: "Unread",
  公告已被更新: "The announcement has been updated",
  "公告已有新内容，发布将替换它": "The announcement has new content. Publishing will replace it.",
  "公告已发布，但未能通知{x}": "The announcement is published, but these could not be notified: {x}",
  "为此公告上传的文件仍在空间中，可手动删除":
    "The files uploaded for this announcement are still in the space. You can delete them there.",
  "放弃未发布的修改？": "Discard the unpublished changes?",
  "在空间【{x}】的公告中 @ 所有人": 'Mentioned everyone in the announcement of the space "{x}"',
  "在空间【{x}】的公告中 @ 我": 'Mentioned me in the announcement of the space "{x}"',
  添加到公告: "Add to announcement",
  "将所选文件添加到公告？": "Add the selected files to the announcement?",
  "试试@同事或将文件拖到这里...": "Try @colleague, or drag files here...",
  "在这里编辑公告，向成员介绍此空间": "Edit the announcement here to introduce this space to its members",
  写一段公告: "Write an announcement",
  "试试@同事或插入一个文件": "Try @colleague, or insert a file",
};
