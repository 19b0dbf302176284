/*
 * Kills a process while it writes directory members and their department links, then checks that
 * each batch is there as a whole or not at all. The number of a run serves as sequence, department
 * and name alike, so the stored rows themselves tell which run wrote them. work goes on from the
 * highest run it finds, and check compares the rows with the last run told.
 */
import { ContactUserController } from "@/node/model/db_model/contact_domain_model/ContactUserController";
import { ContactUserToDepartmentController } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartmentController";
import type { MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { MapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { expectSound, type Scenario } from "../scenario";

const uin = "1";
const corpid = "12";
/** Few enough for an import to be one transaction without a pause. */
const listLength = 100;

function openDirectory(folder: string) {
  const connections = new MapperConnectionHelper(folder, () => new MapperLogger([]));
  connections.setContactTicket("ticket", uin);
  return {
    connections,
    users: new ContactUserController(connections, uin),
    links: new ContactUserToDepartmentController(connections, uin),
  };
}

/**
 * Run 3, for example, gives 100 patches for vid 1 to 100, each with seq 3, partyid 3 and the name
 * "3".
 */
const members = (run: number): MemberPatch[] =>
  Array.from({ length: listLength }, (_, n) => ({ seq: run, member: { corpid, vid: n + 1, partyid: run, name: `${run}` } }));

/** Each run adds the members to one more department and writes their rows anew. */
export const scenario: Scenario = {
  async work(folder, tell) {
    const { users, links } = openDirectory(folder);
    const before = (await links.getAll()).map(({ seq }) => Number(seq));
    // In an empty folder the maximum is 0, so the first run is 1.
    for (let run = Math.max(0, ...before) + 1; ; run += 1) {
      await links.fastSaveDBModelArrayFromVorlixPatchArray(members(run));
      await users.save(await users.loadOrCreateDBModelArrayFromVorlixPatchArray(members(run), corpid));
      // Told only when both the links and the member rows are stored.
      tell(String(run));
    }
  },

  async check(folder, told) {
    const { connections, users, links } = openDirectory(folder);
    try {
      await expectSound(await connections.getContactDataConnection(uin));
      // Runs are told in rising order, so the last one stands for all. With nothing told, 0
      // demands nothing.
      const promised = Number(told.at(-1) ?? 0);
      const runs = new Map<string, number>();
      for (const { seq } of await links.getAll()) runs.set(seq, (runs.get(seq) ?? 0) + 1);
      const isWhole = [...runs.values()].every((count) => count === listLength);
      const written = (await users.getAll()).map(({ name }) => Number(name));
      const last = written[0] ?? 0;
      // Each run overwrites the same 100 members, so their rows must be absent or complete, and
      // all from one run.
      const isOneRun = written.every((run) => run === last) && [0, listLength].includes(written.length);
      // Links are stored before members, so they may be one run ahead. After a kill within run 8,
      // eight sets of links beside members named "7" are fine when 7 was told.
      if (!isWhole || !isOneRun || runs.size < promised || last < promised) {
        throw new Error(`${promised} runs were stored, now there are ${runs.size}, and member rows of ${new Set(written).size}`);
      }
    } finally {
      await connections.forgetContactTicket();
    }
  },
};
