/*
 * Answers Halyx's contact functions from the data of the own company and its partners, without
 * keeping any state. Ids arrive as unknown values, are turned into text and filtered, and are then
 * looked up in the own company, in the partners or in all of them. Small helpers shape what was
 * found into the records for contacts or for tree nodes. The pickers take what `picks` names, or
 * choose for themselves when there is none.
 */
import { botVids, findBot } from "../boards/bots";
import { Refusal, type Company, type Department, type Member } from "../company/company";
import { circleId } from "../company/spaceChanges";
import { avatarUrl } from "../drive/records";
import type { World } from "../world";
import type { Answers } from "./halyx";
import type { HalyxSettings } from "./settings";

const foundAtMost = 50;
const cannotChat = -3;

/**
 * Ids may come as numbers or text. Other values become an empty string, which `isKnown` then
 * drops.
 */
const textOf = (value: unknown): string => (typeof value === "string" || typeof value === "number" ? String(value) : "");
/**
 * A missing list, or something that is no list, counts as an empty one.
 */
const idsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf) : []);

/** Most members have a face. A few have none, and of a few others the picture is gone. */
function faceOf(origin: string, member: Member): string {
  // The id decides, so a member keeps the same face: 16 % 8 is 0 and gives none, 21 % 8 is 5 and
  // gives the picture that is gone.
  const kind = Number(member.vid % 8n);
  if (kind === 0) return "";
  return kind === 5 ? `${origin}/disk/avatar/gone.svg` : avatarUrl(origin, member);
}

