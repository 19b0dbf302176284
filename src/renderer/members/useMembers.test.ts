/*
 * Checks route building, counting and inheritance against one small directory. `directory` goes
 * into the store, `parties` stands behind the faked service, and `open` joins the two before it
 * hands out the methods. Both speak of the same departments, so the expected numbers can be worked
 * out from the tables by hand.
 */
import { expect, test } from "vitest";
import type { DepartmentMap } from "@/common/contract/partyManager";
import { leadsThrough, routeOf, withDescendants } from "@/renderer/members/departmentTree";
import { useMembers, type ListedMember } from "@/renderer/members/useMembers";
import { openTestPage } from "@/renderer/testPage.fixture";

/** 1 is the company, below it 2 and 12; 3 lies in 2. 7 and 8 contain one another, as they should not. */
const parentOf: Readonly<Record<string, string>> = { 1: "0", 2: "1", 12: "1", 3: "2", 7: "8", 8: "7" };
const directory: DepartmentMap = {
  partyIdToParentId: Object.fromEntries(
    Object.entries(parentOf).map(([selfPartyid, partyid]) => [selfPartyid, { partyid, selfPartyid, partyname: "" }]),
  ),
  parentIdToPartyId: { 0: ["1"], 1: ["2", "12"], 2: ["3"], 7: ["8"], 8: ["7"] },
};

test("routes lead down from the top, and end where the directory has a gap or a circle", () => {
  const routes = ["3", "1", "99", "7"].map((id) => routeOf(id, directory.partyIdToParentId).join("/"));
  // 99 has no parent on record, so its route is itself alone; 7 climbs to 8 and stops, because 8
  // leads back to 7.
  expect(routes).toEqual(["0/1/2/3", "0/1", "99", "8/7"]);
  // 2 is both asked for and a child of 1, yet it comes once.
  expect(withDescendants(["1", "2"], directory.parentIdToPartyId)).toEqual(["1", "2", "12", "3"]);
  expect(withDescendants(["7"], directory.parentIdToPartyId)).toEqual(["7", "8"]);
  // Ids are compared whole; as joined text, 0/12 would begin with 0/1.
  expect(leadsThrough(["0", "12"], ["0", "1"])).toBe(false);
});

/** Everybody's departments. */
const parties: Readonly<Record<string, readonly string[]>> = { ann: ["3"], bob: ["12"], cat: ["2"], dan: ["12", "3"] };

async function open(knows = true) {
  const { app, store } = await openTestPage(
    { render: () => null },
    {
      shell: {
        answers: {
          nimbra_message: (_name, { list }) => {
            if (!knows) throw new Error("no Halyx");
            // An id without departments is left out, which is how "gone" drops out of the first
            // sum.
            return { result: (list as string[]).filter((id) => id in parties).map((userId) => ({ userId, name: userId })) };
          },
        },
      },
      service(method, [first]) {
        if (method.endsWith("getPartyIdMapByUinList")) return parties;
        if (!method.endsWith("getUsersCountAndUserInfoList")) return undefined;
        const within = first as string[];
        // Somebody with several matching departments counts once: for 2 and 3 the answer is 3,
        // namely ann, cat and dan.
        return { userUinCount: Object.values(parties).filter((own) => own.some((id) => within.includes(id))).length };
      },
    },
  );
  store.commit("contact_updatePartyIdToParentId", { partyIdParentIdObject: directory });
  return app.runWithContext(useMembers);
}

const people = (...ids: string[]): readonly ListedMember[] => ids.map((id) => ({ id, type: 1 }));
const department = (id: string): ListedMember => ({ id, type: 2 });
/**
 * In the second row department 2, with 3 below it, holds ann, cat and dan; ann isn't added again,
 * and bob from 12 makes 4. In the third cat comes off those 3, while bob was never among them.
 */
const sums = [
  { name: "members alone, without one who is unknown", list: people("ann", "bob", "gone"), quit: [], want: 2 },
  { name: "a department, and a member who sits in it", list: [department("2"), ...people("ann", "bob")], quit: [], want: 4 },
  { name: "a department without one who has left", list: [department("2")], quit: ["cat", "bob"], want: 2 },
  { name: "nobody", list: [], quit: ["ann"], want: 0 },
];
test.each(sums)("how many a space has: $name", async ({ list, quit, want }) => {
  const members = await open();
  expect(await members.mx_getMemberSumInSpace(list, quit)).toBe(want);
});

test("a right comes from the deepest department that has it", async () => {
  const { computedMembersWhichInDepartment, getDepartmentRouteMap } = await open();
  // ann sits in 3, which lies in 2 as well, and gets the deeper one; bob's 12 lies in neither, so
  // he has no entry.
  const from = await computedMembersWhichInDepartment(["ann", "bob", "cat"], getDepartmentRouteMap(["2", "3"]), {});
  expect(Object.entries(from).map(([id, { inhertDeparentId }]) => [id, inhertDeparentId])).toEqual([
    ["ann", "3"],
    ["cat", "2"],
  ]);
});
