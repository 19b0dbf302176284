/*
 * Holds the kinds of board with their numbers and texts: four that are described with title and
 * icon, and a plain fifth.
 */
import type { IconName } from "@/renderer/components/icons";

export type BoardType = { readonly type: number; readonly typeName: string };

export const boardTypes: ReadonlyArray<BoardType & { readonly title: string; readonly desc: string; readonly icon: IconName }> = [
  { type: 1, title: "反馈类", typeName: "反馈", desc: "为你的产品设置一个问题反馈与解答的dez", icon: "comment" },
  { type: 2, title: "沉淀类", typeName: "沉淀", desc: "为任意主题创建一个知识沉淀、信息分享的dez", icon: "archive" },
  { type: 3, title: "项目类", typeName: "项目", desc: "设置一个项目信息同步与公开的dez", icon: "flag" },
  { type: 4, title: "兴趣类", typeName: "兴趣", desc: "和同事一起讨论和分享体育，音乐和生活的事情", icon: "emoji" },
];
/**
 * Not part of `boardTypes`: code that walks the list doesn't meet type 5 and has to add it.
 */
export const otherType: BoardType = { type: 5, typeName: "其他" };
