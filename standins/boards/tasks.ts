/*
 * Keeps the task list of a board: one list with tasks, whose values are stored by column name and
 * travel by column id. A change arrives as JSON for one column, is checked against the kind of
 * value that fits, and ends in the task's cells; describing a task goes the other way. Handlers
 * fetch the board with the needed right, check that the list asked for is the board's, and call
 * the exported functions, which work on the list in place and then tell the members. Those
 * functions check no rights themselves and need a board whose list exists.
 */
import type { ChangedTaskRow, TaskCells, TaskColumn, TaskListInfo, TaskListTable, TaskOper } from "@/common/contract/taskRecords";
import { bigIntSafeJsonParse } from "@/common/bigIntSafeJson";
import { PostFlag } from "@/common/contract/boardRecords";
import { boardPath } from "@/common/wire/boards";
import { DriveResult } from "@/common/wire/results";
import { refuse } from "../company/refusal";
import { withBareIds } from "../drive/bareIds";
import { done, memberEndpoint, type Endpoints } from "../drive/endpoint";
import { notUnderstood } from "../drive/form";
import type { Board } from "./Boards";
import { textContent } from "./content";
import { ownBoard, readableBoard, vidOf, vidsOf, type BoardCompany } from "./rights";
import { addPost, announcePost, createReply, type BoardWorld } from "./writePosts";

/** Members are ids here, and notes what the client has sent. */
export type Task = {
  readonly id: string;
  readonly creator: string;
  readonly createdAtS: number;
  /**
   * Holds filled columns only; writeCell removes a column instead of storing an empty value. The
   * assignor is an id as text, without a name.
   */
  readonly cells: Map<WrittenColumn, unknown>;
  /**
   * Empty until a discussion begins. It may name a post that has been deleted since, which
   * discussTask checks for.
   */
  discussPostId: string;
};

export type TaskList = {
  readonly id: string;
  description: string;
  describedBy: string;
  describedAtS: number;
  readonly tasks: Task[];
};

/** Columns that members write, each with the one field of a change that fits it. */
const valueFields = {
  title: "text_value",
  deadline: "date_value",
  status: "status_value",
  assignor: "vid_value",
  tags: "tag_values",
  priority: "priority_value",
  remarks: "remark_value",
} as const;
export type WrittenColumn = keyof typeof valueFields;

/**
 * Ids follow from the position: title is 101, deadline 102, and on to remarks 107, creator 108,
 * create_time 109 and discuss_post_id 110. A column put in between would shift the ids after it,
 * which clients use in their changes. There are two columns called title, hence the tests of
 * is_sys_field below.
 */
const columns: readonly TaskColumn[] = [
  // The members' own, called like one of the system's.
  { id: "100", name: "title", is_sys_field: false },
  ...[...Object.keys(valueFields), "creator", "create_time", "discuss_post_id"].map((name, at) => ({
    id: String(101 + at),
    name,
    is_sys_field: true,
  })),
];
const columnIdOf = (name: string): string => columns.find((column) => column.is_sys_field && column.name === name)?.id ?? "";

/**
 * Only makes the list; the caller puts it on the board and decides whether to announce it.
 */
export const newTaskList = ({ boards }: BoardCompany, board: Board): TaskList => ({
  id: boards.newId(),
  description: "",
  describedBy: board.creator,
  describedAtS: Math.floor(Date.now() / 1000),
  tasks: [],
});

const nowS = (): number => Math.floor(Date.now() / 1000);

function writeCell(task: Task, name: WrittenColumn, value: unknown): void {
  // Zero counts as empty like null, "" and an empty array, so a status of 0 removes the cell.
  // False does not.
  const isEmpty = value === null || value === "" || value === 0 || (Array.isArray(value) && value.length === 0);
  if (isEmpty) task.cells.delete(name);
  else task.cells.set(name, value);
}

/**
 * Checks and writes one change. {"column_id":"101","text_value":"Plan"} finds the column title,
 * whose field is text_value, and sets that cell to Plan.
 */
