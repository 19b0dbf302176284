/*
 * Adds online documents to a company that already has members, spaces and folders, then makes up
 * what members did with them. growDocuments puts each document in a shared space, stores its
 * sample text under its docId and lists it again for its creator. growHabits has to run after it,
 * because growOpened fills the opened lists from documents found in shared spaces. Adding or
 * moving a random draw changes the data that follow.
 */
import { Vldiskfilecomm_EntryType as EntryType, Vldiskfilecomm_OpType as OpType } from "@/common/wire/files";
import { SpaceType } from "@/common/wire/spaces";
import { isShared, type Company, type Member } from "./company";
import { documentIdOf, documentKinds, entryId, factsOf, kindOfEntry, ownFolders } from "./entryFacts";
import { freeName } from "./names";
import type { Random } from "./random";
import type { EntryFacts, Place } from "./space";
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
  // Several members can see one space; the Set grows documents in it once, not once for each of
  // them.
  for (const space of new Set(company.members.flatMap((member) => company.spacesOf(member).filter(isShared)))) {
    const folders: Place[] = [space, ...[...space.entries.values()].filter(({ isFolder }) => isFolder)];
    // At least one grant must go to a member: random.pick on an empty list answers undefined, and
    // the document would have no creator.
    const users = space.grants.flatMap(({ to, id }) => (to === "member" ? [id] : []));
    for (const [kind] of random.pickSome(documentKinds, random.between(1, 5))) {
      const [place, creator, id] = [random.pick(folders), random.pick(users), random.id()];
      // In lower case, as freeName asks about names in that form.
      const taken = new Set([...place.children].map(({ facts }) => facts.name.toLowerCase()));
      const title = freeName((name) => taken.has(name), { stem: random.pick(documentTitles), ending: "" });
      const facts = factsOf(title, kind, creator, random.between(space.createdAtS, lastDayS), documentIdOf(kind, id));
      space.add(entryId(space, kind, id), place, facts);
      company.texts.write(facts.docId, sampleTextOf(facts));
      // Where the company finds no member for the creator, the document stands in the shared space
      // alone.
      const member = company.member(creator);
      const own = member && company.ownSpace(member, SpaceType.spaceDocCreate);
      // A copy of the facts, so that the two entries do not share one object; the docId in both
      // still leads to the same text.
      own?.add(entryId(own, kind, id), own, { ...facts });
    }
  }
}

/** Online documents are listed by when they were opened. */
function growOpened(company: Company, member: Member): void {
  const list = company.ownSpace(member, SpaceType.spaceDocOpen);
  const shared = company.findEntries(({ facts, space }) => facts.docId !== "" && isShared(space));
  const seen = shared.filter((entry) => company.sees(member, entry)).slice(0, 8);
  for (const [at, { facts, id }] of seen.entries()) {
    // Reuses what follows the last dot of the shared entry's id; without a dot lastIndexOf gives
    // -1 and the whole id is kept.
    const opened = list.add(entryId(list, facts.kind, id.slice(id.lastIndexOf(".") + 1)), list, { ...facts });
    // The third document (at = 2) counts as opened 7,200 seconds after its last change, but no
    // later than lastDayS.
    opened.markOf(member.vid).openedAtS = Math.min(facts.changedAtS + at * 3_600, lastDayS);
  }
}

/** What everybody expects of a document with that title. Rows of sheets are lines, their cells stand between tabs. */
function sampleTextOf({ kind, name }: EntryFacts): string {
  const shown = kindOfEntry(kind);
  if (shown === "form") return `${name}\n姓名\n部门\n备注`;
  if (shown === "excel")
    return "日期\t负责人\t事项\t状态\n6月3日\t王磊\t整理需求\t完成\n6月5日\t李娜\t联调接口\t进行中\n6月10日\t陈静\t验收\t未开始";
  return `${name}\n\n本周完成了接口联调和两轮测试，遗留问题见下。\n\n一、进展\n登录流程已上线，反馈良好。\n\n二、问题\n大文件上传偶尔超时，正在排查。\n\n三、下周计划\n完成验收，准备发布说明。`;
}

/** What the first members have opened lately, and marked with a star. */
export function growHabits(random: Random, company: Company): void {
  for (const member of company.members.slice(0, 10)) {
    growOpened(company, member);
    // Keyed by place alone, without the member, so each member needs a new map.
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
