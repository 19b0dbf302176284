import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Notice } from "@/common/constants/windowMessages";
import { createEventCenter } from "@/main/lib/shellEvents";
import { NimbraNotices } from "@/main/faces/nimbra/NimbraNotices";

const corpId = "1688850000000000001";
let told: Array<readonly [atMs: number, channel: string, ...args: unknown[]]>;
let calls: string[];
let handler: NimbraNotices;
const events = createEventCenter();

beforeEach(() => {
  vi.useFakeTimers();
  [told, calls] = [[], []];
  // Read after the fake timers are installed, so that the times told are measured on the same
  // clock and start at 0.
  const startMs = Date.now();
  handler = new NimbraNotices({
    corpId: () => corpId,
    events,
    invoke: async (method, ...args) => {
      // A call is kept as one line joined by commas, such as
      // "FileListFetcher.listFilesInDir,…,s,f,false,false,0,0,false", which lets tests filter by
      // prefix.
      calls.push([method, ...args].join());
      // Each space counts as listed except the one called "unfetched".
      return (method === "RoomManager.isFetchedRoom" ? args[0] !== "unfetched" : undefined) as never;
    },
    tellWindows: (...message) => void told.push([Date.now() - startMs, ...message]),
  });
});
afterEach(async () => {
  // Waiting notices are run out while the fake clock is still in place, so none is left over for
  // the next test.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
});

type Change = { type: number; space?: string; folder?: string; from?: string; id?: string; company?: string };
/**
 * The detail is JSON text inside the notice, so the handler has to parse it a second time.
 */
function notice({ type, space = "s", folder = "f", from, id = "a", company = corpId }: Change) {
  const file = { id, father_id: folder, ori_father_id: from };
  const detail = { type, msg_detail: { msg_file: file } };
  return { notify_type: "0", corp_id: company, room_id: space, new_num: 1, silent: false, msg_detail: JSON.stringify(detail) };
}
const idsTold = (): Array<[number, string]> =>
  told.map(([atMs, , , , sent]) => [
    atMs,
    (JSON.parse((sent as Notice).msg_detail) as { msg_detail: { msg_file: { id: string } } }).msg_detail.msg_file.id,
  ]);

// A folder is told after two quiet seconds. The move at 1.5 s makes g due at 3.5 s, while the
// notice at 3 s puts f off until 5 s. What is told for f is the first notice of its burst.
test("a burst in one folder is told once, and keeps nothing from those who look at another folder", async () => {
  handler.handle(notice({ type: 201, id: "first" }));
  await vi.advanceTimersByTimeAsync(1_500);
  handler.handle(notice({ type: 222, id: "second" }));
  handler.handle(notice({ type: 203, folder: "g", from: "f", id: "moved" }));
  await vi.advanceTimersByTimeAsync(1_500);
  handler.handle(notice({ type: 201, id: "third" }));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(idsTold()).toEqual([
    [3_500, "moved"],
    [5_000, "first"],
  ]);
  const listed = (folder: string) => `FileListFetcher.listFilesInDir,${corpId},s,${folder},false,false,0,0,false`;
  // The move names both g and its old folder f, the burst only f, hence three listings.
  expect(calls.filter((call) => call.startsWith("FileList"))).toEqual([listed("g"), listed("f"), listed("f")]);
});

test("changes that never cease are told after ten seconds, removals at once", async () => {
  // A notice each second never leaves two quiet seconds, so the limit of ten has to end the wait.
  // The uploads at 10 s and 11 s begin a new wait that would end at 13 s, after the loop has
  // stopped at 12 s.
  for (let atMs = 0; atMs < 12_000; atMs += 1_000) {
    handler.handle(notice({ type: 222, id: "upload" }));
    // The removal goes out at 5 s without taking the waiting upload along or restarting its wait.
    if (atMs === 5_000) handler.handle(notice({ type: 204, id: "removal" }));
    await vi.advanceTimersByTimeAsync(1_000);
  }
  expect(idsTold()).toEqual([
    [5_000, "removal"],
    [10_000, "upload"],
  ]);
});

test("what is known of one member's spaces does not count for the next one", async () => {
  // The first round asks, the second asks again after the sign-out, and the third uses the
  // remembered answer: two calls.
  for (const signsOut of [false, true, false]) {
    if (signsOut) events.emit("loginOut");
    handler.handle(notice({ type: 204 }));
    // Moves no time, but lets the pending promises settle before the next round.
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(calls.filter((call) => call.startsWith("RoomManager.isFetchedRoom"))).toHaveLength(2);
});

const silent = [
  { name: "of another company", change: { type: 101, company: "1688850000000000002" } },
  { name: "without a folder", change: { type: 210, folder: "" } },
  { name: "in a space that was never listed", change: { type: 201, space: "unfetched" } },
];
test.each(silent)("a change $name reaches no window", async ({ change }) => {
  handler.handle(notice(change));
  // Longer than both the quiet time and the limit of ten seconds, so a notice that was merely
  // delayed would show up.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told).toEqual([]);
});

const direct = [
  { type: 101, channel: "receiveNoticeInfo" },
  { type: 205, channel: "receiveNoticeInfo" },
  { type: 301, channel: "receiveNoticeInfo" },
  { type: 20003, channel: "changeDocDefaultPathHandler" },
  { type: 20004, channel: "receiveRecentNoticeInfo" },
  { type: 20005, channel: "receiveAuthFlagChange" },
  { type: 20009, channel: "refreshSpaceListIncrement" },
];
test.each(direct)("type $type goes to $channel at once", async ({ type, channel }) => {
  // The space was never listed and the clock does not move: these types must neither wait nor
  // depend on that lookup.
  handler.handle(notice({ type, space: "unfetched" }));
  expect(told.map(([, name]) => name)).toEqual([channel]);
});

test("the maker's wish for logs goes to nobody else, and what is no notice does no harm", async () => {
  const wishes: unknown[] = [];
  events.on("uploadLogFile", (wish) => void wishes.push(wish));
  const msg_detail = JSON.stringify({ type: 19999, url: "https://logs", report_log_day: 3, report_db: true });
  handler.handle({ notify_type: 0, msg_detail });
  // The event also carries the fields as they were received, hence only a partial comparison.
  expect(wishes).toEqual([expect.objectContaining({ url: "https://logs", reportLogDay: 3, isNeedReportDb: true })]);
  // No fields at all, broken JSON, and a number where the file's details should be: none may
  // throw.
  for (const odd of [
    {},
    { notify_type: 0, msg_detail: "[" },
    { notify_type: 0, corp_id: corpId, msg_detail: '{"type":201,"msg_detail":7}' },
  ])
    handler.handle(odd);
  await vi.advanceTimersByTimeAsync(20_000);
  // Covers the wish for logs as well, since the record has been filling since the start of the
  // test.
  expect(told).toEqual([]);
});
