import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type {
  TaskCells,
  TaskColumn,
  TaskListTable,
  TaskOper,
  TaskPerson,
  TaskRow,
  TaskShowData,
} from "@/common/contract/taskRecords";
import type { TaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";

type Body = { readonly json_data?: string };
type TaskList = { readonly list: readonly TaskRow[]; readonly schemas: readonly TaskColumn[]; readonly listid: string };

/** Without a table there are no tasks. A text that is no table at all is a failure, and throws. */
export function HandleListData({ json_data }: Body): TaskList {
  const table = json_data ? (parseWithTextIds(json_data) as Partial<TaskListTable>) : {};
  const { id: listid = "", columns: schemas = [] } = table.schemas?.[0] ?? {};
  return { list: table.table_datas?.find(({ id }) => id === listid)?.rows ?? [], schemas, listid };
}

/** Members can name columns of their own like those of the system. */
const getIdBySchemasName = (name: keyof TaskCells, columns: readonly TaskColumn[]): string | undefined =>
  columns.find((column) => column.is_sys_field && column.name === name)?.id;

export const cellNames = [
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

/** What members change, by the names of the columns. */
export type TaskChanges = {
  readonly title: string;
  /** 0: none. */
  readonly deadline: number;
  readonly assignor: TaskPerson | null;
  /** "": none. */
  readonly priority: number | "";
  readonly tags: readonly string[];
  readonly status: 0 | 1;
  /** JSON text of the notes. */
  readonly remarks: string;
};

const valueFields = {
  title: "text_value",
  deadline: "date_value",
  assignor: "vid_value",
  priority: "priority_value",
  tags: "tag_values",
  status: "status_value",
  remarks: "remark_value",
} as const satisfies Readonly<Record<keyof TaskChanges, string>>;

export function operOf<Name extends keyof TaskChanges>(
  name: Name,
  value: TaskChanges[Name],
  columns: readonly TaskColumn[],
): TaskOper {
  const column_id = getIdBySchemasName(name, columns);
  if (column_id === undefined) throw new Error(`the task list has no column "${name}"`);
  return { column_id, [valueFields[name]]: isPerson(value) ? withDigits(value) : value } as TaskOper;
}

const isPerson = (value: unknown): value is TaskPerson => typeof value === "object" && value !== null && "vid" in value;
const withDigits = ({ vid, name, image_url }: TaskPerson): TaskPerson<bigint> => ({ vid: BigInt(vid), name, image_url });

/** Of a new task. What is empty has no cell. */
export const ObjToOpers = (
  { title, deadline }: Pick<TaskChanges, "title" | "deadline">,
  assignee: TaskPerson | undefined,
  columns: readonly TaskColumn[],
): readonly TaskOper[] => [
  ...(title ? [operOf("title", title, columns)] : []),
  ...(deadline ? [operOf("deadline", deadline, columns)] : []),
  ...(assignee ? [operOf("assignor", assignee, columns)] : []),
];

/** All tasks of a board, in the server's order. */
export async function loadTaskRows(request: TaskRequest, boardId: string): Promise<readonly TaskShowData[]> {
  const { list, schemas } = HandleListData(await request("getbbtasks", { black_id: boardId }));
  return getListShowData(list, schemas);
}

export const isOpen = ({ status }: TaskShowData): boolean => !status;
