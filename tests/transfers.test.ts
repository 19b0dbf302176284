import { randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { invokeFrom, serviceOf, startForTest } from "./nimbra";

test("a download whose local service is killed shows as failed and goes on after a retry", async (context) => {
  const { control, profile, mainWindow: page } = await startForTest(context);
  const [vid = ""] = (await control.members()).map((member) => member.vid);
  const spaceId = await control.addSpace(vid, "下载");
  const plain = randomBytes(30_000_000);
  const fileId = await control.putFile(vid, spaceId, "大文件.bin", plain);
  await invokeFrom(page, "RoomManager.getRoomListExceptTrashRoom", {}, false);
  const { body: listed } = await invokeFrom(
    page,
    "FileListFetcher.listFileInDirByOrderType",
    spaceId,
    spaceId,
    false,
    0,
    50,
    1,
    true,
  );
  const id = listed!.fileList.find(({ file_id }) => file_id === fileId)!.local_id!;
  const stateOf = async (): Promise<number | undefined> => {
    const { body } = await invokeFrom(page, "MissionManager.getMissions");
    return body?.find(({ fileItemId }) => fileItemId === id)?.transformSubState;
  };

  await control.misbehave({ peer: "storage", name: "download", nth: 4, misdeed: { kind: "silence" } });
  await invokeFrom(page, "MissionManager.add", id, {}, "Client");
  await invokeFrom(page, "MissionManager.start", id, "Client");
  await expect.poll(async () => (await control.requests({ peer: "storage" })).length, { timeout: 10_000 }).toBeGreaterThan(4);
  process.kill(await serviceOf(profile), "SIGKILL");
  await control.behave();
  await expect.poll(stateOf, { timeout: 20_000 }).toBe(TransformSubState.DownloadFail);

  await invokeFrom(page, "MissionManager.start", id, "Client");
  await expect.poll(stateOf, { timeout: 20_000 }).toBe(TransformSubState.DownloadSuccess);
  const drive = join(profile, "NimbraLocal");
  const found = existsSync(drive) ? readdirSync(drive, { recursive: true }).map(String) : [];
  const path = found.find((name) => name.endsWith("大文件.bin") && !name.includes(".Temp"));
  expect(readFileSync(join(drive, path!)).equals(plain)).toBe(true);
});
