import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { ChangedTaskRow } from "@/common/contract/taskRecords";
import type { BlackboardNotice } from "@/common/wire/boards";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/blackboard/useTaskPushes");
type Notice = Omit<BlackboardNotice, "type">;

/** What a push about the board's task list holds; nothing for other boards, or when it can't be read. */
export function readTaskPush<Content>(notice: Notice, boardId: string): Content | undefined {
  const json = notice["hxblackboardbroker.task_list"]?.json_data;
  if (!json || notice.blackid !== boardId) return undefined;
  try {
    return parseWithTextIds(json) as Content;
  } catch (error) {
    logger.error("※", error);
    return undefined;
  }
}

/** Tells the views of a task list what colleagues change. `hear` gets each change first. */
export function useTaskPushes(
  place: () => { readonly boardId: string; readonly listId: string },
  hear: (row: ChangedTaskRow) => void = () => {},
): void {
  const { $bus, taskEventBus } = useBoardWindow();
  $bus.on("TASKLIST_TASK_CHANGE", (notice) => {
    const { boardId, listId } = place();
    const row = readTaskPush<ChangedTaskRow>(notice, boardId);
    if (row?.table_id !== listId) return;
    hear(row);
    taskEventBus.emit("TASK_CHANGE", row);
  });
}

/** Reads anew what pushes may have missed. */
export function useCatchUp(load: () => unknown): void {
  const { $bus } = useBoardWindow();
  for (const moment of ["blackboard_ws_connected", "blackboard_status_online", "blackboard_win_show"] as const)
    $bus.on(moment, () => void load());
}
