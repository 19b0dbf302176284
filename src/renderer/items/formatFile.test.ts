/*
 * Checks what formatFile derives from a stored row rather than copies: the progress of a transfer,
 * and the rights with their inheritance.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { FileRow } from "@/common/contract/fileRow";
import { formatFile } from "@/renderer/items/formatFile";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";

// Each call works out the file's place, which asks for facts about the machine.
beforeEach(() => void vi.stubGlobal("desktop", createFakeBridge()));
/**
 * The cast lets a test give only the fields it is about; the rest stay undefined.
 */
const row = (fields: Partial<FileRow>) => ({ corpId: "8", roomName: "空间", relativePath: "", ...fields }) as FileRow;

// 50 of 100 gives 49.95, rounded to "50". Nothing done, or a size of zero, gives the number 0 and
// not a text.
test("how much of a transfer is done", () => {
  const progress = (syncByteCount: number, size: string) => formatFile(row({ syncByteCount, size })).progress;
  expect([progress(50, "100"), progress(100, "100"), progress(0, "100"), progress(5, "0")]).toEqual(["50", "100", 0, 0]);
});

const rights = [
  { name: "none", text: "", want: { shareAuth: {}, isHerit: true } },
  { name: "their own", text: '{"father_auth_info":{"inherit":false}}', want: { isHerit: false } },
  { name: "as old rows have them", text: '"{"internal_auth":1}"', want: { shareAuth: { internal_auth: 1 } } },
  {
    name: "with an id of 64 bits",
    text: '{"creater_vid":9223372036854775807}',
    want: { shareAuth: { creater_vid: "9223372036854775807" } },
  },
  { name: "broken", text: "{", want: { shareAuth: {}, isHerit: true } },
];
test.each(rights)("rights of a file: $name", ({ text, want }) =>
  expect(formatFile(row({ share_auth_raw_json: text }))).toMatchObject(want),
);