/** Halyx's address book. Its pickers have nobody to click in them: they choose whom the settings name, else somebody who may be chosen. */
export function contactAnswers(
  { company, origin }: Pick<World, "company" | "origin">,
  { vid: own, picks, strangers = [] }: Pick<HalyxSettings, "vid" | "picks" | "strangers">,
): Answers {
  /** The own one first, then those of the same circle. */
  const companies = [company, ...company.partners];
  // The check for digits has to come before `BigInt`, which throws on other text. Ids in
  // `strangers` are treated as if nobody had them, for members and departments alike.
  const isKnown = (id: string): boolean => /^\d+$/.test(id) && !strangers.includes(id);
  // Keeps the order of the ids and leaves out those not found. An id given twice gives its member
  // twice.
  const membersOf = (ids: unknown, among: readonly Company[]): Member[] =>
    idsOf(ids)
      .filter(isKnown)
      .flatMap((id) => among.flatMap((one) => one.member(BigInt(id)) ?? []));
  // Colleagues and guests are looked up apart, because the answers list them in separate fields.
  const members = (ids: unknown): Member[] => membersOf(ids, [company]);
  const guests = (ids: unknown): Member[] => membersOf(ids, company.partners);
  const departments = (ids: unknown, among: readonly Company[] = [company]): Department[] =>
    idsOf(ids)
      .filter(isKnown)
      .flatMap((id) => among.flatMap((one) => one.department(BigInt(id)) ?? []));
  /** Empty for colleagues. */
  const guestFacts = (to: "member" | "department", id: bigint) => {
    // An id that belongs to no company here is described like a colleague, with an empty
    // `corpName` and no `circleId`.
    const home = company.homeOf({ to, id });
    return home === company || !home ? { corpName: "" } : { corpName: home.name, circleId: String(circleId) };
  };

  const person = (member: Member) => ({ vid: String(member.vid), name: member.name, imageUrl: faceOf(origin, member) });
  const contact = ({ id, name }: { id: bigint; name: string }) => ({
    id: String(id),
    name,
    imageUrl: "",
    imageData: "",
    corpName: "",
    isPersonalCorp: false,
  });
  // The fields after the spread replace the empty ones from `contact`, so the order matters.
  const memberContact = (member: Member) => ({
    ...contact({ id: member.vid, name: member.name }),
    vid: String(member.vid),
    shortName: member.name,
    imageUrl: faceOf(origin, member),
    corpName: guestFacts("member", member.vid).corpName,
  });
  /** Of the consumers' messenger, and chats: nobody else here knows them. */
  const named = (ids: unknown, kind: string) =>
    idsOf(ids)
      .filter(isKnown)
      .map((id) => contact({ id: BigInt(id), name: `${kind} ${id}` }));
  const userNode = (member: Member) => ({
    userId: String(member.vid),
    name: member.name,
    iconurl: faceOf(origin, member),
    ...guestFacts("member", member.vid),
    leaf: true,
  });
  const departmentNode = ({ id, name }: Department) => ({
    departmentId: String(id),
    name,
    iconurl: "",
    ...guestFacts("department", id),
    isFolder: 1,
  });
  const botNode = ({ vid, name }: NonNullable<ReturnType<typeof findBot>>) => ({
    userId: vid,
    name,
    iconurl: "",
    corpName: "",
    leaf: true,
  });
  // The own member is always left out, besides those the caller excludes.
  const choosable = (excluded: unknown): Member[] => {
    const ids = new Set([own, ...idsOf(excluded)]);
    return company.members.filter(({ vid }) => !ids.has(String(vid)));
  };

  return {
    halyx_searchContacts: ({ keyword }) => {
      const wanted = textOf(keyword).toLowerCase();
      // The line break keeps a keyword from matching across the end of one name and the start of
      // the other. An empty keyword matches everybody, up to `foundAtMost`.
      const found = company.members.filter(({ name, englishName }) => `${name}\n${englishName}`.toLowerCase().includes(wanted));
      return { persons: found.slice(0, foundAtMost).map(person) };
    },
    halyx_getRecentContacts: () => ({ persons: company.members.slice(0, 5).map(person) }),
    halyx_getContactsInfo: (asked) => ({
      contacts: members(asked["contacts"]).map(memberContact),
      departments: departments(asked["departments"]).map(contact),
      conversations: named(asked["conversations"], "群聊"),
      applyTkList: named(asked["applyTkList"], "用户"),
      applyInnerVidList: members(asked["applyInnerVidList"]).map(memberContact),
      applyExternalVidList: guests(asked["applyExternalVidList"]).map(memberContact),
    }),
    halyx_selectContacts: (asked) => {
      const chosen = members(asked["selectedContacts"]);
      // Ids that are neither a colleague nor a guest. They go on to `applyTkList`, where `named`
      // still drops those without digits only and those in `strangers`.
      const strange = idsOf(asked["selectedContacts"]).filter((id) => [...members([id]), ...guests([id])].length === 0);
      // Those at the end are in few spaces, so that they can still be given a right of their own.
      const last = choosable([...idsOf(asked["selectedContacts"]), ...idsOf(asked["disabledUserIds"])]).slice(-1);
      // The limit holds for the added ones, not for those chosen before. An absent limit gives NaN
      // and 0 stays 0; both become undefined, which means no limit, where `slice` itself would
      // return nothing.
      const added = (picks ? members(picks.people) : last).slice(0, Number(asked["maxSelectCount"]) || undefined);
      // What was selected before stays in the answer and the new choice follows it. Chats pass
      // through a set, so one that is both selected and picked appears once.
      return {
        selectedContacts: [...chosen, ...added].map(memberContact),
        selectedDepartments: [...departments(asked["selectedDepartments"]), ...departments(picks?.departments)].map(contact),
        selectedConversations: named([...new Set([...idsOf(asked["selectedConversations"]), ...idsOf(picks?.chats)])], "群聊"),
        applyTkList: named([...strange, ...idsOf(picks?.talkora)], "用户"),
        applyInnerVidList: [],
        applyExternalVidList: guests([...idsOf(asked["selectedContacts"]), ...idsOf(picks?.guests)]).map(memberContact),
      };
    },
    halyx_selectContactsForNimbra: ({ disabledUserIds, disabledDepartmentIds }) => {
      // With `picks` the answer is just what they name; the disabled ids play no part.
      if (picks) {
        const chosen = [...members(picks.people), ...guests(picks.guests)];
        return { result: [...chosen.map(userNode), ...departments(picks.departments, companies).map(departmentNode)] };
      }
      const excluded = new Set(idsOf(disabledDepartmentIds));
      // The first department is passed over, and the next one not disabled is taken. If none is
      // left, the answer has only the two members.
      const department = company.departments.slice(1).find(({ id }) => !excluded.has(String(id)));
      return {
        result: [...choosable(disabledUserIds).slice(0, 2).map(userNode), ...(department ? [departmentNode(department)] : [])],
      };
    },
    halyx_getSubDepartmentsForNimbra: ({ departmentParentId }) => {
      const parent = textOf(departmentParentId) || "0";
      // The company that has the parent department answers; if none has it, the own company does.
      const { members: all, departments: below } =
        companies.find((one) => one.departments.some(({ id }) => String(id) === parent)) ?? company;
      // Only what lies directly under the parent: members who list it among their departments, and
      // departments whose parent it is.
      return {
        result: [
          ...all.filter(({ departmentIds }) => departmentIds.map(String).includes(parent)).map(userNode),
          ...below.filter(({ parentId }) => String(parentId) === parent).map(departmentNode),
        ],
      };
    },
    // Type 2 means departments. Otherwise each id is tried both as a member and as a bot, and the
    // members come first.
    halyx_getPartyListOrUserListForNimbra: ({ type, list }) => ({
      result:
        Number(type) === 2
          ? departments(list, companies).map(departmentNode)
          : [
              ...membersOf(list, companies).map(userNode),
              ...idsOf(list)
                .flatMap((id) => findBot(id) ?? [])
                .map(botNode),
            ],
    }),
    halyx_getUserCountForNimbra: ({ partyList, vidList, quitList }) => {
      const [vids, quit, within] = [new Set(idsOf(vidList)), new Set(idsOf(quitList)), departments(partyList, companies)];
      // Goes through the members and not the lists, so somebody who is named and also in a listed
      // department counts once. `quitList` wins over both: with A named, A and B in the department
      // and B in `quitList`, the count is 1.
      const counted = companies.map(
        (one) =>
          one.members.filter(
            (member) =>
              !quit.has(String(member.vid)) &&
              (vids.has(String(member.vid)) || within.some(({ id }) => one.isWithin(member, id))),
          ).length,
      );
      return { num: counted.reduce((sum, count) => sum + count, 0) };
    },
    /** `operateType` 1 picks bots that the board has not; 2 tells which it has in the end. */
    halyx_addRobot: ({ vids, blackboardId, operateType }) => {
      const there = new Set(idsOf(vids));
      // Without `picks` this is the first bot that the board has not yet.
      const wanted = picks?.bots ?? botVids.filter((vid) => !there.has(vid)).slice(0, 1);
      // The filter is needed here too, since `picks` may name bots already there. For an
      // `operateType` other than 1 the list stays empty.
      const chosen = Number(operateType) === 1 ? wanted.filter((vid) => !there.has(vid)) : [];
      return { robotIdList: chosen.map((id) => ({ id })), blackboardId: textOf(blackboardId) };
    },
    halyx_startConversation: ({ vid }) => {
      // Only colleagues can be chatted with; a partner's member is refused like an unknown id.
      if (members([vid]).length === 0) throw new Refusal(cannotChat, "this contact has no chat");
      return {};
    },
  };
}
