import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { servedIn, settle, shortTimes } from "@/node/service/drive/drive.fixture";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

let member: TestMember;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
});
afterEach(() => member.close());

const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};

test("a folder that the member has made where the server has one of that name is the same", async () => {
  const { control, colleague, drive } = member;
  const plans = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "theirs.txt", Buffer.from("theirs"), { folderId: plans });
  write("plans/mine.txt", "mine");
  await drive.start();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/mine.txt": 4, "plans/theirs.txt": 6 });
});
