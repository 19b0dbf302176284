/*
 * Answers the task requests from memory, for tests. Each request is noted, waits at the gate, and
 * is then either refused or answered by the function under its name; the answer to a change can
 * still be lost after the change was made. The functions returned beside `request` set the state
 * which later requests meet.
 */
import type { TaskCells, TaskOper, TaskRequests, TaskRow } from "@/common/contract/taskRecords";
import { BoardRefusal, type TaskRequest } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import { cellNames } from "@/renderer/pages/blackboard/tasks/taskTable";
import { tableOf } from "@/renderer/pages/blackboard/tasks/taskTable.fixture";

/** Keeps one task list, and what it was asked for. */
export function createTaskServer(tasks: readonly TaskCells[]) {
  const table = tableOf(tasks);
  const [{ id: listId } = { id: "" }] = table.schemas;
  // Found by id, since another table comes first. The row without cells is kept too.
  let rows: readonly TaskRow[] = table.table_datas.find(({ id }) => id === listId)!.rows;
  let refusals = 0;
  let isAnswerLost = false;
  let gate = Promise.resolve();
  const asked: unknown[] = [];

  // `JSON.stringify` throws on a bigint, and `operOf` makes one of a person's `vid`. It goes out
  // as text.
  const json = (value: unknown) => ({
    json_data: JSON.stringify(value, (_key, one: unknown) => (typeof one === "bigint" ? String(one) : one)),
  });
  // The field's name depends on the column, so whatever remains beside the column id is the value:
  // `{ column_id: "c0", text_value: "封样" }` gives "封样".
  const valueOf = ({ column_id: _column, ...value }: TaskOper): unknown => Object.values(value)[0];
  const write = (row: TaskRow, opers: readonly TaskOper[]): TaskRow => ({
    ...row,
    cell_values: { ...row.cell_values, ...Object.fromEntries(opers.map((oper) => [oper.column_id, valueOf(oper)])) },
  });

  const answers: { readonly [Cgi in keyof TaskRequests]: (...params: Parameters<TaskRequests[Cgi]>) => unknown } = {
    openbbtasklist: () =>
      json({ id: listId, desc: "试产阶段要收尾的事。", modifier: { name: "周雨桐" }, modify_time: 1_781_200_000 }),
    modifybbtasklist: ({ info }) =>
      json({ id: listId, desc: info.desc, modifier: { name: "林晨曦" }, modify_time: 1_781_300_000 }),
    // A deleted task is simply not among the rows, so asking for it by id gives an empty list, not
    // an error.
    getbbtasks: ({ row_ids: ids }) =>
      json({ ...table, table_datas: [{ id: listId, rows: ids ? rows.filter(({ id }) => ids.includes(id)) : rows }] }),
    createbbtask({ opers }) {
      // With two tasks there are three rows, counting the one without cells, so the next id is
      // "3".
      const row = write({ id: String(rows.length), cell_values: { [`c${cellNames.indexOf("creator")}`]: { vid: "1" } } }, opers);
      rows = [...rows, row];
      return json(row);
    },
    modifybbtask({ row_id: id, opers }) {
      rows = rows.map((row) => (row.id === id ? write(row, opers) : row));
      return {};
    },
    delbbtask({ row_ids: ids }) {
      rows = rows.filter(({ id }) => !ids.includes(id));
      return {};
    },
    createbbtaskdiscuss: () => ({ post_id: "77" }),
  };

  const request = (async (cgi: keyof TaskRequests, params: object) => {
    // Noted before the gate, so a request that is held or refused shows up in `changes` as well.
    asked.push([cgi, params]);
    await gate;
    // A refused request never reaches its answer, so the rows stay as they were. Readings use up
    // refusals, too.
    if (refusals > 0) {
      refusals--;
      throw new BoardRefusal({ head: { ret: -1 }, body: {} });
    }
    const answer = (answers[cgi] as (params: object) => unknown)(params);
    // The rows are changed by now, though the caller sees a failure that is no `BoardRefusal`. A
    // reading neither loses its answer nor uses up the loss.
    if (!isAnswerLost || cgi === "getbbtasks") return answer;
    isAnswerLost = false;
    throw new Error("no answer");
  }) as TaskRequest;

  return {
    request,
    /** What has been asked since the last look, but for readings. */
    changes: () => asked.splice(0).filter((one) => (one as [string])[0] !== "getbbtasks"),
    refuseNext: (count = 1) => void (refusals = count),
    /** Of the next change, which is carried out. */
    loseNextAnswer: () => void (isAnswerLost = true),
    /** Answers nothing until the returned function is called. */
    hold() {
      // The promise runs its callback at once, so `release` is already the real one when it is
      // returned.
      let release = (): void => {};
      gate = new Promise((done) => (release = done));
      return release;
    },
  };
}
