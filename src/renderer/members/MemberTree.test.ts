/*
 * Checks the list of members with rights as it is drawn and used. open() mounts the tree with such
 * a list and a shell that answers for the directory. It also plays the parent: a choice made in a
 * menu is logged and written back into `authList`, from which the rows are drawn again. The rights
 * show as 1 可下载, 2 可编辑, 3 管理员 and 4 仅预览.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h, shallowRef } from "vue";
import type { MemberEntry } from "@/common/contract/rights";
import { AuthText } from "@/renderer/items/DriveConstants";
import type { ListedEntry } from "@/renderer/members/authMemberTree";
import MemberTree from "@/renderer/members/MemberTree.vue";
import { spaceLevelItems } from "@/renderer/members/levelMenu";
import { openTestPage } from "@/renderer/testPage.fixture";

/** Member 7 and department 7 share their id; member 8 is nobody whom Halyx knows, member 9 has left. */
const names: Readonly<Record<string, string>> = { "1 7": "Ann", "1 5": "Bob", "1 9": "Gone", "2 7": "Sales", "2 3": "Team" };
const node = (type: number, id: string) =>
  type === 1 ? { userId: id, name: names[`1 ${id}`], leaf: true } : { departmentId: id, name: names[`2 ${id}`] };

async function open(...entries: ReadonlyArray<readonly [type: number, id: string, auth: number]>) {
  const authList = shallowRef<readonly MemberEntry[]>(entries.map(([type, id, auth]) => ({ type, id, auth })));
  const chosen: Array<readonly [string, number]> = [];
  // Kind and id are compared together: by id alone, a choice for member 7 would change department
  // 7 too.
  const onChoose = (rows: readonly ListedEntry[], auth: number): void => {
    chosen.push([rows.map(({ key }) => key).join(), auth]);
    const keys = new Set(rows.map(({ type, id }) => `${type} ${id}`));
    authList.value = authList.value.map((entry) => (keys.has(`${entry.type} ${entry.id}`) ? { ...entry, auth } : entry));
  };
  // Whatever department is asked for holds Bob, Gone and Team. A question about ids leaves out
  // those without a name, so member 8 is listed with a right that no answer names.
  const nimbra_message = (name: string, { type, list }: { type: number; list: string[] }) => ({
    result: name.endsWith("getSubDepartmentsForNimbra")
      ? [node(1, "5"), node(1, "9"), node(2, "3")]
      : list.filter((id) => `${type} ${id}` in names).map((id) => node(type, id)),
  });
  // 3 is also the id of the department Team, which has to stay: only members are dropped for
  // having left.
  const quitList = ["9", "3"];
  const menuOf = ({ isDepartment }: ListedEntry) => [isDepartment ? spaceLevelItems.slice(1) : spaceLevelItems];
  const props = { quitList, menuOf, levelNames: AuthText, onChoose };
  const { root } = await openTestPage(() => h(MemberTree, { ...props, authList: authList.value }), {
    shell: { answers: { nimbra_message } },
  });
  await vi.waitFor(() => expect(root.querySelectorAll("[role=treeitem]")).toHaveLength(entries.length));
  const rows = (): HTMLElement[] => [...root.querySelectorAll<HTMLElement>("[role=treeitem]")];
  const press = async (at: number, kind = "click", init: MouseEventInit = {}): Promise<void> => {
    rows()[at]?.dispatchEvent(new MouseEvent(kind, { bubbles: true, cancelable: true, ...init }));
    await flushPromises();
  };
  const menu = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>("[role^=menuitem]")];
  // Cuts the right out of the row's text by its first character and the two that follow, as in
  // 可下载.
  const shown = () =>
    rows().map((row) => `${row.querySelector(".nb_member_name")?.textContent} ${row.textContent?.match(/(可|仅|管).{2}/)?.[0]}`);
  return { authList, chosen, press, menu, shown };
}

test("everybody with a right is listed, also whom nobody can name; those in a department have its right", async () => {
  const { press, shown, authList } = await open([2, "7", 2], [1, "8", 1], [1, "7", 3]);
  // The entries were given with the department first; the rows put the manager first, then other
  // members, then departments. Member 8 stands under its id.
  expect(shown()).toEqual(["Ann 管理员", "8 可下载", "Sales 可编辑"]);
  document.querySelector<HTMLElement>("[role=treeitem]:last-child button.nb_level")?.click(); // its menu opens, not the department
  await flushPromises();
  expect(shown()).toHaveLength(3);
  await press(2);
  expect(shown().slice(2)).toEqual(["Sales 可编辑", "Bob 可编辑", "Team 可编辑"]);
  // Bob gets an entry of his own, so his row below Sales shows 1, while Team goes on following
  // Sales, from 2 to 4.
  authList.value = [...authList.value.map((entry) => ({ ...entry, auth: 4 })), { type: 1, id: "5", auth: 1 }];
  await flushPromises();
  expect(shown().slice(2)).toEqual(["Sales 仅预览", "Bob 可下载", "Team 仅预览"]);
});

test("several rows have the menu that all of them offer, and are changed together", async () => {
  // Drawn as Bob, Ann, Sales, since the manager comes first; so rows 1 and 2 below are Ann and
  // Sales.
  const { press, menu, chosen, shown } = await open([1, "7", 1], [2, "7", 1], [1, "5", 3]);
  await press(1);
  await press(2, "click", { ctrlKey: true });
  await press(0, "click", { ctrlKey: true }); // the manager stays out
  await press(2, "contextmenu");
  // The menu of departments lacks the first entry of the members' menu, so that entry is not
  // offered for Ann and Sales together.
  expect(menu().map((entry) => entry.querySelector(".nb_menu_name")?.textContent)).toEqual([
    "将所选成员设置为可下载",
    "将所选成员设置为仅预览",
  ]);
  menu()[1]?.click();
  await flushPromises();
  // One call covers both rows, and the keys tell the two 7s apart.
  expect(chosen).toEqual([["member 7,department 7", 4]]);
  expect(shown()).toEqual(["Bob 管理员", "Ann 仅预览", "Sales 仅预览"]);
});
