/*
 * Checks the order of events from a comparison of two spaces. A real drive first syncs one file in
 * each, then stops, and files are written while it is down. A separate DriveComparison, with
 * callbacks that do nothing, then reads the same tables and disk.
 */
import { existsSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { DriveComparison } from "@/node/service/sync/DriveComparison";
import { DriveThreads } from "@/node/service/sync/DriveThreads";
import { settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openTestMember } from "@/node/service/member.fixture";

test("what has changed in any space comes before what is new in others", async () => {
  const member = await openTestMember({ times: shortTimes });
  const threads = new DriveThreads();
  onTestFinished(() => threads.stop().then(() => member.close()));
  const { control, colleague, corpId, drive, folder, local, tables } = member;
  const spaces = ["资料", "计划"];
  for (const name of spaces) await control.addSpace(colleague, name);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitUntil(() => spaces.every((name) => existsSync(join(folder, name))));
  for (const name of spaces) writeFileSync(join(folder, name, "known"), "one");
  await drive.start();
  await settle(member);
  // Stopped first, or the running drive could take up the writes below before the comparison sees
  // them.
  await drive.stop();

  // "edited" is longer than "one", so the size tells of the change even if the times are equal.
  for (const name of spaces) for (const file of ["known", "new"]) writeFileSync(join(folder, name, file), "edited");
  const comparison = new DriveComparison(corpId, local.disk, {
    ...local,
    tables,
    threads,
    tellOfNameless: () => {},
    tellOfClosed: () => {},
    tellOfPutBack: () => {},
    follow: () => {},
    digestOf: () => undefined,
    strays: { tell: async () => {} },
  });
  const found = await comparison.run({ suspects: new Set() });
  // Grouped by space it would be known, new, known, new.
  expect(found?.events.map(({ path }) => basename(path))).toEqual(["known", "known", "new", "new"]);
});
