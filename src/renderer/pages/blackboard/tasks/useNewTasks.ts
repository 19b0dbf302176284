import { computed, shallowRef, watch } from "vue";
import { BoardRefusal } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import type { Assignee } from "@/renderer/pages/blackboard/tasks/usePickAssignee";
import { useTypedField } from "@/renderer/pages/blackboard/tasks/useTypedField";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

export type NewTask = { readonly title: string; readonly deadline: number; readonly assignee: Assignee | undefined };

/** `countBefore`: it may be there already. So many tasks of that title the member had made before. */
type LeavingTask = NewTask & { readonly id: number; readonly countBefore?: number | undefined };

/** What the list does for its new tasks. */
export type TaskRoad = {
  /** Fails when there is none, or when nobody can tell. */
  readonly create: (task: NewTask) => Promise<void>;
  /** How many tasks of that title the member has made, as far as is known here. */
  readonly countOwn: (title: string) => number;
  /** The same, as the server has them now. */
  readonly readCount: (title: string) => Promise<number>;
};

/** The task that is being typed for a list, and those that have left the field and are not made yet. */
export function useNewTasks(listId: string, { create, countOwn, readCount }: TaskRoad) {
  const tellFailure = useFailureNote();
  const { text: title, leaving, isSending, write } = useTypedField<LeavingTask>(`new/${listId}`);
  const deadline = shallowRef(0);
  const assignee = shallowRef<Assignee>();

  const drop = ({ id }: LeavingTask): void => void (leaving.value = leaving.value.filter((one) => one.id !== id));
  const note = (task: LeavingTask, countBefore?: number): void =>
    void (leaving.value = leaving.value.map((one) => (one.id === task.id ? { ...one, countBefore } : one)));

  const isMore = (count: number, { countBefore = Infinity }: LeavingTask): boolean => count > countBefore;
  /** Another reading of the list may show that it is there. */
  const arrived = computed(() => (isSending.value ? undefined : leaving.value.find((one) => isMore(countOwn(one.title), one))));
  watch(arrived, (task) => task && drop(task), { immediate: true });

  /** Answers whether the next one may follow. */
  async function make(task: LeavingTask): Promise<boolean> {
    try {
      // Tasks have no token by which the server would know one that comes again: it is looked for first.
      const isThere = task.countBefore !== undefined && isMore(await readCount(task.title), task);
      if (!isThere) {
        note(task, task.countBefore ?? countOwn(task.title));
        await write();
        await create(task);
      }
      drop(task);
      return true;
    } catch (error) {
      tellFailure(error);
      if (!(error instanceof BoardRefusal)) return false;
      note(task);
      return true;
    }
  }

  /** One after the other. */
  async function sendLeaving(): Promise<void> {
    if (isSending.value) return;
    isSending.value = true;
    const tried = new Set<LeavingTask["id"]>();
    const findNext = (): LeavingTask | undefined => leaving.value.find(({ id }) => !tried.has(id));
    for (let next = findNext(); next; next = findNext()) {
      tried.add(next.id);
      if (!(await make(next))) break;
    }
    isSending.value = false;
  }

  return {
    title,
    deadline,
    assignee,
    leaving,
    isSending,
    sendLeaving,
    /** What is typed leaves its field, and the next one begins. */
    release(): void {
      const task = { id: Math.random(), title: title.value, deadline: deadline.value, assignee: assignee.value };
      leaving.value = [...leaving.value, task];
      title.value = "";
      deadline.value = 0;
      assignee.value = undefined;
    },
    /** Before what has been typed since. */
    takeBack(task: LeavingTask): void {
      drop(task);
      title.value = [task.title, title.value].filter(Boolean).join(" ");
      deadline.value ||= task.deadline;
      assignee.value ??= task.assignee;
    },
  };
}
