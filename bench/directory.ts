/*
 * Writes a made-up directory of 100,000 members into a store in a temporary folder, searches in
 * it, and then replaces it with a copy of itself while searches go on. The parts build on each
 * other: the searches need the imported rows, and the replacement copies them under a draft's id
 * before it publishes the draft. All controllers share one connection helper, which must have its
 * ticket before the first connection is opened.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inChunks } from "@/common/utils/inChunks";
import { ContactDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactDepartmentController";
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import type { DepartmentPatch, MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { MapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { StoredDirectory } from "@/node/service/party/StoredDirectory";
import { median, type Figure } from "./figure";

const memberCount = 100_000;
const departmentCount = 5_000;
/** Nodes that the server sends in one list. */
const listLength = 1_000;
const corpid = "12";
/** In seconds: one of 100 ms for each list in each table. */
const pauses = ((departmentCount + 2 * memberCount) / listLength) * 0.1;

/** A company's directory on its way into the store, a member looked for in it, and a new one that takes its place. */
export async function* measureDirectory(): AsyncGenerator<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "nb-bench-directory-"));
  const connections = new MapperConnectionHelper(folder, () => new MapperLogger([]));
  connections.setContactTicket("ticket", "7");
  const departments = new ContactDepartmentController(connections, "7");
  const users = new ContactUserController(connections, "7");
  const links = new ContactUserToDepartmentController(connections, "7");
  try {
    // Opens the connection before memory and time are first read, so that opening it counts for
    // neither.
    await connections.getContactDataConnection("7");
    const before = process.memoryUsage().rss;
    let peak = before;
    // Memory is sampled every 20 ms, so a peak between two samples can be missed. What counts
    // later is the growth over the value from before the import.
    const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage().rss)), 20);
    const startedAt = performance.now();
    await departments.fastSaveDBModelArrayFromVorlixPatchArray(range(departmentCount).map(department));
    // One set for all lists, handed to each save, so it is carried from one list to the next.
    const memberIds = new Set<string>();
    for (const ids of inChunks(range(memberCount), listLength)) {
      const patches = ids.map(member);
      await users.fastSaveDBModelArrayFromVorlixPatchArray(patches, memberIds);
      // The same patches go into two tables, first the members and then their links to
      // departments. This is why members count twice in the pauses.
      await links.fastSaveDBModelArrayFromVorlixPatchArray(patches);
    }
    const seconds = (performance.now() - startedAt) / 1000;
    clearInterval(watch);
    yield { name: "import of a directory of 100,000 members", value: memberCount / seconds, unit: "members a second" };
    // The pauses are worked out, not measured: 5,000 departments and twice 100,000 members make
    // 205 lists of 1,000, at 0.1 s each 20.5 s.
    yield { name: "  without the pauses that it makes", value: memberCount / (seconds - pauses), unit: "members a second" };
    yield { name: "  memory that it takes at most", value: (peak - before) / 2 ** 20, unit: "MB" };

    const everywhere = range(departmentCount).map(String);
    // Two keys that occur in many of the made-up names, and one that occurs in none of them.
    for (const key of ["员9", "ann9999", "nobody"]) {
      const first = await medianMs(() => users.searchUser(corpid, key));
      yield { name: `search for "${key}" among them`, value: first, unit: "ms" };
      const all = await medianMs(() => links.getMembersByPartyId(corpid, everywhere, key));
      yield { name: "  for all of them, below the company", value: all, unit: "ms" };
    }

    const directory = new StoredDirectory(connections, "7", corpid, "");
    await directory.beginDraft();
    // The draft has to be begun before its id is read, as the copied rows are stored under it.
    const { draftId } = directory;
    const connection = await connections.getContactDataConnection("7");
    for (const table of ["ContactDepartment", "ContactUser", "ContactUserToDepartment"]) {
      // A temporary table belongs to its connection, so all four statements go through the same
      // one. Being made from a SELECT it has no key constraints, and the ids can be emptied so
      // that the copies don't bring those of the originals.
      await connection.query(`CREATE TEMP TABLE copy AS SELECT * FROM ${table}`);
      await connection.query("UPDATE copy SET id = NULL, corpid = ?", [draftId]);
      await connection.query(`INSERT INTO ${table} SELECT * FROM copy`);
      await connection.query("DROP TABLE copy");
    }
    const search = (): Promise<number> => millisecondsOf(() => users.searchUser(corpid, "员9"));
    await Promise.all([search(), search()]); // a second connection opens, which takes longer than any search
    let isReplaced = false;
    const from = performance.now();
    // The flag is set whether publishing succeeds or fails, so the loop below ends in both cases.
    const replacing = directory.publishDraft().finally(() => (isReplaced = true));
    let longestMs = 0;
    // Searches run one after another for as long as the replacement lasts, and the slowest shows
    // how long a member would wait.
    while (!isReplaced) longestMs = Math.max(longestMs, await search());
    // Passes on an error from publishing, which the flag alone would hide.
    await replacing;
    yield { name: "a new directory takes the place of the old one", value: performance.now() - from, unit: "ms" };
    yield { name: "  longest search meanwhile", value: longestMs, unit: "ms" };
  } finally {
    // The ticket is given up before the folder with the store is removed.
    await connections.forgetContactTicket();
    await rm(folder, { recursive: true, force: true });
  }
}

async function medianMs(search: () => Promise<unknown>): Promise<number> {
  // An untimed first run warms up, and nine timed ones follow.
  await search();
  const times: number[] = [];
  for (let round = 0; round < 9; round += 1) times.push(await millisecondsOf(search));
  return median(times);
}

async function millisecondsOf(task: () => Promise<unknown>): Promise<number> {
  const from = performance.now();
  await task();
  return performance.now() - from;
}

/**
 * Counts from 1, so range(3) is 1, 2, 3 and no id is 0.
 */
const range = (length: number): number[] => Array.from({ length }, (_, n) => n + 1);

/**
 * Dividing by 8 makes a tree: departments 1 to 7 get parent 0, 8 to 15 lie below 1, and 5,000 lies
 * below 625. A parent's number is always smaller than its child's, so parents come first in the
 * list.
 */
const department = (n: number): DepartmentPatch => ({
  seq: n,
  department: { corpid, partyid: n, parentid: Math.floor(n / 8), party_name: `部门${n}`, disp_order: n, level: 1 },
});

/**
 * The remainder spreads members evenly, 20 to a department: member 1 goes to department 2, and
 * member 5,000 to department 1. The vid stays below 2 to the power of 53, so it is exact as a
 * number.
 */
const member = (n: number): MemberPatch => ({
  seq: n,
  member: {
    corpid,
    vid: 1_688_850_000_000_000 + n,
    partyid: (n % departmentCount) + 1,
    name: `成员${n}`,
    english_name: `ann${n}`,
    email: `ann${n}@company.example`,
    mobile: `138${n}`,
    icon_url: `https://company.example/avatar/${n}/0`,
    main_partyid: (n % departmentCount) + 1,
    attr2: n % 4,
    disp_order: n,
    job: "engineer",
  },
});
