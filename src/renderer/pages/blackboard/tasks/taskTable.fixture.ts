import type { TaskCells, TaskListTable } from "@/common/contract/taskRecords";
import { cellNames } from "@/renderer/pages/blackboard/tasks/taskTable";

/** A list as the board server stores it, with a column of the members' own that is called like one of the system's. */
export const tableOf = (tasks: readonly TaskCells[], listId = "3"): TaskListTable => ({
  schemas: [
    {
      id: listId,
      columns: [
        { id: "c99", name: "title", is_sys_field: false },
        ...cellNames.map((name, at) => ({ id: `c${at}`, name, is_sys_field: true })),
      ],
    },
  ],
  table_datas: [
    { id: "other", rows: [] },
    {
      id: listId,
      rows: [
        { id: "no task" },
        ...tasks.map((cells, row) => ({
          id: String(row + 1),
          cell_values: Object.fromEntries(cellNames.flatMap((name, at) => (name in cells ? [[`c${at}`, cells[name]]] : []))),
        })),
      ],
    },
  ],
});
