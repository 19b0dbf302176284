import { computed, shallowReactive, shallowRef } from "vue";
import type { ChangedTaskRow, TaskColumn, TaskShowData } from "@/common/contract/taskRecords";
import { useTaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import { getListShowData, HandleListData, operOf, type TaskChanges } from "@/renderer/pages/blackboard/tasks/taskTable";
import { useReading } from "@/renderer/pages/blackboard/tasks/useReading";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

export type TaskPlace = Readonly<Record<"boardId" | "listId" | "taskId", string>>;

/** One task. Another one is another owner, so that no value of this one is ever written into that. `listed`: as the list has it. */
export function useTask({ boardId, listId, taskId }: TaskPlace, listed: TaskShowData) {
  const request = useTaskRequest();
  const tellFailure = useFailureNote();
  const isDeleted = shallowRef(false);
  /** As the server had it last. */
  const known = shallowRef(listed);
  /** The list has no notes: before that, there may be some. */
  const isRead = shallowRef(false);
  let columns: readonly TaskColumn[] = [];

  const ask = async () =>
    HandleListData(await request("getbbtasks", { black_id: boardId, table_ids: [listId], row_ids: [taskId] }));
  const { hasFailed, load, change } = useReading(ask, ({ list, schemas }) => {
    columns = schemas;
    const [task] = getListShowData(list, schemas);
    isDeleted.value = !task;
    if (task) known.value = task;
    isRead.value = true;
  });

  /** What the member has changed and the server not confirmed yet. */
  const saving = shallowReactive(new Map<keyof TaskChanges, unknown>());
  const task = computed<TaskShowData>(() => ({ ...known.value, ...Object.fromEntries(saving) }));

  /** Changes arrive in the order in which they were made. */
  let last = Promise.resolve();
  /** Shows the new value at once, and the old one again when it is refused. Answers whether it is saved. */
  function save<Name extends keyof TaskChanges>(name: Name, value: TaskChanges[Name]): Promise<boolean> {
    saving.set(name, value);
    const isSaved = last.then(async () => {
      try {
        if (columns.length === 0) columns = (await ask()).schemas;
        const opers = [operOf(name, value, columns)];
        await request("modifybbtask", { black_id: boardId, row_id: taskId, table_id: listId, opers });
        known.value = { ...known.value, [name]: value };
        change();
        return true;
      } catch (error) {
        tellFailure(error);
        return false;
      } finally {
        if (saving.get(name) === value) saving.delete(name);
      }
    });
    last = isSaved.then(() => {});
    return isSaved;
  }

  /** As the server has them now, also after the task has gone from view. */
  async function fetchNotes(): Promise<TaskShowData["remarks"]> {
    const { list, schemas } = await ask();
    return getListShowData(list, schemas)[0]?.remarks;
  }

  /** A colleague's change, or the echo of one's own. */
  function takePush(row: ChangedTaskRow): void {
    if (row.id !== taskId) return;
    if (row.is_deleted) isDeleted.value = true;
    else void load();
  }

  async function remove(): Promise<void> {
    try {
      await request("delbbtask", { black_id: boardId, table_id: listId, row_ids: [taskId] });
      isDeleted.value = true;
    } catch (error) {
      tellFailure(error);
    }
  }

  return { task, isRead, isDeleted, hasFailed, load, save, fetchNotes, remove, takePush };
}
