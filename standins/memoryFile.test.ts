import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { Vorlix_UserSettingFunc as SettingFunc } from "@/common/wire/account";
import { Vldiskfilecomm_EntryType as EntryType, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveClient, LinkClient } from "./clients.fixture";
import type { PopUp } from "./company/company";
import { startStandins, type Standins } from "./index";
import { Journal } from "./journal";
import { keepMemory, readMemory } from "./memoryFile";
import { growMemory } from "./world";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "standins-memory-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function signIn({ file }: Standins): Promise<DriveClient> {
  const link = await LinkClient.open(file);
  const drive = await DriveClient.signIn(link);
  link.close();
  return drive;
}

test("the company goes on at the next start: spaces, files, change counters, sessions, settings and who is at which Halyx", async () => {
  const profile = join(folder, "one");
  let standins = await startStandins({ profile });
  const second = await standins.join(join(folder, "two"));
  const { vid, adminServer } = await second.control.halyx();
  const earlier = await signIn({ ...standins, ...second });
  const spaceId = await second.control.addSpace(vid, "新空间");
  const dir = await second.control.addFile(vid, spaceId, "夹", { kind: EntryType.kEntryDir });
  await second.control.addFile(vid, spaceId, "a.txt", { folderId: dir });
  const page = { func: Func.kGetFileListWithSpace, space_id: spaceId, father_id: spaceId };
  // Asking from 0 gives the whole list and the counter reached; that counter is used again after
  // the restart.
  const { seq } = await earlier.ask<{ seq: number }>("disk/newfilemgr", { ...page, seq: 0 });
  await earlier.ask("disk/usersetting", { func: SettingFunc.kSetUserSetting, setting: { auto_start: true } });
  const before = await second.control.filesOf(vid, spaceId);
  await standins.close();

  standins = await startStandins({ profile });
  try {
    // Another profile joins first this time, so "two" has to be recognised by its folder, not by
    // its turn.
    await standins.join(join(folder, "three"));
    const again = await standins.join(join(folder, "two"));
    // Clients keep addresses of small pictures.
    expect(await again.control.halyx()).toMatchObject({ vid, adminServer });
    expect(await again.control.filesOf(vid, spaceId)).toEqual(before);
    const client = await signIn({ ...standins, ...again });
    // With the earlier cookies the new client speaks for the session from before the restart.
    client.cookies = earlier.cookies;
    expect(await client.ask("disk/usersetting", { func: SettingFunc.kGetUserSetting })).toMatchObject({ version: 1 });
    await again.control.renameFile(vid, dir, "改名");
    const changed = await client.ask<{ files: Array<{ name: string }> }>("disk/newfilemgr", { ...page, seq });
    expect(changed.files.map(({ name }) => name)).toEqual(["改名"]);
  } finally {
    await standins.close();
  }
});

test("what was kept before a class had one of its fields gets the field as a new one has it", async () => {
  const memory = growMemory("memory");
  const { company } = memory.companies[0] ?? {};
  // Deleting the field matters: revive looks for own properties, and one set to undefined would
  // still count as present.
  Reflect.deleteProperty(company ?? {}, "popUps");
  // keepMemory answers the function that stops its timer and writes, so calling it at once spares
  // the wait for a quiet interval.
  await keepMemory(folder, memory, new Journal())();
  const kept = readMemory(folder)?.companies[0]?.company;
  expect(kept?.popUps).toEqual<PopUp[]>([]);
  // Filling up must not put the empty lists of a new company over those that were kept.
  expect(kept?.members.length).toBe(company?.members.length);
});
