import type { Texts } from "@/common/texts/translator";

/** Writing in boards. */
export const messageEditor: Texts = {
  发布新帖子: "Write a new post",
  "至少{n}个字": "At least {n} characters",
  需要附件: "Attachment required",
  "至少{n}个字，需要附件": "At least {n} characters and an attachment",
  回复: "Reply",
  发送失败: "Sending failed",
  此dez只有管理员可发帖: "Only administrators can post in this dez",
  此dez只有管理员和机器人可发帖: "Only administrators and bots can post in this dez",
  ALLOW_SOME可发帖: "Only chosen members can post",
  此dez只有管理员可回复: "Only administrators can reply in this dez",
  此dez只有管理员和机器人可回复: "Only administrators and bots can reply in this dez",
  ALLOW_SOME可回复: "Only chosen members can reply",
};
