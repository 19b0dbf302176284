import type { Texts } from "@/common/texts/translator";

/** Writing in boards. */
export const messageEditor: Texts = {
  发布新帖子: "發布新貼文",
  "至少{n}个字": "至少{n}個字",
  需要附件: "需要附件",
  "至少{n}个字，需要附件": "至少{n}個字，需要附件",
  回复: "回覆",
  发送失败: "傳送失敗",
  此dez只有管理员可发帖: "此dez只有管理員可發文",
  此dez只有管理员和机器人可发帖: "此dez只有管理員和機器人可發文",
  ALLOW_SOME可发帖: "只有指定成員可發文",
  此dez只有管理员可回复: "此dez只有管理員可回覆",
  此dez只有管理员和机器人可回复: "此dez只有管理員和機器人可回覆",
  ALLOW_SOME可回复: "只有指定成員可回覆",
};
