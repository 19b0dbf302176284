import { computed, shallowReactive, shallowRef, watch } from "vue";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { TaskColumn, TaskPerson, TaskRow } from "@/common/contract/taskRecords";
import { useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import { updateList, type TaskConditions } from "@/renderer/pages/blackboard/tasks/taskOrder";
import {
  columnOf,
  getListShowData,
  HandleListData,
  isOpen,
  ObjToOpers,
  type TaskShowData,
} from "@/renderer/pages/blackboard/tasks/taskTable";
import { Logger } from "@/renderer/platform/Logger";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useRetries } from "@/renderer/platform/useRetries";

export type NewTask = { readonly title: string; readonly deadline: number; readonly assignee: TaskPerson | undefined };

export const openTasks = 2;
const usualConditions: TaskConditions = { sort: "", filter: { key1: "", key2: "" }, complete: openTasks };
const logger = new Logger("renderer/blackboard/useTaskList");

/** The tasks of one board: what the server has, and which of it the member wants to see. */
export function useTaskList(boardId: string, listId: string, ownId: string) {
  const request = useTaskRequest();
  const tellFailure = useFailureNote();
  /** In the server's order; nothing until they have been read. */
  const tasks = shallowRef<readonly TaskShowData[]>();
  const hasFailed = shallowRef(false);
  let columns: readonly TaskColumn[] = [];

  let isReading = false;
  let isOutdated = false;
  let ownChanges = 0;

  /** One reading at a time: changes that come in quick succession are read together. */
  async function load(): Promise<void> {
    isOutdated = true;
    if (isReading) return;
    isReading = true;
    while (isOutdated) {
      isOutdated = false;
      await read();
    }
    isReading = false;
  }

  async function read(): Promise<void> {
    const known = ownChanges;
    try {
      const { list, schemas } = HandleListData(await request("getbbtasks", { black_id: boardId }));
      hasFailed.value = false;
      if (known !== ownChanges) return; // older than what the member has done since
      columns = schemas;
      tasks.value = getListShowData(list, schemas);
    } catch (error) {
      logger.error("getbbtasks", error);
      hasFailed.value = true;
    }
  }
  void load();
  useRetries(() => hasFailed.value, load);

  /** What the server has agreed to stands there at once, whatever becomes of the next reading. */
  function takeOver(change: (list: readonly TaskShowData[]) => readonly TaskShowData[]): void {
    ownChanges++;
    tasks.value = change(tasks.value ?? []);
    void load();
  }

  /** Tasks that are being marked, as they will be. */
  const marking = shallowReactive(new Map<string, 0 | 1>());

  async function toggleStatus(task: TaskShowData): Promise<void> {
    const { rowid } = task;
    if (marking.has(rowid)) return;
    const status = isOpen(task) ? 1 : 0;
    marking.set(rowid, status);
    try {
      const opers = [{ column_id: columnOf("status", columns), status_value: status } as const];
      await request("modifybbtask", { black_id: boardId, row_id: rowid, table_id: listId, opers });
      takeOver((list) => list.map((one) => (one.rowid === rowid ? { ...one, status } : one)));
    } catch (error) {
      tellFailure(error);
    } finally {
      marking.delete(rowid);
    }
  }

  /** Answers the id of the new task, or nothing when there is none, which the member has been told. */
  async function create({ title, deadline, assignee }: NewTask): Promise<string | undefined> {
    let made: string;
    try {
      const opers = ObjToOpers({ title, deadline }, assignee, columns);
      made = (await request("createbbtask", { black_id: boardId, table_id: listId, opers })).json_data;
    } catch (error) {
      tellFailure(error);
      return undefined;
    }
    const row = readNewRow(made);
    takeOver((list) => [...list, ...getListShowData(row ? [row] : [], columns)]);
    return row?.id ?? "";
  }

  // ---- what the member wants to see

  const storageKey = `$${listId}_condi_${ownId}`;
  const conditions = shallowRef(readConditions(storageKey));
  watch(conditions, (wanted) => localStorage.setItem(storageKey, JSON.stringify(wanted)));
  const shown = computed(() => updateList(tasks.value ?? [], conditions.value, ownId));

  return { tasks, shown, hasFailed, conditions, marking, load, toggleStatus, create };
}

/** The task is there, even if its answer can't be read: nobody should make it twice. */
function readNewRow(json: string): TaskRow | undefined {
  try {
    return parseWithTextIds(json) as TaskRow;
  } catch (error) {
    logger.error("createbbtask", error);
    return undefined;
  }
}

function readConditions(key: string): TaskConditions {
  try {
    return { ...usualConditions, ...(JSON.parse(localStorage.getItem(key) ?? "{}") as Partial<TaskConditions>) };
  } catch {
    return usualConditions;
  }
}
