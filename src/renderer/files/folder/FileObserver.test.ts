/*
 * Feeds an observer through a fake bridge and a push channel that a test drives by hand, and
 * checks which changes it tells. Notices go in with their detail as JSON text, which the observer
 * parses itself; drive updates go in as objects. Both tests compare the whole list of what was
 * heard, so a change too many fails like one too few.
 */
import { expect, test } from "vitest";
import { FileObserver, type FileChange } from "@/renderer/files/folder/FileObserver";
import { createEventsCenter } from "@/renderer/platform/EventsCenter";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";
import { Sse } from "@/renderer/platform/Sse";

function observe() {
  const bridge = createFakeBridge();
  const sse = new Sse(async () => "", () => {}); // prettier-ignore
  const heard: FileChange[] = [];
  new FileObserver({ EventsCenter: createEventsCenter(bridge), Sse: sse }).on("filechange", (change) => heard.push(change));
  return { bridge, sse, heard };
}

const notices = [
  { name: "a removal is told at once", type: 204, want: [["delete", "d"]] },
  { name: "the member's own as well: it may be another machine's", type: 204, self_op: "1", want: [["delete", "d"]] },
  { name: "all else may be the first of many, and is left to the store", type: 202, want: [] },
  { name: "of a space", type: 199, want: [] },
];
test.each(notices)("a notice: $name", ({ type, self_op = "0", want }) => {
  const { bridge, heard } = observe();
  const msg_detail = JSON.stringify({ type, room_id: "s", msg_detail: { msg_file: { id: "f", father_id: "d" } } });
  bridge.emit("receiveNoticeInfo", "s", 0, { self_op, msg_detail });
  expect(heard.map((change) => [change.type, change.file.dirId])).toEqual(want);
});

test("a notice that can't be read is none; the drive folder tells of new names", () => {
  const { bridge, sse, heard } = observe();
  // Each text falls out at another step: "{" does not parse, "null" parses but holds no detail,
  // and the last has the type of a removal but names no file.
  for (const msg_detail of ["{", "null", '{"type":204}']) bridge.emit("receiveNoticeInfo", "s", 0, { msg_detail });
  const names = { oldName: "a", newName: "b" };
  const place = { spaceId: "s", dirId: "d", fileId: "f" };
  sse.emit("DRIVE_UPDATE", { type: "DRIVE_UPDATE_REANME", ...place, ...names });
  expect(heard).toEqual([{ type: "rename", from: "drive", file: place, change: names }]);
});
