/*
 * Checks where LettrioNotices sends each sort of notice, and how the server's word on offline
 * documents meets a choice made by hand. One instance and one offline state serve all the tests,
 * while the list of what was told is emptied before each. An entry joins the window and the
 * channel, so a comparison covers receiver, message and order at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LettrioNotices } from "@/main/faces/lettrio/LettrioNotices";
import { OfflineState } from "@/main/lib/OfflineState";
import { createEventCenter } from "@/main/lib/shellEvents";
import { SpaceNotices, readNotice } from "@/main/notices/SpaceNotices";

let told: string[];
const offlineState = new OfflineState();
/**
 * Keeps the channel and drops the payload, so these tests say nothing about what is sent along.
 */
const tell =
  (window: string) =>
  (...[channel]: readonly unknown[]): void =>
    void told.push(`${window} ${String(channel)}`);
const common = { corpId: () => "7", events: createEventCenter(), invoke: (async () => true) as never };
const documents = new LettrioNotices({
  ...common,
  tellMainWindow: tell("documents"),
  tellDrive: tell("drive"),
  offlineState,
  clearOfflineCache: () => tell("cache")("cleared"),
});

beforeEach(() => {
  vi.useFakeTimers();
  told = [];
});
afterEach(() => vi.useRealTimers());

/**
 * The detail is a JSON string inside the notice, because the handler parses it itself.
 */
const notice = (notify_type: number, type: number) => ({
  notify_type,
  corp_id: "7",
  room_id: "s",
  msg_detail: JSON.stringify({ type, msg_detail: { msg_file: { father_id: "f" } } }),
});

const kinds = [
  {
    name: "a colleague edits",
    sent: notice(2, 0),
    want: ["drive receiveLettrioNoticeInfo", "documents receiveLettrioNoticeInfo"],
  },
  { name: "a document has another place", sent: notice(0, 20006), want: ["documents docPathInDriveChange"] },
  { name: "the pins have changed", sent: notice(0, 20012), want: ["documents refreshHomeTopFile"] },
  { name: "there are other templates", sent: notice(0, 301), want: ["documents receiveNoticeInfo"] },
  { name: "the cache has to go", sent: notice(0, 3006), want: ["cache cleared"] },
  { name: "it is for the notification centre", sent: notice(20011, 0), want: [] },
];
// Nothing moves the fake clock here: what is expected has to be told before handle returns.
test.each(kinds)("windows hear when $name", ({ sent, want }) => {
  documents.handle(sent);
  expect(told).toEqual(want);
});

test("a burst in one space is told to both faces", async () => {
  const drive = new SpaceNotices({ ...common, appId: "drive", tellWindows: tell("drive") });
  const changed = notice(0, 201);
  drive.handle(readNotice(changed), JSON.parse(changed.msg_detail));
  documents.handle(changed);
  // Moves the fake clock by three seconds and lets waiting promises run, so that whatever the
  // burst handling puts off has happened.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(told).toEqual(["drive receiveNoticeInfo", "documents receiveNoticeInfo"]);
});

test("the server can end the time without a network, until somebody tries it out", () => {
  documents.handle(notice(0, 3005));
  expect(offlineState.docOfflineSwitchON).toBe(false);
  // The second argument marks a choice by hand; after it the same notice no longer switches the
  // state off.
  offlineState.updateSwitchOn(true, false);
  documents.handle(notice(0, 3005));
  expect(offlineState.docOfflineSwitchON).toBe(true);
});
