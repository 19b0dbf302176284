/*
 * Checks how stored tasks become the list on view, and the texts and changes made of them. The
 * list cases take the whole path: the fixture's table becomes JSON, is parsed and turned into
 * tasks, then filtered and sorted by `updateList`. Row ids count from 1, so `want` names places in
 * `tasks`.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { TaskCells } from "@/common/contract/taskRecords";
import { updateList, type TaskConditions } from "@/renderer/pages/blackboard/tasks/taskOrder";
import { getListShowData, HandleListData, ObjToOpers } from "@/renderer/pages/blackboard/tasks/taskTable";
import { tableOf } from "@/renderer/pages/blackboard/tasks/taskTable.fixture";
import { getDelayText } from "@/renderer/pages/blackboard/tasks/taskUtil";

// A clock left faked would reach into the tests that follow.
afterEach(() => void vi.useRealTimers());

/**
 * Each case also carries the fixture's row without cells and its second "title" column, so taking
 * either for the system's own would spoil the result.
 */
const read = (tasks: readonly TaskCells[]) => {
  const { list, schemas } = HandleListData({ json_data: JSON.stringify(tableOf(tasks)) });
  return getListShowData(list, schemas);
};
/**
 * A text with a time but no zone is read as local time, as the weeks are counted. Deadlines are in
 * seconds.
 */
const seconds = (date: string): number => new Date(date).getTime() / 1000;

test("a board without a table has no tasks, and one that can't be read is a failure", () => {
  expect(HandleListData({})).toEqual({ list: [], schemas: [], listid: "" });
  expect(() => HandleListData({ json_data: "<html>" })).toThrow();
});

test("a new task says nothing of what is empty, and names a bot with all its digits", () => {
  const { columns } = tableOf([]).schemas[0]!;
  // This id is above 2 to the power of 53 and odd, so a plain number can't hold it. Only text
  // turned into a bigint keeps the last digit.
  const bot = { vid: "10977524091715585", name: "构建", image_url: "" };
  expect(ObjToOpers({ title: "封样", deadline: 0 }, bot, columns)).toEqual([
    { column_id: "c0", text_value: "封样" },
    { column_id: "c3", vid_value: { ...bot, vid: 10977524091715585n } },
  ]);
});

/**
 * `vid` may be a number or text, and the filters compare it as text.
 */
const person = (vid: number | string, name = "") => ({ vid, name, image_url: "" });
const none = { key1: "", key2: "" };
/**
 * Equal tasks keep their order: of the priorities 2, "", 4, 2 the third comes first, then the
 * first and the fourth. A missing deadline sorts last, but a missing creation time counts as
 * newest.
 */
const cases: ReadonlyArray<Partial<TaskConditions> & { name: string; tasks: TaskCells[]; want: string[] }> = [
  { name: "earliest deadline first", sort: 1, tasks: [{ deadline: 300 }, {}, { deadline: "100" }], want: ["3", "1", "2"] },
  {
    name: "names by how they are read, nobody last",
    sort: 2,
    tasks: [{}, { assignor: person(1, "赵") }, { assignor: person(2, "安") }],
    want: ["3", "2", "1"],
  },
  { name: "urgent first", sort: 3, tasks: [{ priority: 2 }, { priority: "" }, { priority: 4 }, { priority: 2 }], want: ["3", "1", "4", "2"] }, // prettier-ignore
  { name: "urgent last", sort: 4, tasks: [{ priority: 2 }, {}, { priority: 4 }], want: ["2", "1", "3"] },
  { name: "newest first", sort: 6, tasks: [{ create_time: 5 }, {}, { create_time: 9 }], want: ["2", "3", "1"] },
  {
    name: "one's own",
    filter: { key1: "1", key2: "1" },
    tasks: [{ creator: person(123) }, { creator: person("456") }, {}],
    want: ["1"],
  },
  {
    name: "without a priority",
    filter: { key1: "2", key2: "5" },
    tasks: [{ priority: 0 }, { priority: 1 }, {}],
    want: ["1", "3"],
  },
  {
    name: "due this week, not in that week of another year",
    filter: { key1: "3", key2: "1" },
    tasks: ["2026-12-27", "2026-12-28", "2027-01-03", "2027-01-04", "2025-12-31"].map((day) => ({
      deadline: seconds(`${day}T12:00`),
    })),
    want: ["2", "3"],
  },
  {
    name: "due next week, over the turn of the year",
    filter: { key1: "3", key2: "2" },
    tasks: [{ deadline: seconds("2027-01-04T00:00") }, { deadline: seconds("2027-01-11T00:00") }, {}],
    want: ["1"],
  },
  { name: "done ones", complete: 3, tasks: [{ status: 1 }, { status: 0 }, {}], want: ["1"] },
  { name: "open ones", complete: 2, tasks: [{ status: 1 }, { status: 0 }, {}], want: ["2", "3"] },
];
test.each(cases)("the list shows $name", ({ sort = "", filter = none, complete = 1, tasks, want }) => {
  // A Wednesday whose week runs over the turn of the year. Of the days due this week, the second
  // and third are its Monday and Sunday, and the first and fourth lie just outside. The clock must
  // be set before `updateList`, which asks for the present day.
  vi.useFakeTimers({ now: new Date("2026-12-30T10:00") });
  expect(updateList(read(tasks), { sort, filter, complete }, "123").map(({ rowid }) => rowid)).toEqual(want);
});

// One minute before midnight is a day late at eight in the morning, though only about eight hours
// have passed; an hour earlier on the same day is not.
test("a task is late from the day after its deadline on", () => {
  const translate = (text: string, { n }: { n?: number } = {}) => text.replace("{n}", String(n));
  const late = (deadline: string) =>
    getDelayText(new Date("2026-03-30T08:00").getTime(), new Date(deadline).getTime(), { translate } as never);
  expect([late("2026-03-30T07:00"), late("2026-03-29T23:59")]).toEqual(["", " ( 已延误1天 ) "]);
});
