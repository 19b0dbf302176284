import type { TaskShowData } from "@/common/contract/taskRecords";
import { zh2pinyin } from "@/renderer/utils/zh2pinyin";

/** Keys of `filterGroups` and of an option there, as text; empty ones for no filter. */
type TaskFilter = { readonly key1: string; readonly key2: string };
type Tasks = readonly TaskShowData[];

/** By a key of `sortOptions`; any other leaves the list as it is. */
function sortData(list: Tasks, key: number | ""): Tasks {
  if (key === 1) return ascending(list, ({ deadline }) => Number(deadline) || Infinity);
  if (key === 2) return pinyinSort(list, ({ assignor }) => assignor?.name);
  if (key === 3) return ascending(list, ({ priority }) => -(priority || 0));
  if (key === 4) return ascending(list, ({ priority }) => priority || 0);
  if (key === 5) return pinyinSort(list, ({ title }) => title);
  if (key === 6) return ascending(list, ({ create_time: time }) => -(Number(time) || Infinity));
  return list;
}

/** Without subtracting: two that lack a value are equal. */
const ascending = (list: Tasks, valueOf: (task: TaskShowData) => number): Tasks =>
  list.toSorted((one, other) => Number(valueOf(one) > valueOf(other)) - Number(valueOf(one) < valueOf(other)));

/** Those without a text come last. One of them would keep the others from being sorted. */
function pinyinSort(list: Tasks, textOf: (task: TaskShowData) => string | undefined): Tasks {
  const named = list.flatMap((task) => {
    const text = textOf(task);
    return text ? [{ task, text }] : [];
  });
  return [...zh2pinyin.sort(named, { sortField: "text" }).map(({ task }) => task), ...list.filter((task) => !textOf(task))];
}

function filterData(list: Tasks, { key1, key2 }: TaskFilter, ownId: string): Tasks {
  const passes = filters[`${key1} ${key2}`] ?? (key1 === "2" && /^[1-4]$/.test(key2) ? hasPriority(key2) : undefined);
  return passes ? list.filter((task) => passes(task, ownId)) : list;
}

type Filter = (task: TaskShowData, ownId: string) => boolean;
const hasPriority =
  (key: string): Filter =>
  ({ priority }) =>
    String(priority) === key;
const isDueInWeek =
  (ahead: number): Filter =>
  ({ deadline }) =>
    Boolean(Number(deadline)) && weeksAhead(Number(deadline) * 1000) === ahead;

const filters: Readonly<Record<string, Filter>> = {
  "1 1": ({ creator }, ownId) => String(creator?.vid) === ownId,
  "1 2": ({ assignor }, ownId) => String(assignor?.vid) === ownId,
  "2 5": ({ priority }) => !priority,
  "3 1": isDueInWeek(0),
  "3 2": isDueInWeek(1),
  "3 3": ({ deadline }) => !Number(deadline),
};

/** From this week to that of the time. Days on which clocks are changed are longer or shorter. */
function weeksAhead(timeMs: number): number {
  return Math.round((mondayOf(new Date(timeMs)) - mondayOf(new Date())) / (7 * 86_400_000));
}
const mondayOf = (day: Date): number =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate() - ((day.getDay() + 6) % 7)).getTime();

/** By a key of `completionOptions`; any other keeps all. */
function filterByStatus(list: Tasks, key: string): Tasks {
  if (key === "2") return list.filter(({ status }) => !status);
  if (key === "3") return list.filter(({ status }) => status === 1);
  return list;
}

export type TaskConditions = { readonly filter: TaskFilter; readonly sort: number | ""; readonly complete: number };

/** What the member wants to see of the list. */
export const updateList = (list: Tasks, { filter, sort, complete }: TaskConditions, ownId: string): Tasks =>
  sortData(filterData(filterByStatus(list, String(complete)), filter, ownId), sort);
