/*
 * Runs the file searches against real test tables filled once with a fixed list of entries, and
 * compares ids, order and totals. The tests share one set of tables and one fetcher, so they
 * depend on their order: the first saves the recycle bin and the document spaces that the later
 * ones need. Searches without a space fail until that bin is there. The last test swaps the store
 * for one that also records SQLite's query plans, then puts the real one back.
 */
import type { Params, SQLiteHelper } from "@quorvane/nm-db";
import { afterAll, beforeAll, expect, test } from "vitest";
import { SpaceType } from "@/common/wire/spaces";
import { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { SearchFileListFetcher } from "@/node/service/search/SearchFileListFetcher";

let tables: TestTables;
let search: SearchFileListFetcher;

/**
 * Whole seconds, the unit of the fetcher's limit: for 2 days it gives now minus 172,800.
 */
const secondsAgo = (days: number): number => Math.floor(Date.now() / 1000) - days * 24 * 60 * 60;
const saveSpace = (space_id: string, type: number): Promise<void> =>
  tables.rooms.save(Object.assign(new RoomItem(), { space_id, corpId: "c", type }));

/** The last changed first, as a search lists them. */
const entries = [
  fileItem("f/"),
  fileItem("f/Plan 50%", { creater_vid: "8" }),
  fileItem("f/deep/"),
  fileItem("f/deep/plan 500", { creater_vid: "8" }),
  fileItem("f1/"),
  fileItem("f1/a_b/c", { name: "a_b/c" }),
  fileItem("f1/a1b"),
  fileItem("plan of another space", { space_id: "t" }),
  fileItem("Ko\u0308ln", { space_id: "t" }),
  fileItem("plan deleted", { file_status: 2 }),
  fileItem("plan thrown away", { space_id: "bin" }),
  fileItem("plan of another company", { corpId: "other" }),
  // Online documents: the first is placed in a space as well.
  fileItem("sheet", { file_type: 21, doc_id: "1", space_id: "created" }),
  fileItem("sheet placed", { file_type: 23, doc_id: "1" }),
  fileItem("sheet alone", { file_type: 21, doc_id: "2", space_id: "opened" }),
  fileItem("sheet to fill in", { file_type: 31 }),
];

// The fetcher keeps a reference to these tables, so spaces saved later and the store swapped in
// the last test reach it without a new instance.
beforeAll(async () => {
  tables = await openTestTables();
  search = new SearchFileListFetcher({ tables, corpId: "c" });
  // The place in the list sets the time of change: entry 0 gets 1000, entry 3 gets 997. A new
  // entry put in the middle therefore also moves the expected order of the results.
  await tables.files.save(
    entries.map((entry, n) => Object.assign(entry, { mtime: 1000 - n })),
    "test",
  );
});
afterAll(() => tables.close());

const idsOf = ({ pageData }: Awaited<ReturnType<typeof search.searchFilesByFilename>>): string[] =>
  pageData.map(({ file_id }) => file_id);

// Has to run first: it expects a store without a bin, and leaves behind the one that later
// searches over the whole company look up.
test("the company can't be searched before its recycle bin is known", async () => {
  await expect(search.searchFilesByFilename({ text: "plan" })).rejects.toThrow("recycle bin");
  await saveSpace("bin", SpaceType.spaceRecycle);
  // With no document spaces saved yet, second entries can't be told apart, so "sheet" is still
  // listed beside "sheet placed".
  expect(idsOf(await search.searchFilesByFilename({ text: "sheet" }))).toContain("sheet");
  // They may come later.
  await saveSpace("created", SpaceType.spaceDocCreate);
  // With the second space there are two, which is what the fetcher waits for. From now on "sheet"
  // drops out by default, as "sheet placed" has the same doc_id "1"; "sheet alone" stays because
  // no other entry has doc_id "2".
  await saveSpace("opened", SpaceType.spaceDocOpen);
});

/**
 * The ids expected are the last part of each path, so "f1/a_b/c" is found as "c" though its name
 * is "a_b/c". Taken as a pattern, "0%" would also match "plan 500"; the case proves that the sign
 * is matched literally.
 */
const byName = [
  { name: "letter case", query: { text: "pLAN" }, found: ["Plan 50%", "plan 500", "plan of another space"] },
  { name: "accents in another form", query: { text: "k\u00f6l" }, found: ["Ko\u0308ln"] },
  { name: "signs of patterns as they are", query: { text: "0%" }, found: ["Plan 50%"] },
  { name: "all of them", query: { text: "_b/" }, found: ["c"] },
  { name: "a space", query: { text: "plan", roomId: "t" }, found: ["plan of another space"] },
  {
    name: "a folder, not its neighbour",
    query: { text: "", roomId: "s", folderId: "f" },
    found: ["Plan 50%", "deep", "plan 500"],
  },
  { name: "a folder that is not known", query: { text: "", roomId: "s", folderId: "gone" }, found: [] },
  { name: "documents, each once", query: { text: "sheet" }, found: ["sheet placed", "sheet alone", "sheet to fill in"] },
  {
    name: "documents, every entry",
    query: { text: "sheet", filterLettrioSpace: false },
    found: ["sheet", "sheet placed", "sheet alone", "sheet to fill in"],
  },
  {
    name: "what can be previewed",
    query: { text: "e", isFromPreview: true },
    found: ["plan of another space", "sheet to fill in"],
  },
];
test.each(byName)("by name: $name", async ({ query, found }) => {
  const answer = await search.searchFilesByFilename(query);
  // No page is asked for here, so the total has to equal the number of ids listed.
  expect([idsOf(answer), answer.totalCount]).toEqual([found, found.length]);
});

test("what a colleague has made, in all spaces or below a folder", async () => {
  expect(idsOf(await search.searchFilesByCreateVid({ vid: "8" }))).toEqual(["Plan 50%", "plan 500"]);
  // "Plan 50%" has the same creator but lies in "f", above "deep", so narrowing to the folder
  // drops it.
  expect(idsOf(await search.searchFilesByCreateVid({ vid: "8", roomId: "s", folderId: "deep" }))).toEqual(["plan 500"]);
});

// The uses saved here stay in the shared tables, so a later test that checks order would see these
// files moved to the front.
test("what the member has used in the last days comes first, each file once, and pages fit together", async () => {
  const use = (file_id: string, days: number): RecentFileItem => {
    const row = entries.find((entry) => entry.file_id === file_id)!;
    return RecentFileItem.setup("c", Object.assign(row, { oper_time: secondsAgo(days) }));
  };
  // "plan 500" is used twice and must still appear once. "c" was used 40 days ago, outside the 30
  // days that bring a file to the front.
  await tables.recentFiles.addRecentFileItems([use("plan 500", 3), use("a1b", 2), use("plan 500", 1), use("c", 40)]);
  const inSpace = { text: "", roomId: "s" };
  const all = await search.searchFilesByFilename(inSpace);
  // The two recent files come by last use, 1 day before 2 days. Then the rest begins with "f",
  // which has the newest mtime.
  expect(idsOf(all).slice(0, 3)).toEqual(["plan 500", "a1b", "f"]);
  // Three pages of 4 reach 12 rows at most, so the space must not grow beyond that or the
  // comparison with the full list fails.
  const pages = [0, 4, 8].map((offset) => search.searchFilesByFilename({ ...inSpace, offset, pageSize: 4 }));
  const answers = await Promise.all(pages);
  expect(answers.flatMap(idsOf)).toEqual(idsOf(all));
  // The total counts the whole result, whichever page is asked for.
  expect(answers.map(({ totalCount }) => totalCount)).toEqual(pages.map(() => all.totalCount));

  // This list has no 30-day limit, so "c" is in it. Its order follows the mtimes 997, 995 and 994,
  // not the times of use.
  expect(idsOf(await search.searchForRecentFileItemByText({ text: "" }))).toEqual(["plan 500", "c", "a1b"]);
  expect(await search.searchForRecentFileItemByText({ text: "", offset: 1, pageSize: 1 })).toMatchObject({
    totalCount: 3,
    pageData: [{ file_id: "c" }],
  });
  // "Plan 50%" is by the same creator but was not used, so it is missing here.
  expect(idsOf(await search.searchForRecentFileItemByCreatorVid({ vid: "8" }))).toEqual(["plan 500"]);
});

test("no search reads rows that it does not show: in a large store they lie all over the file", async () => {
  const { store } = tables;
  const plans: string[] = [];
  const explain = async (sql: string, params: Params): Promise<void> =>
    void plans.push(...(await store.query(`explain query plan ${sql}`, params)).map(({ detail }) => String(detail)));
  // The real store is the prototype, so its other methods keep working. Both overrides call the
  // real store directly; going through tables.store would explain the explaining statement again
  // without end.
  tables.store = Object.assign(Object.create(store) as SQLiteHelper, {
    query: (sql: string, params: Params) => explain(sql, params).then(() => store.query(sql, params)),
    queryOne: (sql: string, params: Params) => explain(sql, params).then(() => store.queryOne(sql, params)),
  });
  await search.searchFilesByFilename({ text: "plan", pageSize: 50 });
  await search.searchFilesByFilename({ text: "plan", roomId: "s", pageSize: 50 });
  await search.searchFilesByCreateVid({ vid: "8", pageSize: 50 });
  tables.store = store;
  const scans = plans.filter((plan) => plan.startsWith("SCAN File"));
  // A covering index answers a scan without reading table rows. A condition or sort on a column
  // outside File_search changes these plan lines and fails here, as does an extra scan: the three
  // searches make six together.
  expect(scans).toEqual(Array.from({ length: 6 }, () => "SCAN File USING COVERING INDEX File_search"));
});
