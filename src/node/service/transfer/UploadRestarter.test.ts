/*
 * Runs a restart against test tables and a test disk, with only the hand-over to the missions
 * faked. Three uploads in one folder each meet a different check of the restarter, and the outcome
 * is read from both the hand-over and the table.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/fileRules";
import { fileItem, openTestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import { DriveTree } from "@/node/service/copies/DriveTree";
import { openTestDisk } from "@/node/service/disk/disk.fixture";

test("uploads whose files have moved with their folder begin again from there, unless others send them already; others go on", async () => {
  const tables = await openTestTables();
  const disk = openTestDisk(() => tables.member.driveRoot);
  const elsewhere = join(tables.folder, "elsewhere.txt");
  writeFileSync(elsewhere, "x");
  const placeholder = (name: string, uploadFilePath: string) =>
    fileItem(`f/${name}`, {
      file_id: "",
      file_type: uploadPlaceholderType,
      relativeIds: "f!",
      transformSubState: TransformSubState.Uploading,
      uploadFilePath,
    });
  const [folder, moved, other] = [fileItem("f/"), placeholder("moved", "/old/moved"), placeholder("other", elsewhere)];
  const late = placeholder("late", "/old/late");
  // It reads from the very path where late would be looked for, so that path is already claimed.
  const quicker = Object.assign(placeholder("late", disk.localPath(late)), { relativeIds: "" });
  await tables.files.save([folder, moved, other, late, quicker], "test");
  const path = disk.localPath(moved);
  mkdirSync(dirname(path), { recursive: true });
  // Both files are there, so late can drop out only because of the claim, not for want of a file.
  for (const row of [moved, late]) writeFileSync(disk.localPath(row), "x");
  const upload = vi.fn(async (_rows: readonly FileItem[]) => {});
  await new UploadRestarter(tables.files, disk, new DriveTree(disk, tables.files), { upload }).restartUploadMission(folder);
  // The source of other still exists, so it is passed over before a new path is sought.
  expect(upload.mock.calls[0]?.[0].map(({ local_id }) => local_id)).toEqual([moved.local_id]);
  // Read from the table again, since the new path has to be stored and not just handed over.
  expect((await tables.files.getFileItemById(moved.local_id!))?.uploadFilePath).toBe(path);
  await tables.close();
});
