import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import { FileItemBuilder } from "@/node/service/fs/FileItemBuilder";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

const folder = mkdtempSync(join(tmpdir(), "nb-transfers-"));
let member: TestMember;
let spaceId: string;

beforeAll(async () => {
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.colleague, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(async () => {
  await member.close();
  rmSync(folder, { recursive: true });
});

const rowOf = async (fileId: string): Promise<FileItem> => {
  await member.lists.request.fetch(spaceId, spaceId);
  return (await member.tables.files.getFileItemByRemoteFileId(fileId))!;
};

/** Completes when the missions have ended, and fails with the first that fails. */
function ended(ids: readonly number[]): Promise<void> {
  const left = new Set(ids);
  return new Promise((done, fail) => {
    const undos = [
      member.MissionManager.on(MSG_MISSION.COMPLETE, (missions) => {
        for (const { fileItemId } of missions) left.delete(fileItemId);
        if (left.size === 0) end(done);
      }),
      member.MissionManager.on(MSG_MISSION.ERROR, (_mission, error) => end(() => fail(error))),
    ];
    const end = (act: () => void): void => {
      for (const undo of undos) undo();
      act();
    };
  });
}

async function transfer(ids: readonly number[], syncType: number): Promise<void> {
  const added = await member.MissionManager.add(ids, { syncType }, "Client");
  const end = ended(added);
  await member.MissionManager.start(added, "Client");
  await end;
}

async function newUpload(path: string): Promise<number> {
  const { tables, signIn } = member;
  const room = await tables.rooms.getRoomByRoomId(spaceId);
  const row = await new FileItemBuilder(signIn, tables).createUploadFileItem(path, room!);
  await tables.files.save(row, "test");
  return row.local_id!;
}

test("a file goes up and comes down byte for byte", async () => {
  const plain = randomBytes(3_000_000);
  const path = join(folder, "报告.pdf");
  writeFileSync(path, plain);
  const id = await newUpload(path);
  await transfer([id], 1);
  const { files } = member.tables;
  const row = (await files.getFileItemById(id))!;
  expect(row).toMatchObject({ name: "报告.pdf", versionState: VersionState.Synced_UpToDate, baseStoreId: row.store_id });
  expect(await member.control.contentOf(row.file_id)).toMatchObject({ sizeBytes: plain.length });
  expect(readFileSync(path).equals(plain)).toBe(true);
  expect(readFileSync(join(member.folder, row.indexedDriveRoomName, row.diskPath)).equals(plain)).toBe(true);

  const theirs = randomBytes(2_000_000);
  const down = await rowOf(await member.control.putFile(member.colleague, spaceId, "theirs.bin", theirs));
  await transfer([down.local_id!], 0);
  const kept = (await files.getFileItemById(down.local_id!))!;
  expect(readFileSync(join(member.folder, kept.indexedDriveRoomName, kept.diskPath)).equals(theirs)).toBe(true);
});
