/*
 * Plays the part of Halyx for the gallery: a small address book of people and departments, and a
 * switch that answers requests by name from it. Ids are the only link between the tables, so
 * people and departments must not share one. Unknown ids are left out of lists and lookups, and
 * unknown requests get an empty object.
 */
import { longName } from "@/renderer/pages/gallery/sampleTexts";

type Person = { readonly name: string; readonly userType?: number; readonly corpName?: string };

/** Who is in Halyx's address book, by id. 8 is nobody whom it knows. */
const people: Readonly<Record<string, Person>> = {
  1: { name: "周雨桐" },
  2: { name: "陈思远" },
  3: { name: "何天宇" },
  4: { name: "Björn Ångström" },
  5: { name: "林晨曦", userType: 3, corpName: "北屿设计" },
  6: { name: "宋一诺", userType: 4 },
  7: { name: longName, userType: 3, corpName: longName },
  21: { name: "孙若曦" },
  22: { name: "高明哲" },
};
const departments: Readonly<Record<string, string>> = {
  10: "终端产品部",
  11: "硬件工程部",
  12: "项目组",
  13: "测试组",
  14: longName,
};
/**
 * Children may be departments or people: 10 holds department 13 and person 2.
 * getSubDepartmentsForNimbra tells them apart by looking in departments first.
 */
const below: Readonly<Record<string, readonly string[]>> = { 10: ["13", "2"], 13: ["21", "22"], 14: ["7"] };

/**
 * Spreading an unknown person adds nothing, so the node would have an id but no name; callers
 * filter or use known ids.
 */
const userNode = (id: string) => ({ ...people[id], userId: id, iconurl: "", leaf: true });
const departmentNode = (id: string) => ({ departmentId: id, name: departments[id], isFolder: 1 });
/**
 * Returning an empty array from flatMap drops an unknown id, so ["1", "8"] gives one contact. A
 * missing list counts as empty.
 */
const contacts = (ids: readonly string[] = []) =>
  ids.flatMap((id) => (people[id] ? [{ id, name: people[id].name, corpName: people[id].corpName ?? "" }] : []));

/**
 * An empty keyword is contained in every name and so returns all nine people; matching is
 * case-sensitive.
 */
const searchPeople = (keyword: string) =>
  Object.entries(people)
    .filter(([, { name }]) => name.includes(keyword))
    .map(([vid, { name }]) => ({ vid, name, imageUrl: "" }));

/** What Halyx answers to the dialogs of the gallery. */
export function answerHalyx(name: string, asked: Readonly<Record<string, never>>): object {
  const { list = [] as readonly string[], type, departmentParentId = "" } = asked as Record<string, any>;
  switch (name) {
    // Type 2 looks in departments, other types in people; the filter runs first so that no
    // nameless node is made.
    case "halyx/getPartyListOrUserListForNimbra":
      return {
        result: list
          .filter((id: string) => id in (type === 2 ? departments : people))
          .map(type === 2 ? departmentNode : userNode),
      };
    case "halyx/getSubDepartmentsForNimbra":
      return { result: (below[departmentParentId] ?? []).map((id) => (id in departments ? departmentNode(id) : userNode(id))) };
    // Person 5 has userType 3 in the table, and the later undefined overrides it, leaving the key
    // present without a value.
    case "halyx/selectContactsForNimbra":
      return { result: [userNode("2"), { ...userNode("5"), userType: undefined }, departmentNode("13"), userNode("3")] };
    case "halyx/getUserCountForNimbra":
      return { num: 18 };
    case "halyx/getContactsInfo":
      return {
        ...Object.fromEntries(
          ["contacts", "applyTkList", "applyInnerVidList", "applyExternalVidList"].map((kind) => [kind, contacts(asked[kind])]),
        ),
        departments: ((asked["departments"] ?? []) as readonly string[]).flatMap((id) =>
          departments[id] ? [{ id, name: departments[id] }] : [],
        ),
        conversations: [],
      };
    // Shares the search below; a request without a keyword searches for "" and so lists everybody.
    case "halyx/getRecentContacts":
    case "halyx/searchContacts":
      return { persons: searchPeople(String(asked["keyword"] ?? "")) };
    default:
      return {};
  }
}
