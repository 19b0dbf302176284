/*
 * Checks which failed uploads are started again, with real tables and a test disk but a plain
 * event emitter in place of the missions. Both uploads lie on disk and fail alike; they differ in
 * that a row of the server's already holds the place of the second. Only the first may be started.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/FileItem";
import { fileItem, openTestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { TransferRetries, type RetryParts } from "@/node/service/drive/TransferRetries";
import { openTestDisk } from "@/node/service/fs/disk.fixture";
import { DriveTree } from "@/node/service/fs/DriveTree";
import { MissionItem } from "@/node/service/transfer/MissionItem";

test("a failed upload goes on, but never with the server's file that has come to its place", async () => {
  const tables = await openTestTables();
  const { files, member } = tables;
  const disk = openTestDisk(() => member.driveRoot);
  const space = join(member.driveRoot, "Acme", "Space");
  mkdirSync(space, { recursive: true });
  disk.root.hold(await disk.root.identify());
  const uploads = ["mine.txt", "theirs.txt"].map((name) =>
    fileItem(name, {
      file_id: "",
      file_type: uploadPlaceholderType,
      transformSubState: TransformSubState.UploadFail,
      uploadFilePath: join(space, name),
    }),
  );
  for (const { uploadFilePath } of uploads) writeFileSync(uploadFilePath, "x");
  // The third row has the name of the second upload and a disk path, which makes it the server's
  // file at that place.
  await files.save([...uploads, fileItem("theirs.txt", { diskPath: "theirs.txt" })], "test");

  const news = new EventEmitter();
  const start = vi.fn(async () => {});
  const missions = { start, on: (name: string, hear: () => void) => (news.on(name, hear), () => news.off(name, hear)) };
  const restarter = { restartUploadMission: async () => {} };
  const parts = { files, disk, tree: new DriveTree(disk, files), missions, restarter, times: { retryMs: 1 } };
  const retries = new TransferRetries(parts as RetryParts);
  const stop = retries.listen();
  for (const upload of uploads) news.emit(MSG_MISSION.ERROR, new MissionItem(upload), { errorCode: 1 });
  await vi.waitFor(() => expect(start).toHaveBeenCalled());
  // The first start may come before the other retry is due. With a pause of 1 ms, 50 ms leave time
  // for a wrong start to show.
  await delay(50);
  // The expected list is as long as the calls made, so the first upload may start repeatedly, but
  // a single start of the other fails the test.
  expect(start.mock.calls).toEqual(Array.from(start.mock.calls, () => [uploads[0]!.local_id, "DriveManager"]));
  stop();
  await tables.close();
});
