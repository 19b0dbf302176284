import { Refusal, type Department, type Member } from "../company/company";
import { avatarUrl } from "../drive/records";
import type { World } from "../world";
import type { Answers } from "./halyx";
import type { HalyxSettings } from "./settings";

const foundAtMost = 50;
const cannotChat = -3;

const textOf = (value: unknown): string => (typeof value === "string" || typeof value === "number" ? String(value) : "");
const idsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf) : []);

/** Most members have a face. A few have none, and of a few others the picture is gone. */
function faceOf(origin: string, member: Member): string {
  const kind = Number(member.vid % 8n);
  if (kind === 0) return "";
  return kind === 5 ? `${origin}/disk/avatar/gone.svg` : avatarUrl(origin, member);
}

/** Halyx's address book. Its pickers have nobody to click in them: they choose whom the settings name, else the first who may be chosen. */
export function contactAnswers(
  { company, origin }: Pick<World, "company" | "origin">,
  { picks, strangers = [] }: Pick<HalyxSettings, "picks" | "strangers">,
): Answers {
  const isKnown = (id: string): boolean => !strangers.includes(id);
  const byId = (id: string): Member | undefined => (/^\d+$/.test(id) ? company.member(BigInt(id)) : undefined);
  const departmentById = (id: string): Department | undefined => (/^\d+$/.test(id) ? company.department(BigInt(id)) : undefined);
  const members = (ids: unknown): Member[] =>
    idsOf(ids)
      .filter(isKnown)
      .flatMap((id) => byId(id) ?? []);
  const departments = (ids: unknown): Department[] =>
    idsOf(ids)
      .filter(isKnown)
      .flatMap((id) => departmentById(id) ?? []);

  const person = (member: Member) => ({ vid: String(member.vid), name: member.name, imageUrl: faceOf(origin, member) });
  const contact = ({ id, name }: { id: bigint; name: string }) => ({
    id: String(id),
    name,
    imageUrl: "",
    imageData: "",
    corpName: "",
    isPersonalCorp: false,
  });
  const memberContact = (member: Member) => ({
    ...contact({ id: member.vid, name: member.name }),
    imageUrl: faceOf(origin, member),
  });
  const userNode = (member: Member) => ({
    userId: String(member.vid),
    name: member.name,
    iconurl: faceOf(origin, member),
    corpName: "",
    leaf: true,
  });
  const departmentNode = ({ id, name }: Department) => ({
    departmentId: String(id),
    name,
    iconurl: "",
    corpName: "",
    isFolder: 1,
  });
  /** From a company that shares a circle with this one. */
  const outsider = (id: string) => ({
    userId: id,
    name: `外部 ${id}`,
    iconurl: "",
    corpName: "北屿设计",
    circleId: "9",
    leaf: true,
  });
  const choosable = (excluded: unknown): Member[] => {
    const ids = new Set(idsOf(excluded));
    return company.members.filter(({ vid }) => !ids.has(String(vid)));
  };

  return {
    halyx_searchContacts: ({ keyword }) => {
      const wanted = textOf(keyword).toLowerCase();
      const found = company.members.filter(({ name, englishName }) => `${name}\n${englishName}`.toLowerCase().includes(wanted));
      return { persons: found.slice(0, foundAtMost).map(person) };
    },
    halyx_getRecentContacts: () => ({ persons: company.members.slice(0, 5).map(person) }),
    halyx_getContactsInfo: (asked) => ({
      contacts: members(asked["contacts"]).map(memberContact),
      departments: departments(asked["departments"]).map(contact),
      conversations: [],
      applyTkList: [],
      applyInnerVidList: members(asked["applyInnerVidList"]).map(memberContact),
      applyExternalVidList: [],
    }),
    halyx_selectContacts: (asked) => {
      const chosen = members(asked["selectedContacts"]);
      const first = choosable([...idsOf(asked["selectedContacts"]), ...idsOf(asked["disabledUserIds"])]).slice(0, 1);
      const added = picks ? members(picks.people) : first;
      const named = (ids: readonly string[] = []) => ids.map((id) => contact({ id: BigInt(id), name: `外部 ${id}` }));
      return {
        selectedContacts: [...chosen, ...added].map(memberContact),
        selectedDepartments: [...departments(asked["selectedDepartments"]), ...departments(picks?.departments)].map(contact),
        selectedConversations: named(picks?.chats),
        applyTkList: [],
        applyInnerVidList: [],
        applyExternalVidList: named(picks?.outsiders),
      };
    },
    halyx_selectContactsForNimbra: ({ disabledUserIds, disabledDepartmentIds }) => {
      if (picks) {
        const { people, departments: chosen, outsiders = [] } = picks;
        return {
          result: [...members(people).map(userNode), ...outsiders.map(outsider), ...departments(chosen).map(departmentNode)],
        };
      }
      const excluded = new Set(idsOf(disabledDepartmentIds));
      const department = company.departments.slice(1).find(({ id }) => !excluded.has(String(id)));
      return {
        result: [...choosable(disabledUserIds).slice(0, 2).map(userNode), ...(department ? [departmentNode(department)] : [])],
      };
    },
    halyx_getSubDepartmentsForNimbra: ({ departmentParentId }) => {
      const parent = textOf(departmentParentId) || "0";
      return {
        result: [
          ...company.members.filter(({ departmentIds }) => departmentIds.map(String).includes(parent)).map(userNode),
          ...company.departments.filter(({ parentId }) => String(parentId) === parent).map(departmentNode),
        ],
      };
    },
    halyx_getPartyListOrUserListForNimbra: ({ type, list }) => ({
      result: Number(type) === 2 ? departments(list).map(departmentNode) : members(list).map(userNode),
    }),
    halyx_getUserCountForNimbra: ({ partyList, vidList, quitList }) => {
      const [vids, quit, within] = [new Set(idsOf(vidList)), new Set(idsOf(quitList)), departments(partyList)];
      const counted = company.members.filter(
        (member) =>
          !quit.has(String(member.vid)) &&
          (vids.has(String(member.vid)) || within.some(({ id }) => company.isWithin(member, id))),
      );
      return { num: counted.length };
    },
    halyx_startConversation: ({ vid }) => {
      if (!byId(textOf(vid))) throw new Refusal(cannotChat, "this contact has no chat");
      return {};
    },
  };
}
