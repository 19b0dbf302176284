/*
 * Canned answers for the two feedback queries: a conversation between member and support, and a
 * list of earlier reports. Shared fields come from one base object or helper, and the answers add
 * ids and whatever differs.
 */
import type { Feedback } from "@/common/contract/auxiliaryServices";
import { FeedbackFunction, SupportAuthor, SupportContent } from "@/common/wire/feedback";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/**
 * Leaves out images, and has no id yet; getFeedbackList adds both, with the id taken from the
 * index.
 */
const record = (content: string, function_id: number): Omit<Feedback, "images"> => ({
  bug_time: 1_782_610_800,
  content,
  is_recurrent: true,
  function_id,
});

/**
 * Spread first in each entry, so later fields win: message "3" replaces the text content_type with
 * card.
 */
const message = {
  time: 1_782_610_800,
  content_type: SupportContent.text,
  deal_user: "客服小云",
  image_url: "",
  deal_status: 1,
  pid: "0",
};

export const feedbackAnswers = {
  "FeedbackManager.getList": () => ({
    msgs: [
      { ...message, id: "1", msg_type: SupportAuthor.member, content: "上传停在 62%，重启后恢复。" },
      { ...message, id: "2", msg_type: SupportAuthor.support, content: "你好，我们已收到你的问题，正在处理。" },
      {
        ...message,
        id: "3",
        msg_type: SupportAuthor.support,
        content_type: SupportContent.card,
        content: "<b>已解决？</b> <a href='nimbra://about'>查看版本</a>",
      },
    ],
    unread: 2,
  }),
  "FeedbackManager.getFeedbackList": () => ({
    msgs: [
      record("切换网络后，正在上传的视频停在 62%，需要手动点重试才继续。公司无线和手机热点来回切换时必现，重启后恢复。", 1),
      record("表格里粘贴超过 5,000 行时窗口卡住约 10 秒，之后内容完整。", FeedbackFunction.lettrio),
      record(longName, 1),
    ].map((one, at) => ({ ...one, id: String(at), images: [] })),
  }),
};
