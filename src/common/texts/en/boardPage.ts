import type { boardPage as sameKeys } from "@/common/texts/zh-TW/boardPage";

export const boardPage: Record<keyof typeof sameKeys, string> = {
  "{x}和{n}位团队外成员": "{x} and {n} person from outside the team | {x} and {n} people from outside the team",
  该dez已被删除: "This dez was deleted",
  该dez已归档: "This dez is archived",
  无法加入公开范围外的全员dez: "This dez is for everyone in a part of the company that you don't belong to",
  选择一个dez开始浏览: "Choose a dez to read",
  加入后可以发帖和回复: "Join to post and reply",
  加入dez: "Join the dez",
  "已于{x}归档，共{n}条帖子": "Archived on {x}, {n} post | Archived on {x}, {n} posts",
};
