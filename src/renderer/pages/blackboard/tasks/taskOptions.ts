/*
 * Tables of the choices in the task lists, each a number with its label. The numbers carry the
 * meaning: `updateList` in taskOrder.ts sorts and filters by them, while the order of the entries
 * plays no part there. Renumbering one would therefore change what a kept choice does.
 */
import type { MenuItem } from "@/renderer/components/overlay/menuItems";

// What can be chosen in task lists. The keys are stored with each member's list.

type Option = { readonly key: number; readonly value: string };

/**
 * `sortData` has a branch for each key from 1 to 6. A key without one leaves the list unsorted.
 */
export const sortOptions: readonly Option[] = [
  { key: 1, value: "截止时间" },
  { key: 2, value: "处理人" },
  { key: 3, value: "优先级高在前" },
  { key: 4, value: "优先级低在前" },
  { key: 5, value: "标题" },
  { key: 6, value: "创建时间" },
];

/** The key is a task's status and 2. */
export const completionOptions: readonly Option[] = [
  { key: 2, value: "未完成" },
  { key: 3, value: "已完成" },
  { key: 1, value: "所有任务" },
];

/** 1 to 4 are the priorities themselves. */
export const priorityFilterOptions: readonly Option[] = [
  { key: 5, value: "未分配优先级" },
  { key: 1, value: "低优先级" },
  { key: 2, value: "中优先级" },
  { key: 3, value: "高优先级" },
  { key: 4, value: "紧急优先级" },
];

export const priorityNames: readonly Option[] = [
  { key: 1, value: "低" },
  { key: 2, value: "中" },
  { key: 3, value: "高" },
  { key: 4, value: "紧急" },
];

/**
 * Option keys repeat between groups, so both keys are needed: "1 1" filters by creator, "3 1" by
 * this week's deadline.
 */
export const filterGroups: ReadonlyArray<Option & { readonly options: readonly Option[] }> = [
  {
    key: 1,
    value: "按人筛选",
    options: [
      { key: 1, value: "我创建的" },
      { key: 2, value: "我负责的" },
    ],
  },
  { key: 2, value: "优先级", options: priorityFilterOptions },
  {
    key: 3,
    value: "截止时间",
    options: [
      { key: 3, value: "未分配截止时间" },
      { key: 1, value: "本周截止" },
      { key: 2, value: "下周截止" },
    ],
  },
];

export const moreMenuOptions: readonly MenuItem[] = [
  { key: "copyLink", value: "复制链接" },
  { key: "delete", value: "删除" },
];
