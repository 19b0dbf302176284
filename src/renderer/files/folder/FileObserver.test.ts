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

const file = { id: "f", father_id: "new", ori_father_id: "old", file_type: 2 };
const notices = [
  { name: "a colleague's upload", type: 222, want: [["Upload", "new"]] },
  { name: "a move is news in both folders", type: 203, want: [["move", "old"], ["move", "new"]] }, // prettier-ignore
  { name: "a move that doesn't say where from", type: 203, file: { ori_father_id: "" }, want: [["move", "new"]] },
  { name: "the member's own", type: 202, self_op: "1", want: [] },
  { name: "the member's own of a document", type: 202, self_op: "1", file: { file_type: 20 }, want: [["rename", "new"]] },
  { name: "what the member has brought back", type: 205, self_op: "1", want: [["Recovery", "new"]] },
  { name: "of a space", type: 199, want: [] },
  { name: "of a kind that is not known", type: 206, want: [] },
];
test.each(notices)("a notice: $name", ({ type, self_op = "0", file: more, want }) => {
  const { bridge, heard } = observe();
  const msg_detail = JSON.stringify({ type, room_id: "s", msg_detail: { msg_file: { ...file, ...more } } });
  bridge.emit("receiveNoticeInfo", "s", 0, { self_op, msg_detail });
  expect(heard.map((change) => [change.type, change.file.dirId])).toEqual(want);
});

test("a notice that can't be read is none; the drive folder tells of new names", () => {
  const { bridge, sse, heard } = observe();
  for (const msg_detail of ["{", "null", '{"type":201}']) bridge.emit("receiveNoticeInfo", "s", 0, { msg_detail });
  const names = { oldName: "a", newName: "b" };
  const place = { spaceId: "s", dirId: "d", fileId: "f" };
  sse.emit("DRIVE_UPDATE", { type: "DRIVE_UPDATE_REANME", ...place, ...names });
  expect(heard).toEqual([{ type: "rename", from: "drive", file: place, change: names }]);
});
