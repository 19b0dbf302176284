/*
 * Checks the contact tree by what its user sees and what its listeners hear, against a fixture
 * directory. Each test mounts the tree with open(), acts through the helpers that come back, and
 * compares the visible rows with two logs, `chosen` and `told`. The directory's `answers`,
 * `names`, `departments` and `places` can be changed while the page is open, and so play the
 * server and colleagues. `told` takes component events and the bus's entry on view in one
 * sequence, so later slices of it count on what earlier steps have logged.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import type { DirectoryRow } from "@/common/contract/directoryRow";
import { busKey, type Bus } from "@/renderer/bus/bus";
import type { PropsOf } from "@/renderer/components/overlay/stage";
import ContactTree from "@/renderer/members/ContactTree.vue";
import { createDirectory } from "@/renderer/members/directory.fixture";
import { openTestPage } from "@/renderer/testPage.fixture";

async function open(props: PropsOf<typeof ContactTree>, directory = createDirectory()) {
  const chosen: string[] = [];
  const told: string[] = [];
  const listeners = {
    onTreeNodeClick: (row: DirectoryRow, isChecked: boolean) => chosen.push(`${row.name} ${isChecked}`),
    onConfirm: () => told.push("confirm"),
    onNoOneMoreContactInCorp: () => told.push("nobody"),
    onStartContactAdmin: () => told.push("adding"),
    onStartContactDetailAdmin: () => told.push("card"),
  };
  let bus!: Bus;
  const page = await openTestPage(() => h(ContactTree, { ...props, ...listeners }), {
    service: directory.service,
    // No component here could inject the bus, so it is taken from what the app provides. Listening
    // starts in this hook, early enough for the entry that the tree puts on view by itself while
    // open() runs.
    prepare: ({ app }) => {
      bus = app._context.provides[busKey as symbol] as Bus;
      bus.on("contact_updateCurTreeNodeInfo", (row) => told.push(row.name));
    },
  });
  const { root, store } = page;
  // Closed branches can stay in the DOM below an inline style with "none". closest() begins at the
  // row itself, so a row that is hidden directly is left out too.
  const rows = () => [...root.querySelectorAll<HTMLElement>("[role=treeitem]")].filter((row) => !row.closest("[style*=none]"));
  const shown = () =>
    rows().map((row) => {
      const box = row.querySelector("[role=checkbox]");
      return `${row.querySelector(".nb_ellipsis")?.textContent}${box ? ` ${box.getAttribute("aria-checked")}` : ""}`;
    });
  const click = async (name: string, at = 0): Promise<void> => {
    // `at` counts from 0 among the visible rows of that name. Where there is none, nothing is
    // clicked and nothing fails here; the assertion that follows has to notice.
    rows()
      .filter((row) => row.querySelector(".nb_ellipsis")?.textContent === name)
      [at]?.click();
    await flushPromises();
  };
  const field = () => root.querySelector<HTMLInputElement>("input")!;
  // Flushes nothing, unlike `click` and `press`: the caller has to wait for the search.
  const type = (text: string): void => {
    field().value = text;
    field().dispatchEvent(new Event("input", { bubbles: true }));
  };
  const press = async (key: string): Promise<void> => {
    field().dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    await flushPromises();
  };
  // Lets the first load settle, so that `told` already holds what opening causes when a test
  // compares it right away.
  await flushPromises();
  return { ...page, bus, directory, store, rows, shown, click, type, press, chosen, told };
}

test("without anything stored the tree says what is the matter, and comes once the directory is there", async () => {
  const directory = createDirectory();
  const { answers } = directory;
  answers["LoginManager.checkContactTicket"] = () => false;
  const { root, store, shown } = await open({ fromDialog: true }, directory);
  expect(root.textContent).toContain("组织架构数据加载失败");
  answers["LoginManager.checkContactTicket"] = () => true;
  answers["PartyManager.getCliVersion"] = () => "";
  root.querySelector("button")?.click();
  await flushPromises();
  expect(root.textContent).toContain("组织架构同步中...");
  // No second click follows: the commit alone has to bring the tree in place of the message.
  store.commit("contact_updateContactDataReady", { contactDataReady: true, contactDataSyncing: false });
  await vi.waitFor(() => expect(shown()).toContain("Acme"));
  // Nobody loses it again while the next sync runs, or when that fails.
  store.commit("contact_updateContactDataReady", { contactDataReady: true, contactDataSyncing: true });
  store.commit("contact_updateContactDataFailFlag", { contactDataFailFlag: true });
  await flushPromises();
  expect(shown()).toContain("Acme");
});

test("a directory without a key asks for another sign-in", async () => {
  const directory = createDirectory();
  directory.answers["LoginManager.checkContactTicket"] = () => "";
  const leave = vi.fn();
  directory.answers["LoginManager.forceToLoginPage"] = leave;
  const { root } = await open({ fromDialog: true }, directory);
  // Compares the whole text, so no rows may stand beside the message and its button.
  expect(root.textContent).toBe("通讯录数据库校验不通过重新登录");
  root.querySelector("button")?.click();
  await flushPromises();
  expect(leave).toHaveBeenCalledWith("checkContactTicketFail");
});

test("friends are there without any directory; who is alone in the company is told so", async () => {
  const directory = createDirectory();
  const { answers } = directory;
  answers["LoginManager.checkContactTicket"] = () => false;
  answers["PartyManager.getTkFriend"] = () => [{ userId: "f", name: "Mia", iconurl: "", leaf: true }];
  const friends = await open({ fromDialog: true, isGetTkFriendMode: true }, directory);
  await friends.click("Mia");
  expect([friends.shown(), friends.chosen]).toEqual([["Mia true"], ["Mia true"]]);

  // One directory object serves all three pages, so an override stays in force until it is
  // replaced: the count of 1 holds for both pages opened below.
  answers["LoginManager.checkContactTicket"] = () => true;
  answers["PartyManager.getUsersCount"] = () => 1;
  expect((await open({ fromDialog: true }, directory)).told).toEqual(["nobody"]);
  expect((await open({ fromDialog: true, fromAdmin: true }, directory)).told).toEqual([]);
});

test("whoever sits in two departments is chosen in both, and the choice is taken back in both", async () => {
  // Bob, 8, starts out checked and disabled. Tests, 3, is in the disabled and the enabled ids at
  // once.
  const { shown, click, chosen } = await open({
    fromDialog: true,
    checkedIds: ["8"],
    disabledIds: ["8", "3"],
    enabledIds: ["3"],
  });
  expect(shown()).toEqual(["Acme", "Sales false", "Ann false", "Bob true", "Tests false"]);
  await click("Ann");
  // Opens Tests and leaves its box as it is. Only now does Ann's second row show, checked already
  // by the click on her first.
  await click("Tests");
  // Sales stays false although Ann and Bob below it are both true: its box does not sum up its
  // members.
  expect(shown()).toEqual(["Acme", "Sales false", "Ann true", "Bob true", "Tests false", "Ann true"]);
  await click("Ann", 1);
  // Bob is disabled, so his box stays true and `chosen` gets nothing for him.
  await click("Bob");
  expect(shown()).toEqual(["Acme", "Sales false", "Ann false", "Bob true", "Tests false", "Ann false"]);
  // One event for each choice, not for each row, though two rows of Ann change.
  expect(chosen).toEqual(["Ann true", "Ann false"]);
});

test("Enter takes the first one found for the text in the box, once; a late answer for another text is none", async () => {
  const directory = createDirectory();
  const search = directory.answers["PartyManager.searchUserDepartment"]!;
  let answerFirst = (): void => {};
  // Holds back the answer for "A" until answerFirst() is called, while "B" is answered at once; so
  // the answers arrive in the opposite order of the questions.
  directory.answers["PartyManager.searchUserDepartment"] = async (text: string) => {
    if (text === "A") await new Promise<void>((resolve) => (answerFirst = resolve));
    return search(text);
  };
  const { type, press, shown, chosen, told } = await open({ fromDialog: true }, directory);
  type("A");
  // Gives the search for "A" time to be asked for. Typed over at once it might never be sent, and
  // answerFirst would still be the empty function, with no late answer to test.
  await new Promise((resolve) => setTimeout(resolve, 350));
  type("B");
  await vi.waitFor(() => expect(shown()).toEqual(["Bob false"]));
  answerFirst();
  await flushPromises();
  expect(shown()).toEqual(["Bob false"]);
  await press("Enter");
  await press("Enter");
  // The second Enter does not take Bob back, which would add "Bob false"; both presses together
  // bring one confirm.
  expect([chosen, told]).toEqual([["Bob true"], ["confirm"]]);
  expect(shown()).toContain("Bob true");
});

test("the address book opens on the company, and a card follows what the server says of its member", async () => {
  const { click, told, directory, shown } = await open({});
  expect(told).toEqual(["card", "Acme"]);
  const { answers, names, places } = directory;
  // The directory changes during the call, so what the tree has read before is outdated once the
  // answer arrives. Hence Bob is told twice: as "Bob" with his card, then as "Bobby" without
  // another.
  answers["PartyManager.updateUserInfo"] = () => {
    names[8] = "Bobby";
    return [{ member: {} }];
  };
  await click("Sales");
  await click("Bob");
  expect(told.slice(2)).toEqual(["card", "Sales", "card", "Bob", "Bobby"]);
  expect(shown()).toContain("Bobby");

  // Ann is reported as deleted and is gone from Sales: her card opens first, then the view falls
  // back to that department. 2 + 5 entries were logged before, hence slice(7).
  answers["PartyManager.updateUserInfo"] = () => {
    places[2] = ["8"];
    return [{ is_delete: true, member: {} }];
  };
  await click("Ann");
  expect(told.slice(7)).toEqual(["card", "Ann", "card", "Sales"]);
  expect(shown()).toEqual(["Acme", "Sales", "Bobby", "Tests"]);
});

test("the address book opens on the company, also where members stand beside it", async () => {
  const directory = createDirectory();
  directory.places[0] = ["8"];
  expect((await open({}, directory)).told).toEqual(["card", "Acme"]);
});

test("after a sync the entry on view is what colleagues have made of it", async () => {
  const { click, told, directory, store } = await open({});
  const { answers, departments, places } = directory;
  // Worked out from `places` at each call, to agree with the edits below: once places[2] is ["7"],
  // department 2 is no longer found for member 8.
  answers["PartyManager.getPartyIdListByUin"] = (uin: string) => Object.keys(places).filter((id) => places[id]?.includes(uin));
  // The map of parents is read here, so the directory has to be edited before this is called.
  const sync = async (): Promise<void> => {
    const partyIdParentIdObject = answers["PartyManager.getPartyIdParentIdList"]!() as object;
    store.commit("contact_updatePartyIdToParentId", { partyIdParentIdObject });
    await flushPromises();
  };
  await click("Sales");
  // Emptied in place, because the listeners push into this very array.
  told.length = 0;
  // Name and parent. A rename tells the new name without a "card", since the same entry stays on
  // view.
  departments[2] = ["Sellers", "1"];
  await sync();
  expect(told.splice(0)).toEqual(["Sellers"]);
  await click("Bob");
  told.length = 0;
  // Takes Bob, who is on view, out of the department; the view moves to the department itself.
  places[2] = ["7"];
  await sync();
  expect(told.splice(0)).toEqual(["card", "Sellers"]);
  // With the department gone as well, the view goes up to the company.
  delete departments[2];
  await sync();
  expect(told).toEqual(["card", "Acme"]);
});

test("an administrator's edits show in the tree and concern the entry that was edited, whatever is on view by now", async () => {
  const { bus, click, told, directory, shown, store } = await open({ isDiskcorp: true, admin: true });
  const { departments, names, places } = directory;
  // This page begins with adding instead of the company's card; that one entry is why the next
  // slice starts at 1.
  expect(told).toEqual(["adding"]);
  await click("Sales");
  await click("Tests");
  departments[2] = ["Sellers", "1"];
  // The event carries only the id, so the new name is in the directory before it. Tests is on view
  // by now, hence `told` must stay at 1 + 4 entries.
  bus.emit("contact_editGroup", "2");
  await flushPromises();
  expect([shown(), told.slice(1)]).toEqual([
    ["Acme", "Sellers", "Ann", "Bob", "Tests", "Ann"],
    ["card", "Sales", "card", "Tests"],
  ]);

  // Tests is open and stands last, so its newest member becomes the last row. Unlike the renamed
  // group, a member just added comes on view.
  names[9] = "Cid";
  places[3]?.push("9");
  bus.emit("contact_addUser", "9", ["3"], "save");
  await flushPromises();
  expect([shown().at(-1), told.slice(5)]).toEqual(["Cid", ["card", "Cid"]]);

  // Whoever leaves a changed form is asked first.
  bus.on("contact_isChange", () => store.commit("contact_getEditIsChanged", { editIsChanged: true }));
  // As the listener above marks the form as changed, the click on Sellers raises a dialog. Its
  // button is sought in the whole document, not just below the page's root.
  const answer = async (text: string): Promise<void> => {
    await click("Sellers");
    [...document.querySelectorAll<HTMLElement>("[role=alertdialog] button")]
      .find((one) => one.textContent?.includes(text))
      ?.click();
    await flushPromises();
  };
  await answer("留在此页");
  // Still 1 + 4 + 2 entries: staying tells nothing, and Cid remains the current row.
  expect([told.length, document.querySelector(".is-current")?.textContent]).toEqual([7, expect.stringContaining("Cid")]);
  await answer("离开此页");
  expect(told.slice(7)).toEqual(["card", "Sellers"]);
});