function applyChange({ company }: BoardCompany, task: Task, json: string): void {
  const change = bigIntSafeJsonParse(json) as TaskOper & Readonly<Record<string, unknown>>;
  const { column_id: id, ...values } = change;
  // The cast promises more than the search gives: the name may be undefined for an unknown id, or
  // one like creator. Neither has an entry in valueFields, so the next line refuses both.
  const name = columns.find((column) => column.is_sys_field && column.id === id)?.name as WrittenColumn;
  const field = valueFields[name] ?? refuse(notUnderstood, `column ${id} is not to be written`);
  // The joined keys equal the field only when it is the one value sent. With text_value and
  // date_value together the join is "text_value,date_value", and the change is refused.
  if (Object.keys(values).join() !== field) refuse(notUnderstood, `the value of "${name}" is a ${field}`);
  const value = change[field];
  if (name === "title" && (typeof value !== "string" || value.length > 255))
    refuse(notUnderstood, "a title has 255 signs at most");
  // A null assignor takes the short way and clears the cell; any other has to be a member first.
  if (name !== "assignor" || value === null) return writeCell(task, name, value);
  // Just the id is kept. The name that came with it is dropped and looked up again whenever the
  // task is described, so it follows a change of name.
  const vid = String((value as { readonly vid: unknown }).vid);
  // The digits are tested first because BigInt throws a SyntaxError on other text, which would not
  // be a refusal.
  if (!/^\d+$/.test(vid) || !company.member(BigInt(vid))) refuse(notUnderstood, `nobody has the id ${vid}`);
  writeCell(task, name, vid);
}

/** The changes that give a task these values, as a client sends them. Of `assignor` only the id is wanted. */
export const writeChanges = (cells: Readonly<Partial<Record<WrittenColumn, unknown>>>): string[] =>
  (Object.entries(cells) as Array<[WrittenColumn, unknown]>).map(([name, value]) =>
    JSON.stringify({
      column_id: columnIdOf(name),
      [valueFields[name]]: name === "assignor" && value !== null ? { vid: value, name: "", image_url: "" } : value,
    }),
  );

/**
 * Notes are stored as the text that arrived and parsed only on the way out; what is no JSON goes
 * out unchanged.
 */
const readNotes = (sent: string): unknown => {
  try {
    return JSON.parse(sent);
  } catch {
    return sent; // written before there was more than text
  }
};

/** Notes are large: the whole list comes without them. */
function describeTask(
  { company }: BoardCompany,
  task: Task,
  hasNotes: boolean,
): { id: string; cell_values: Record<string, unknown> } {
  const person = (vid: string) => ({ vid: BigInt(vid), name: company.nameOf(BigInt(vid)), image_url: "" });
  // The order matters: the later keys replace those from the cells. The assignor's id becomes a
  // person, and remarks turn undefined when no notes are wanted, even though the cell is filled.
  const cells = {
    ...Object.fromEntries(task.cells),
    ...(task.cells.has("assignor") && { assignor: person(String(task.cells.get("assignor"))) }),
    remarks: hasNotes && task.cells.has("remarks") ? readNotes(String(task.cells.get("remarks"))) : undefined,
    creator: person(task.creator),
    create_time: task.createdAtS,
    ...(task.discussPostId && { discuss_post_id: task.discussPostId }),
  } satisfies { readonly [Name in keyof TaskCells]: unknown };
  // Names become ids of the system's columns, so the title leaves as 101 and not as 100.
  return {
    id: task.id,
    cell_values: Object.fromEntries(Object.entries(cells).map(([name, value]) => [columnIdOf(name), value])),
  };
}

const describeList = ({ company }: BoardCompany, list: TaskList): TaskListInfo => ({
  id: list.id,
  desc: list.description,
  modifier: { name: company.nameOf(BigInt(list.describedBy)) },
  modify_time: list.describedAtS,
});

/**
 * Reaches everybody in the board. The record travels as JSON within the notice, so it has to be
 * complete at the time of the call.
 */
function announce(world: BoardWorld, board: Board, type: 10 | 11 | 12, record: object, by: string): void {
  const notice = { type, blackid: board.id, "hxblackboardbroker.task_list": { json_data: withBareIds(record) } };
  world.boardNotices.announce(world.company, vidsOf(world, board), notice, by);
}

