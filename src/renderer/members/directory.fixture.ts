/*
 * Builds a small in-memory directory and a fake service that answers calls from it. The tables of
 * departments, names and places feed most of the answers, and the service picks an answer by
 * method name. The same objects are handed back to the caller, so a test that changes a table or
 * replaces an answer changes what later calls return. The map of children and the count of users
 * are fixed values and don't follow such changes.
 */
import type { FakeService } from "@/renderer/platform/fakeService";

/** Ann sits in both departments, Bob in the first. */
export function createDirectory() {
  const departments: Record<string, readonly [name: string, above: string]> = {
    1: ["Acme", "0"],
    2: ["Sales", "1"],
    3: ["Tests", "1"],
  };
  const names: Record<string, string> = { 7: "Ann", 8: "Bob" };
  // User ids by department id. Department 1 has no entry, so asking for its users gives an empty
  // list.
  const places: Record<string, string[]> = { 2: ["7", "8"], 3: ["7"] };
  const member = (userId: string) => ({ userId, name: names[userId], iconurl: "", leaf: true });
  const answers: Record<string, (...args: any[]) => unknown> = {
    "LoginManager.checkContactTicket": () => true,
    "PartyManager.getCliVersion": () => "1",
    "PartyManager.getPartyIdParentIdList": () => ({
      partyIdToParentId: Object.fromEntries(
        Object.entries(departments).map(([id, [partyname, partyid]]) => [id, { partyid, partyname, selfPartyid: id }]),
      ),
      parentIdToPartyId: { 0: ["1"], 1: ["2", "3"] },
    }),
    "PartyManager.getDepartments": (parentId) =>
      Object.entries(departments)
        .filter(([, [, above]]) => above === parentId)
        .map(([departmentId, [name]]) => ({ departmentId, name })),
    "PartyManager.getUsers": ([id]: [string]) => (places[id] ?? []).map(member),
    "PartyManager.getUsersCount": () => 2,
    "PartyManager.getUserProfile": () => ({ main_partyid: "2" }),
    "PartyManager.getUserDetail": (uin) => ({ uin, name: names[uin] }),
    "PartyManager.getMemberInfoList": ({ type, memberList: [id = ""] }: { type: number; memberList: string[] }) => [
      type === 1 ? member(id) : { departmentId: id, name: departments[id]?.[0] },
    ],
    "PartyManager.searchUserDepartment": (text: string) =>
      Object.keys(names)
        .filter((id) => names[id]?.includes(text))
        .map((id) => ({ ...member(id), main_partyid: "2" })),
  };
  // Looks the method up at the time of the call, so an answer replaced after creation counts. A
  // method without an entry gives undefined.
  const service: FakeService = (method, args) => answers[method]?.(...args);
  return { departments, names, places, answers, service };
}
