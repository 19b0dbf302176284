import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { startStandins, type Standins } from "../../../../standins";

test("when the server comes back from its own backup, what was sent since goes up again, and nothing here is lost", async () => {
  const profile = mkdtempSync(join(tmpdir(), "nb-returned-"));
  const [served, backup] = [join(profile, "standins"), join(profile, "backup")];
  const folder = join(profile, "drive", "Acme", "资料");
  let [standins, member]: [Standins?, TestMember?] = [];
  const stop = async (): Promise<void> => {
    await member?.end();
    await standins?.close();
  };
  const start = async (): Promise<TestMember> => {
    standins = await startStandins({ profile });
    return (member = await openMemberAt(profile, standins, shortTimes));
  };
  onTestFinished(() => stop().then(() => rmSync(profile, { recursive: true })));
  const write = (path: string, text: string): void => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  const work = async (client: TestMember): Promise<void> => {
    await client.RoomManager.getRoomListExceptTrashRoom({}, false);
    await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), { timeout: 50_000 });
    await client.drive.start();
    await settle(client);
  };

  let client = await start();
  const spaceId = await client.control.addSpace(client.colleague, "资料");
  await work(client);
  for (const path of ["same", "edited", "renamed", "plans/inner"]) write(path, "old");
  await settle(client);
  await stop();
  cpSync(served, backup, { recursive: true });

  client = await start();
  await work(client);
  write("edited", "newer");
  write("new", "new file");
  write("reports/today", "new, too");
  renameSync(join(folder, "renamed"), join(folder, "reports/renamed"));
  await settle(client);
  await client.FileListFetcher.listFilesInDir(client.corpId, spaceId, spaceId);
  await stop();
  rmSync(served, { recursive: true });
  renameSync(backup, served);

  client = await start();
  await work(client);
  const all = { same: 3, edited: 5, renamed: 3, new: 8, plans: -1, "plans/inner": 3, reports: -1, "reports/today": 8 };
  expect(await servedIn(client, spaceId)).toEqual(all);
  const here = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((path) => basename(path) !== ".Nimbra");
  expect(new Set(here)).toEqual(new Set(Object.keys(all)));
  expect(readFileSync(join(folder, "edited"), "utf8")).toBe("newer");
});
