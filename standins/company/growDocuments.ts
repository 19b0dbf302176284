import { Vldiskfilecomm_EntryType as EntryType, Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { SpaceType } from "@/common/wire/spaces";
import { isShared, type Company } from "./company";
import { documentIdOf, documentKinds, entryId, factsOf, ownFolders } from "./entryFacts";
import { freeName } from "./names";
import type { Random } from "./random";
import type { Place } from "./space";
import { documentTitles, lastDayS } from "./words";

/** Online documents in the shared spaces, each of them also in its creator's own list. */
export function growDocuments(random: Random, company: Company): void {
  for (const member of company.members) {
    const space = company.ownSpace(member, SpaceType.spaceSelf);
    for (const [name, id] of [
      ["在线文档", ownFolders.documents],
      ["大文件中转站", ownFolders.filehub],
    ] as const)
      space.add(entryId(space, EntryType.kEntryDir, id), space, factsOf(name, EntryType.kEntryDir, member.vid, space.createdAtS));
  }
  for (const space of new Set(company.members.flatMap((member) => company.spacesOf(member).filter(isShared)))) {
    const folders: Place[] = [space, ...[...space.entries.values()].filter(({ isFolder }) => isFolder)];
    const users = space.grants.flatMap(({ to, id }) => (to === "member" ? [id] : []));
    for (const [kind] of random.pickSome(documentKinds, random.between(1, 5))) {
      const [place, creator, id] = [random.pick(folders), random.pick(users), random.id()];
      const taken = new Set([...place.children].map(({ facts }) => facts.name.toLowerCase()));
      const title = freeName((name) => taken.has(name), { stem: random.pick(documentTitles), ending: "" });
      const facts = factsOf(title, kind, creator, random.between(space.createdAtS, lastDayS), documentIdOf(kind, id));
      space.add(entryId(space, kind, id), place, facts);
      const member = company.member(creator);
      const own = member && company.ownSpace(member, SpaceType.spaceDocCreate);
      own?.add(entryId(own, kind, id), own, { ...facts });
    }
  }
}

/** What the first members have opened lately, and marked with a star. */
export function growHabits(random: Random, company: Company): void {
  for (const member of company.members.slice(0, 10)) {
    const known = new Map<Place, number>();
    const files = company.findEntries((entry) => !entry.isFolder && company.sees(member, entry, known));
    for (const entry of random.pickSome(files, 15)) {
      const mark = entry.markOf(member.vid);
      mark.lastUse = {
        kind: random.pick([OpType.kOpOpen, OpType.kOpDownload]),
        atS: random.between(entry.facts.changedAtS, lastDayS),
      };
      mark.isStarred = random.chance(0.3);
    }
  }
}
