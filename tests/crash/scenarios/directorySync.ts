/*
 * Lets a directory change step by step on a server inside the process while the client follows,
 * and kills it in between. The server is lost with its process, so a file with one byte for each
 * step lets the next process, and check, repeat the same changes. This works only because takeStep
 * depends on nothing but the step number and the state that earlier steps left.
 */
import { appendFileSync, existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { idOf, openDirectoryRig, type DirectoryRig } from "@/node/service/party/directory.fixture";
import { expectSound, type Scenario } from "../scenario";
import { memberFacts } from "../../../standins/company/directoryChanges";

/** At every fifth step everything is downloaded. */
const everything = 5;

/** One byte for each step that the server has taken: each process has a server of its own, which takes them again. */
const stepsOf = (folder: string): string => join(folder, "steps");

/**
 * The remainder by 4 picks the change: 0 removes a member, 1 changes one, 2 and 3 add a department
 * with 60 members. Step 1 moves the member to departments 1 and 2, step 5 to 3 and 2, since 5 % 8
 * isn't 1.
 */
function takeStep({ server, company }: DirectoryRig, step: number): void {
  const { vid } = company.members.at(-1)!;
  if (step % 4 === 0) server.removeMember(vid);
  else if (step % 4 === 1) server.changeMember(vid, { name: `${step}`, departmentIds: [idOf(step % 8 === 1 ? 1 : 3), idOf(2)] });
  else {
    const { id } = server.addDepartment(`部门 ${step}`, idOf(2));
    for (let n = 0; n < 60; n += 1) server.addMember(memberFacts(`成员 ${n}`, [id, idOf(3)]));
  }
}

const versionOf = ({ server }: DirectoryRig): number => server.changesAfter(0, Infinity)!.upTo;

/**
 * Joins the rows of all tables in their order, so two states are equal only if the order is the
 * same too.
 */
const rowsOf = (tables: Readonly<Record<string, readonly string[]>>): string => Object.values(tables).flat().join("\n");

/** Follows a directory that changes, and now and then downloads all of it. */
export const scenario: Scenario = {
  async work(folder, tell) {
    const rig = await openDirectoryRig(folder);
    let step = 0;
    while (existsSync(stepsOf(folder)) && step < statSync(stepsOf(folder)).size) takeStep(rig, ++step);
    for (;;) {
      // Written before the step is taken. The other way round, a kill in between could leave the
      // client with a change that no later server repeats.
      appendFileSync(stepsOf(folder), ".");
      takeStep(rig, ++step);
      if (step % everything === 0) await rig.manager.forceInitDownloadAddressBookV3();
      else if ((await rig.sync()) !== "GETPARTY_SUCCESS") throw new Error("the sync has failed");
      tell(`${step}`);
    }
  },

  async check(folder, told) {
    const rig = await openDirectoryRig(folder);
    try {
      await expectSound(await rig.directoryStores.getContactDataConnection(rig.session.vlUin));
      const steps = existsSync(stepsOf(folder)) ? statSync(stepsOf(folder)).size : 0;
      const promisedSteps = Number(told.at(-1) ?? 0);
      let promised = 0;
      let before = "";
      for (let step = 1; step <= steps; step += 1) {
        // After the loop this holds the rows from just before the last step, and promised the
        // version at the step last told.
        before = rowsOf(rig.serverRows());
        takeStep(rig, step);
        if (step === promisedSteps) promised = versionOf(rig);
      }
      // Asked before the sync below, which would raise the version and hide a loss.
      const version = await rig.manager.getCliVersion();
      if (Number(version) < promised) throw new Error(`version ${promised} was stored, now it is "${version}"`);
      const wanted = rowsOf(rig.serverRows());
      const found = rowsOf(await rig.storedRows());
      // If 10 steps were taken, the rows must be those after step 9 or those after step 10, with
      // nothing in between. The first condition is needed because 0 is divisible by 5 as well.
      if (steps > 0 && steps % everything === 0 && found !== before && found !== wanted)
        throw new Error(`a download of everything has left a part: ${found}`);
      // Whatever state the kill left, one ordinary sync must bring the client level with the
      // server.
      const outcome = await rig.sync();
      const stored = rowsOf(await rig.storedRows());
      if (stored !== wanted) throw new Error(`${outcome}, but these rows are stored: ${stored}, instead of ${wanted}`);
    } finally {
      await rig.close();
    }
  },
};