function announceTask(world: BoardWorld, board: Board, task: Task, by: string, isDeleted = false): void {
  // Sends the whole row with its notes, whichever column has changed. A deleted task is described
  // once more, with a mark, so the caller has to hold on to it after removal.
  const row = { ...describeTask(world, task, true), table_id: listOf(board).id, ...(isDeleted && { is_deleted: true }) };
  announce(world, board, 11, row satisfies ChangedTaskRow, by);
}

/**
 * Without an id any list of the board fits, and with one it has to match. When the board has no
 * list, both cases are refused.
 */
const listOf = ({ taskList }: Board, id = taskList?.id): TaskList =>
  taskList && taskList.id === id ? taskList : refuse(DriveResult.noSuchFile, "the board has no such list");

const taskOf = (board: Board, id: string): Task =>
  listOf(board).tasks.find((task) => task.id === id) ?? refuse(DriveResult.noSuchFile, `no task ${id}`);

/** `changes` as they are sent. */
export function createTask(world: BoardWorld, board: Board, by: string, changes: readonly string[]): Task {
  // Not part of the list until every change has passed and a title is there, so a refusal on the
  // way leaves no half-made task.
  const task: Task = { id: world.boards.newId(), creator: by, createdAtS: nowS(), cells: new Map(), discussPostId: "" };
  for (const change of changes) applyChange(world, task, change);
  if (!task.cells.has("title")) refuse(notUnderstood, "a task has a title");
  listOf(board).tasks.push(task);
  announceTask(world, board, task, by);
  return task;
}

export function changeTask(world: BoardWorld, board: Board, by: string, id: string, changes: readonly string[]): void {
  const task = taskOf(board, id);
  // The draft has a Map of its own. Changes are tried on it, and if one is refused the task is as
  // it was.
  const changed = { ...task, cells: new Map(task.cells) };
  for (const change of changes) applyChange(world, changed, change); // all of them or none
  // Goes over all writable columns, not just the changed ones. A column that the draft has lost
  // comes in as "" and is deleted by writeCell, which is how clearing a value reaches the task.
  for (const name of Object.keys(valueFields) as WrittenColumn[]) writeCell(task, name, changed.cells.get(name) ?? "");
  announceTask(world, board, task, by);
}

export function deleteTask(world: BoardWorld, board: Board, by: string, id: string): void {
  const task = taskOf(board, id);
  const { tasks } = listOf(board);
  // taskOf has refused unknown ids already, so indexOf finds the task and never gives -1, which
  // would cut off the last one.
  tasks.splice(tasks.indexOf(task), 1);
  announceTask(world, board, task, by, true);
}

/** A discussion is a post of the board. When two begin it at once, the second one answers the first. */
export function discussTask(world: BoardWorld, board: Board, by: string, id: string, text: string): string {
  const task = taskOf(board, id);
  const written = { creator: by, content: textContent(text) };
  // A deleted post no longer counts as the discussion: a new post is begun then, and its id
  // replaces the old one.
  const known = board.posts.find((post) => post.id === task.discussPostId && post.flag !== PostFlag.DELETE_FLAG);
  if (known) {
    createReply(world, { boardId: board.id, postId: known.id }, written, false);
    // The id of the post and not of the reply, so the caller gets the place of the discussion in
    // both cases.
    return known.id;
  }
  const post = addPost(world, board.posts, written);
  // Stored before any notice goes out, so that whoever reacts to one finds the task already tied
  // to its post.
  task.discussPostId = post.id;
  announcePost(world, board, post);
  // Two notices go out, one for the new post and this one for the task. It carries only ids, as no
  // cell has been written.
  const begun = { id: task.id, table_id: listOf(board).id, discuss_post_id: post.id } satisfies ChangedTaskRow;
  announce(world, board, 12, begun, by);
  return post.id;
}

const ofTask = { black_id: "text", table_id: "text", row_id: "text" } as const;
const listInfo = { info: { id: "text", black_id: "text", desc: "text" } } as const;

