import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/FileItem";
import { fileItem, openTestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import { openTestDisk } from "@/node/service/fs/disk.fixture";

test("uploads whose files have moved with their folder begin again from there; others go on", async () => {
  const tables = await openTestTables();
  const disk = openTestDisk(() => tables.member.driveRoot);
  const elsewhere = join(tables.folder, "elsewhere.txt");
  writeFileSync(elsewhere, "x");
  const upload = (name: string, uploadFilePath: string) =>
    fileItem(`f/${name}`, {
      file_id: "",
      file_type: uploadPlaceholderType,
      relativeIds: "f!",
      transformSubState: TransformSubState.Uploading,
      uploadFilePath,
    });
  const [folder, moved, other] = [fileItem("f/"), upload("moved", "/old/moved"), upload("other", elsewhere)];
  await tables.files.save([folder, moved, other], "test");
  const path = disk.localPath(moved);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "x");
  const missions = { add: vi.fn(async (ids) => ids as number[]), start: vi.fn(async () => {}) };
  await new UploadRestarter(tables.files, disk, missions).restartUploadMission(folder);
  expect(missions.start.mock.calls).toEqual([[[moved.local_id], "DriveIndexer"]]);
  expect((await tables.files.getFileItemById(moved.local_id!))?.uploadFilePath).toBe(path);
  await tables.close();
});
