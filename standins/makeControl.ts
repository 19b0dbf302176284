import type { Member } from "./company/company";
import type { Control } from "./control";
import type { Halyx } from "./halyx/halyx";
import type { World } from "./world";

/** The control of one profile: the company and its servers are everybody's, Halyx is the profile's own. */
export function makeControl({ company, sessions, journal, faults }: World, halyx: Halyx): Control {
  const memberOf = (vid: string): Member => {
    const member = /^\d+$/.test(vid) ? company.member(BigInt(vid)) : undefined;
    if (!member) throw new Error(`no member ${vid}`);
    return member;
  };
  return {
    requests: async (filter = {}) => journal.find(filter),
    misbehave: async (fault) => faults.add(fault),
    behave: async () => faults.lift(),
    endSessions: async (vid) => sessions.end(vid === undefined ? undefined : memberOf(vid)),
    members: async () => company.members.map(({ vid, name }) => ({ vid: String(vid), name })),
    spacesOf: async (vid) => {
      const member = memberOf(vid);
      return company
        .spacesOf(member)
        .map((space) => ({ id: space.id, name: space.name, type: space.type, right: company.rightIn(space, member) }));
    },
    addSpace: async (by, name) => company.addSpace(memberOf(by), name).id,
    renameSpace: async (by, spaceId, name) => company.renameSpace(memberOf(by), spaceId, name),
    halyx: async () => halyx.settings,
    changeHalyx: async (change) => {
      if (change.vid) memberOf(change.vid);
      halyx.settings = { ...halyx.settings, ...change };
    },
    sendFromHalyx: async (name, record) => halyx.send(name, record),
  };
}