/** A board's task list: whoever reads the board sees it, its members change it. */
export function taskEndpoints(world: BoardWorld): Endpoints {
  const infoOf = (list: TaskList) => ({ json_data: withBareIds(describeList(world, list)) });
  const tableOf = (list: TaskList, tasks: readonly Task[], hasNotes: boolean): TaskListTable => ({
    schemas: [{ id: list.id, columns }],
    table_datas: [{ id: list.id, rows: tasks.map((task) => describeTask(world, task, hasNotes)) }],
  });
  return {
    [boardPath("openbbtasklist")]: memberEndpoint(listInfo, ({ info }, member) => {
      const vid = vidOf(member);
      const board = readableBoard(world, info?.black_id ?? "", vid);
      if (board.taskList) return infoOf(board.taskList);
      // Reading is enough to open a list that exists. Making one changes the board, so this
      // refuses those who are not members, and archived boards.
      ownBoard(world, board.id, vid);
      // Names the member who opens the list; newTaskList alone would name the creator of the
      // board.
      board.taskList = { ...newTaskList(world, board), describedBy: vid };
      announce(world, board, 10, describeList(world, board.taskList), vid);
      return infoOf(board.taskList);
    }),
    [boardPath("modifybbtasklist")]: memberEndpoint(listInfo, ({ info }, member) => {
      const board = ownBoard(world, info?.black_id ?? "", vidOf(member));
      // Refuses a list id that is not this board's before anything is overwritten.
      const list = listOf(board, info?.id);
      // Writes into the stored list, so its tasks stay. A request without desc empties the
      // description.
      Object.assign(list, { description: info?.desc ?? "", describedBy: vidOf(member), describedAtS: nowS() });
      announce(world, board, 10, describeList(world, list), vidOf(member));
      return infoOf(list);
    }),
    [boardPath("getbbtasks")]: memberEndpoint(
      { black_id: "text", table_ids: "list", row_ids: "list" },
      ({ black_id: id = "", table_ids: tables, row_ids: rows }, member) => {
        const { taskList: list } = readableBoard(world, id, vidOf(member));
        // No list, or a request for other lists, is answered with an empty object and not refused.
        if (!list || (tables.length > 0 && !tables.includes(list.id))) return {};
        // Naming rows is also what brings the notes: no row ids give every task without notes, row
        // id 7 gives that task with them. Unknown ids are just absent, and the order is that of
        // the list.
        const tasks = rows.length === 0 ? list.tasks : list.tasks.filter((task) => rows.includes(task.id));
        return { json_data: withBareIds(tableOf(list, tasks, rows.length > 0)) };
      },
    ),
    [boardPath("createbbtask")]: memberEndpoint(
      { black_id: "text", table_id: "text", opers: "list" },
      ({ black_id: id = "", table_id: table, opers }, member) => {
        const board = ownBoard(world, id, vidOf(member));
        // Called for its refusal: createTask takes whatever list the board has and would not
        // notice a different table_id.
        listOf(board, table);
        return { json_data: withBareIds(describeTask(world, createTask(world, board, vidOf(member), opers), true)) };
      },
    ),
    [boardPath("modifybbtask")]: memberEndpoint(
      { ...ofTask, opers: "list" },
      ({ black_id: id = "", table_id: table, row_id: row = "", opers }, member) => {
        const board = ownBoard(world, id, vidOf(member));
        listOf(board, table);
        return done(changeTask(world, board, vidOf(member), row, opers));
      },
    ),
    [boardPath("delbbtask")]: memberEndpoint(
      { black_id: "text", table_id: "text", row_ids: "list" },
      ({ black_id: id = "", table_id: table, row_ids: rows }, member) => {
        const board = ownBoard(world, id, vidOf(member));
        listOf(board, table);
        // Each row is deleted by itself and has its own notice.
        return done(rows.forEach((row) => deleteTask(world, board, vidOf(member), row)));
      },
    ),
    [boardPath("createbbtaskdiscuss")]: memberEndpoint(
      { ...ofTask, discuss_content: "text" },
      ({ black_id: id = "", table_id: table, row_id: row = "", discuss_content: text = "" }, member) => {
        const board = ownBoard(world, id, vidOf(member));
        listOf(board, table);
        // Stands before the call because discussTask takes any text; one of blanks alone would
        // otherwise become a post.
        if (text.trim() === "") refuse(notUnderstood, "a discussion begins with a text");
        return { post_id: discussTask(world, board, vidOf(member), row, text) };
      },
    ),
  };
}
