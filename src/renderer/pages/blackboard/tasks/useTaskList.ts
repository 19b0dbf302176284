import { computed, shallowReactive, shallowRef, watch } from "vue";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { TaskColumn, TaskRow, TaskShowData } from "@/common/contract/taskRecords";
import { useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import type { NewTask } from "@/renderer/pages/blackboard/tasks/useNewTasks";
import { useReading } from "@/renderer/pages/blackboard/tasks/useReading";
import { updateList, type TaskConditions } from "@/renderer/pages/blackboard/tasks/taskOrder";
import {
  getListShowData,
  HandleListData,
  isOpen,
  loadTaskRows,
  ObjToOpers,
  operOf,
} from "@/renderer/pages/blackboard/tasks/taskTable";
import { Logger } from "@/renderer/platform/Logger";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

export const openTasks = 2;
const usualConditions: TaskConditions = { sort: "", filter: { key1: "", key2: "" }, complete: openTasks };
const logger = new Logger("renderer/blackboard/useTaskList");

/** The tasks of one board: what the server has, and which of it the member wants to see. */
export function useTaskList(boardId: string, listId: string, ownId: string) {
  const request = useTaskRequest();
  const tellFailure = useFailureNote();
  /** In the server's order; nothing until they have been read. */
  const tasks = shallowRef<readonly TaskShowData[]>();
  let columns: readonly TaskColumn[] = [];
  const { hasFailed, load, change } = useReading(
    async () => HandleListData(await request("getbbtasks", { black_id: boardId })),
    ({ list, schemas }) => {
      columns = schemas;
      tasks.value = getListShowData(list, schemas);
    },
  );

  /** What the server has agreed to stands there at once, whatever becomes of the next reading. */
  function takeOver(edit: (list: readonly TaskShowData[]) => readonly TaskShowData[]): void {
    tasks.value = edit(tasks.value ?? []);
    change();
  }

  /** Tasks that are being marked, as they will be. */
  const marking = shallowReactive(new Map<string, 0 | 1>());

  async function toggleStatus(task: TaskShowData): Promise<void> {
    const { rowid } = task;
    if (marking.has(rowid)) return;
    const status = isOpen(task) ? 1 : 0;
    marking.set(rowid, status);
    try {
      const opers = [operOf("status", status, columns)];
      await request("modifybbtask", { black_id: boardId, row_id: rowid, table_id: listId, opers });
      takeOver((list) => list.map((one) => (one.rowid === rowid ? { ...one, status } : one)));
    } catch (error) {
      tellFailure(error);
    } finally {
      marking.delete(rowid);
    }
  }

  /** Answers the id of the new task. */
  async function create({ title, deadline, assignee }: NewTask): Promise<string> {
    const opers = ObjToOpers({ title, deadline }, assignee, columns);
    const { json_data: made } = await request("createbbtask", { black_id: boardId, table_id: listId, opers });
    const row = readNewRow(made);
    // The push about it may have come first.
    takeOver((list) => [...list.filter(({ rowid }) => rowid !== row?.id), ...getListShowData(row ? [row] : [], columns)]);
    return row?.id ?? "";
  }

  const isOwn = ({ creator }: TaskShowData): boolean => String(creator?.vid) === ownId;
  const countOwn = (title: string, list = tasks.value ?? []): number =>
    list.filter((task) => task.title === title && isOwn(task)).length;
  async function readCount(title: string): Promise<number> {
    const list = await loadTaskRows(request, boardId);
    void load();
    return countOwn(title, list);
  }

  // ---- what the member wants to see

  const storageKey = `$${listId}_condi_${ownId}`;
  const conditions = shallowRef(readConditions(storageKey));
  watch(conditions, (wanted) => localStorage.setItem(storageKey, JSON.stringify(wanted)));
  const shown = computed(() => updateList(tasks.value ?? [], conditions.value, ownId));

  return { tasks, shown, hasFailed, conditions, marking, load, toggleStatus, create, countOwn, readCount };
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
