/*
 * Builds the task windows of the gallery on made-up tasks. `listOf` shows the bare list, and
 * `pageOf` shows a whole page together with the board window it belongs to. Both make a task
 * server during setup and provide its request function, through which the components below get
 * their tasks.
 */
import { defineComponent, h, provide, type Component } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import type { TaskCells } from "@/common/contract/taskRecords";
import { boardWindowKey, createBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { taskRequestKey } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import TaskPage from "@/renderer/pages/blackboard/tasks/TaskPage.vue";
import TasklistPage from "@/renderer/pages/blackboard/tasks/TasklistPage.vue";
import TaskList from "@/renderer/pages/blackboard/tasks/TaskList.vue";
import { createTaskServer } from "@/renderer/pages/blackboard/tasks/taskServer.fixture";
import { usePlatform } from "@/renderer/platform/platform";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/**
 * In whole seconds, counted from when this module is loaded. A negative number lies in the past:
 * `inDays(-2)` is 172,800 s ago, which makes the first task overdue.
 */
const inDays = (days: number): number => Math.floor(Date.now() / 1000) + days * 86_400;
const person = (vid: string, name: string) => ({ vid, name, image_url: "" });
/**
 * The entries thin out towards the end: the last has only a title, so missing deadlines, assignors
 * and tags are covered too.
 */
const tasks = [
  {
    title: "密封圈换用硬度 55 的批次，完成 50 台验证",
    deadline: inDays(-2),
    assignor: person("1", "高明哲"),
    priority: 4,
    tags: ["结构"],
  },
  {
    title: "充电触点治具返修后复测",
    deadline: inDays(1),
    assignor: person("2", "刘国栋"),
    priority: 3,
    tags: ["结构", "供应商"],
  },
  {
    title: "Prüfplan Akku-Modul mit TÜV abstimmen",
    deadline: inDays(3),
    assignor: person("3", "Anna Müller"),
    priority: 3,
    tags: ["认证"],
  },
  {
    title: longName,
    deadline: inDays(7),
    assignor: person("4", longName),
    priority: 2,
    tags: ["包装", "成本", "供应商", longName],
  },
  { title: "量产日期确认会", deadline: inDays(13), assignor: person("5", "周雨桐") },
  { title: "售后手册补充更换密封圈的步骤", status: 1, priority: 1, tags: ["手册"] },
  { title: "试产剩余物料盘点" },
] as const;

const surface = { style: "display: flex; height: 100%; background: var(--nb_surface)" };

const listOf = (tasks: readonly TaskCells[]) =>
  defineComponent(() => {
    // Runs once for each mount, so each window starts from its own server. `provide` works only
    // during setup. The parameter hides the module's `tasks`, which lets "task-list-empty" pass an
    // empty list.
    provide(taskRequestKey, createTaskServer(tasks).request);
    return () => h("main", surface, [h(TaskList, { blackid: "7", listid: "3", MYVID: "1" })]);
  });

/** A page of the board window, which has read its list. */
const pageOf = (page: Component, props: object, name: string) =>
  defineComponent(() => {
    const server = createTaskServer(tasks);
    const boardWindow = createBoardWindow(usePlatform(), () => {});
    const board = { blackboard_id: "7", name, follow_vids: { vids: ["1"] } } as Partial<BlackboardInfo> as BlackboardInfo;
    // Both commits come before the first render, so the page finds the member and the board in the
    // store at once.
    boardWindow.store.commit("setWHOAMI", "1");
    boardWindow.store.commit("setTempBlackboard", board);
    provide(taskRequestKey, server.request);
    provide(boardWindowKey, boardWindow);
    // `props` is spread last and may replace the ids.
    return () => h("main", surface, [h(page, { id: "7", listid: "3", ...props })]);
  });

/**
 * "task-gone" asks for task 99, though the list holds seven.
 */
export const taskWindows = {
  "task-list": listOf(tasks),
  "task-list-empty": listOf([]),
  "task-list-page": pageOf(TasklistPage, {}, "手持终端 3.0 试产"),
  task: pageOf(TaskPage, { taskid: "2" }, "手持终端 3.0 试产"),
  "task-empty": pageOf(TaskPage, { taskid: "7" }, longName),
  "task-long": pageOf(TaskPage, { taskid: "4" }, longName),
  "task-gone": pageOf(TaskPage, { taskid: "99" }, "手持终端 3.0 试产"),
};
