/*
 * Plays a small company's directory for the dialogs that choose people and departments. Two tables
 * hold the data, and the answers derive from them the shapes each function gives, from the tree to
 * the search results. The dialogs then open on this data, some with a search typed in or boxes
 * ticked by script once the rows are there.
 */
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import ContactGroup from "@/renderer/members/ContactGroup.vue";
import ContactSelector from "@/renderer/members/ContactSelector.vue";
import FileShareDialog from "@/renderer/permissions/fileAuth/FileShareDialog.vue";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

/** Departments by id: their name, and the one above. */
const departments: Readonly<Record<string, readonly [name: string, above: string]>> = {
  1: ["澄屿精工科技有限公司", "0"],
  10: ["终端产品部", "1"],
  13: ["测试组", "10"],
  11: ["硬件工程部", "1"],
  12: ["陈列与展陈组", "11"],
  14: [longName, "1"],
};
/**
 * Id, name and department; the last must be a key of departments, or the person shows up in no
 * department.
 */
const people = [
  ["101", "周雨桐", "1"],
  ["102", "Erik Lindqvist(林瑞克)", "1"],
  ["103", "Simon Chen(陈思远)", "10"],
  ["104", "陈晓", "14"],
  ["105", longName, "14"],
] as const;

/**
 * Keys that are whole numbers come in rising order, so 11 and 12 stand before 13 here, whatever
 * the order in the table.
 */
const entries = Object.entries(departments);
/**
 * leaf marks a person as the end of a branch.
 */
const member = ([userId, name, main_partyid]: (typeof people)[number]) => ({
  userId,
  name,
  iconurl: "",
  leaf: true,
  main_partyid,
});
/**
 * Matches any part of the name and respects case. For "陈" it finds department 12 through its name,
 * and the answer that searches people too adds 103 and 104 before it.
 */
const departmentsWith = (text: unknown) =>
  entries
    .filter(([, [name]]) => name.includes(String(text)))
    .map(([partyid, [party_name, parentid]]) => ({ partyid, party_name, parentid }));

/** A small company's directory, as the local service answers with it. */
export const directoryAnswers: Readonly<Record<string, (...args: readonly unknown[]) => unknown>> = {
  "LoginManager.checkContactTicket": () => true,
  "PartyManager.getCliVersion": () => "1",
  "PartyManager.syncAddressBook": () => null,
  "PartyManager.getPartyIdParentIdList": () => ({
    partyIdToParentId: Object.fromEntries(
      entries.map(([id, [partyname, partyid]]) => [id, { partyid, partyname, selfPartyid: id }]),
    ),
    parentIdToPartyId: Object.fromEntries(
      ["0", "1", "10", "11"].map((above) => [above, entries.filter(([, of]) => of[1] === above).map(([id]) => id)]),
    ),
  }),
  "PartyManager.getDepartments": (parentId) =>
    entries.filter(([, [, above]]) => above === String(parentId)).map(([departmentId, [name]]) => ({ departmentId, name })),
  "PartyManager.getUsers": (partyIds) => people.filter(([, , partyId]) => (partyIds as string[]).includes(partyId)).map(member),
  "PartyManager.getUsersCount": () => people.length,
  "PartyManager.getUserProfile": () => ({ main_partyid: "10" }),
  "PartyManager.searchDepartment": departmentsWith,
  "PartyManager.searchUserDepartment": (text) => [
    ...people.filter(([, name]) => name.includes(String(text))).map(member),
    ...departmentsWith(text),
  ],
  "PartyManager.getMemberInfoList": (query) => {
    // Type 1 asks for people by id, and unknown ids drop out. For other types the ids are taken as
    // departments, and an unknown one stays in the answer without a name.
    const { type, memberList } = query as { readonly type: number; readonly memberList: readonly string[] };
    if (type === 1) return people.filter(([id]) => memberList.includes(id)).map(member);
    return memberList.map((departmentId) => ({ departmentId, name: departments[departmentId]?.[0] }));
  },
};

/**
 * The person comes first, so that slice(1) leaves just the departments for the department picker,
 * whose checked ids 13 and 14 must match them.
 */
const chosen = [
  { userId: "103", name: "Simon Chen(陈思远)" },
  { departmentId: "13", name: "测试组" },
  { departmentId: "14", name: longName },
];
/**
 * Makes an opener that also types the given text; an empty text leaves the dialog as it opens.
 */
const selector =
  (text: string) =>
  ({ openDialog }: PageOverlays) => {
    openDialog(ContactSelector, {
      title: "请选择加入这个空间的联系人",
      checkedContactUsers: chosen,
      disabledContactIds: ["101"],
      comfirmHandler: () => false,
    });
    if (text !== "")
      setTimeout(() => {
        // Looked up only after the delay, because the dialog isn't necessarily drawn when
        // openDialog returns.
        const field = document.querySelector<HTMLInputElement>("[role=dialog] input");
        // The dialog may have been closed in the meantime.
        if (!field) return;
        field.value = text;
        // Setting the value by script fires no event, so without this one the search wouldn't
        // start.
        field.dispatchEvent(new Event("input"));
      }, 300);
  };

/** As soon as the row is there. */
function tick(name: string): void {
  // Looks every 20 milliseconds until the box exists, then stops before pressing it, so it is
  // pressed once. The name goes into the selector as it stands and must not contain a double
  // quote.
  const timer = setInterval(() => {
    const box = document.querySelector<HTMLElement>(`[role=checkbox][aria-label="${name}"]`);
    if (box) clearInterval(timer);
    box?.click();
  }, 20);
}

export const directoryDialogs = {
  "people-picker": selector(""),
  "people-picker-search": selector("陈"),
  "people-picker-nothing": selector("没有"),
  "department-picker": ({ openDialog }: PageOverlays) =>
    openDialog(ContactGroup, { checkedContactItems: chosen.slice(1), checkedContactIds: ["13", "14"] }),
  "people-picker-levels": ({ openDialog }: PageOverlays) => {
    // The long name serves here as the file's name and below as the row to tick. A person and a
    // department both bear it, so if both rows are shown, the first in the page is ticked.
    const fileInfo = { name: longName };
    openDialog(FileShareDialog, { docId: "", fileId: "file", fileInfo, isNormalFile: true, isDir: false, from: "preview" });
    tick("Erik Lindqvist(林瑞克)");
    tick(longName);
  },
};
