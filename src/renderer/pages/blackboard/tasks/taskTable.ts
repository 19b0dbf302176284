import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { TaskCells, TaskColumn, TaskListTable, TaskOper, TaskPerson, TaskRow } from "@/common/contract/taskRecords";
import type { TaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";

/** A task as the views have it. */
export type TaskShowData = TaskCells & { readonly rowid: string };

type Body = { readonly json_data?: string };
type TaskList = { readonly list: readonly TaskRow[]; readonly schemas: readonly TaskColumn[]; readonly listid: string };

/** Without a table there are no tasks. A text that is no table at all is a failure, and throws. */
export function HandleListData({ json_data }: Body): TaskList {
  const table = json_data ? (parseWithTextIds(json_data) as Partial<TaskListTable>) : {};
  const { id: listid = "", columns: schemas = [] } = table.schemas?.[0] ?? {};
  return { list: table.table_datas?.find(({ id }) => id === listid)?.rows ?? [], schemas, listid };
}

export function HandleDetailData(
  body: Body,
  rowId: string,
): { readonly detail: TaskRow | undefined; readonly schemas: readonly TaskColumn[] } {
  const { list, schemas } = HandleListData(body);
  return { detail: list.find(({ id }) => id === rowId), schemas };
}

/** Members can name columns of their own like those of the system. */
export const getIdBySchemasName = (name: keyof TaskCells, columns: readonly TaskColumn[]): string | undefined =>
  columns.find((column) => column.is_sys_field && column.name === name)?.id;

const cellNames = [
  "title",
  "deadline",
  "status",
  "assignor",
  "discuss_post_id",
  "tags",
  "priority",
  "creator",
  "create_time",
  "remarks",
] as const satisfies ReadonlyArray<keyof TaskCells>;

/** Rows without cells are no tasks. */
export function getListShowData(rows: readonly TaskRow[], columns: readonly TaskColumn[]): readonly TaskShowData[] {
  const ids = cellNames.flatMap((name) => {
    const id = getIdBySchemasName(name, columns);
    return id === undefined ? [] : [[name, id] as const];
  });
  return rows.flatMap(({ id: rowid, cell_values: cells }) =>
    cells ? [{ ...(Object.fromEntries(ids.map(([name, id]) => [name, cells[id]])) as TaskCells), rowid }] : [],
  );
}

/** Of a new task. What is empty has no cell. */
export function ObjToOpers(
  { title, deadline }: { readonly title: string; readonly deadline: number },
  assignee: TaskPerson | undefined,
  columns: readonly TaskColumn[],
): readonly TaskOper[] {
  return [
    ...(title ? [{ column_id: columnOf("title", columns), text_value: title }] : []),
    ...(deadline ? [{ column_id: columnOf("deadline", columns), date_value: deadline }] : []),
    ...(assignee ? [{ column_id: columnOf("assignor", columns), vid_value: withDigits(assignee) }] : []),
  ];
}

/** Of a cell that is to be changed. */
export function columnOf(name: keyof TaskCells, columns: readonly TaskColumn[]): string {
  const id = getIdBySchemasName(name, columns);
  if (id === undefined) throw new Error(`the task list has no column "${name}"`);
  return id;
}

export const withDigits = ({ vid, name, image_url }: TaskPerson): TaskPerson<bigint> => ({ vid: BigInt(vid), name, image_url });

/** All tasks of a board, in the server's order. */
export async function loadTaskRows(request: TaskRequest, boardId: string): Promise<readonly TaskShowData[]> {
  const { list, schemas } = HandleListData(await request("getbbtasks", { black_id: boardId }));
  return getListShowData(list, schemas);
}

export const isOpen = ({ status }: TaskShowData): boolean => !status;
