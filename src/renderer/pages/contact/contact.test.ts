/*
 * Runs the contact form and the contact card against a fake service, and checks what they send,
 * what they emit and what stays on view. Each test opens its page through `open`, which records
 * changing calls in `asked` and bus events in `told`. The tests then act on the real DOM, with
 * buttons found by their text and fields by their id. Where the time between request and answer
 * matters, a test holds the answer back in a promise that it settles itself.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import type { BusEvents } from "@/renderer/bus/busEvents";
import { useBus, type Bus } from "@/renderer/bus/bus";
import { DriveResult } from "@/common/wire/results";
import ContactDetail from "@/renderer/pages/contact/ContactDetail.vue";
import ContactEdit from "@/renderer/pages/contact/ContactEdit.vue";
import type { MemberRecord } from "@/renderer/members/memberRecord";
import { openTestPage } from "@/renderer/testPage.fixture";

const departments = [
  { id: "2", departmentId: "2", name: "研发" },
  { id: "3", departmentId: "3", name: "测试" },
];
/**
 * Her country code differs from the 86 that a new member's form sends, so a form that lost it
 * would show in the request.
 */
const mei: MemberRecord = { uin: "7", name: "韩梅", mobile: "61234567", internation_code: "852", partyList: departments };

type Answers = Readonly<Record<string, (...args: readonly any[]) => unknown>>;

/** Tells what the service was asked to change, and what the tree was told. */
async function open(page: () => unknown, answers: Answers = {}) {
  const asked: Array<readonly [method: string, ...args: readonly unknown[]]> = [];
  const told: unknown[] = [];
  // Assigned in `setup`, since the bus is fetched there; it is set by the time `openTestPage` is
  // done.
  let bus!: Bus;
  const component = {
    setup() {
      bus = useBus();
      const names: ReadonlyArray<keyof BusEvents> = [
        "contact_addUser",
        "contact_editUser",
        "contact_deleteUser",
        "contact_gobackContactInfo",
      ];
      // The outer component listens before the page inside it is rendered, so events from the
      // page's own start are recorded too.
      for (const name of names) bus.on(name, (...args: readonly unknown[]) => told.push([name, ...args]));
      return page;
    },
  };
  const { store } = await openTestPage(component, {
    shell: { modules: { loginAccount: { vid: "1", corpId: "8" } } },
    service(method, args) {
      const name = method.replace("PartyManager.", "");
      // `PartyManager.updateUser` is recorded as `updateUser`, and before its answer runs, so a
      // call that is refused stands in `asked` as well. Reads such as `getUsers` are left out, and
      // a method without an entry in `answers` yields undefined.
      if (/^(insert|update|delete)/.test(name)) asked.push([name, ...args]);
      return answers[name]?.(...args);
    },
    // The page starts as after a finished sync. The root's id "1" is also the department in which
    // the new member below is expected.
    prepare: ({ store: own }) => {
      own.commit("contact_updateContactDataReady", { contactDataReady: true, contactDataSyncing: false });
      own.commit("contact_getRootParty", { rootParty: { id: "1", partyid: "1", departmentId: "1", name: "Acme" } });
    },
  });
  return {
    asked,
    told,
    bus,
    store,
    press: async (text: string) => {
      // Of several buttons with the same text the last in the document is pressed, which favours a
      // dialog placed after the page. If there is none, nothing happens here and only a later
      // expectation fails.
      [...document.querySelectorAll("button")].findLast((button) => button.textContent?.trim() === text)?.click();
      await flushPromises();
    },
    type: (key: string, text: string): void => {
      const field = document.querySelector<HTMLInputElement>(`#contactEdit_${key}`)!;
      field.value = text;
      // Setting `value` from a script fires no event, so without this one the form's state would
      // not follow.
      field.dispatchEvent(new Event("input"));
    },
    faults: () => [...document.querySelectorAll("[role=alert]")].map(({ textContent }) => textContent),
  };
}

test("a member's number keeps its country, an account name outlives its rules, and a second press sends nothing", async () => {
  // Does nothing until the service is called; then it becomes the `resolve` of that call, and the
  // test decides when saving ends.
  let answer = (_places: readonly object[]): void => {};
  const form = await open(() => h(ContactEdit, { curTreeNode: { ...mei, acctid: "han-mei" } }), {
    updateUser: () => new Promise((resolve) => (answer = resolve)),
  });
  // The form responds by noting in the store whether it was edited: false while untouched, true
  // once the address differs.
  form.bus.emit("contact_isChange");
  expect(form.store.state.contact.editIsChanged).toBe(false);
  form.type("address", "江陵路");
  form.bus.emit("contact_isChange");
  expect(form.store.state.contact.editIsChanged).toBe(true);
  await form.press("保存");
  // The first request is still pending. `asked` is compared as a whole, so a second request would
  // fail the test.
  await form.press("保存");
  expect(form.asked).toEqual([
    ["updateUser", expect.objectContaining({ mobile: "61234567", internation_code: "852", addr: "江陵路", delPartyIdList: [] })],
  ]);
  answer([{ userId: "7" }]);
  // The event carries the member's id and the ids of both departments, and comes only after the
  // answer.
  await vi.waitFor(() => expect(form.told).toEqual([["contact_editUser", "7", ["2", "3"]]]));
});

test("who leaves a form that is being saved is asked until it has been saved, and no longer", async () => {
  let answer = (_places: readonly object[]): void => {};
  const form = await open(() => h(ContactEdit, { curTreeNode: mei }), {
    updateUser: () => new Promise((resolve) => (answer = resolve)),
  });
  const questions = (): number => document.querySelectorAll("[role=alertdialog]").length;
  form.type("address", "江陵路");
  await form.press("保存");
  // Saving is not over, so leaving has to raise a question first; `told` stays empty until the
  // answer.
  await form.press("取消");
  await vi.waitFor(() => expect(questions()).toBe(1));
  await form.press("取消"); // as the window's own button does, which no question covers
  await vi.waitFor(() => expect(questions()).toBe(2));
  expect(form.told).toEqual([]);
  // The answer alone closes both questions and lets the form go: no further button is pressed
  // before the go-back event.
  answer([{ userId: "7" }]);
  await vi.waitFor(() => expect(questions()).toBe(0));
  expect(form.told).toContainEqual(["contact_gobackContactInfo"]);
});

test("who is deleted is taken out of every department, also of one that came meanwhile", async () => {
  const form = await open(() => h(ContactEdit, { curTreeNode: mei }), {
    // The record names departments 2 and 3, the server 3 and 4. The request must hold both sets
    // with 3 only once: 2, 3, 4.
    getPartyIdListByUin: () => ["3", "4"],
    deleteUser: () => [],
  });
  await form.press("删除成员");
  await form.press("删除成员");
  await vi.waitFor(() => expect(form.told).toEqual([["contact_deleteUser", "7"]]));
  expect(form.asked).toEqual([["deleteUser", { vids: ["7"], partyids: ["2", "3", "4"] }]]);
});

test("a new member needs a name and a mobile number; what the server refuses stays in the form", async () => {
  const refuse = () => {
    throw DriveResult.mobileTaken;
  };
  const form = await open(() => h(ContactEdit), { insertUser: refuse });
  await form.press("保存并继续添加");
  // Both faults show at once and `asked` is empty: the fields are checked before anything is sent.
  expect([form.faults(), form.asked]).toEqual([["请填写姓名", "请填写正确的手机号"], []]);
  form.type("name", "李雷");
  form.type("mobilephone", "16600001111");
  await form.press("保存并继续添加");
  // Neither the country code nor the department was typed: 86 and the root's id are what the form
  // fills in by itself.
  expect(form.asked).toEqual([
    ["insertUser", expect.objectContaining({ name: "李雷", internation_code: "86", partyids: ["1"] })],
  ]);
  await vi.waitFor(() => expect(document.body.textContent).toContain("手机号已被企业其他成员占用"));
  // A refusal must not be announced on the bus as an added member, and the typed name must survive
  // it.
  expect([form.told, document.querySelector<HTMLInputElement>("#contactEdit_name")?.value]).toEqual([[], "李雷"]);
});

test("a department is deleted only when it is empty, and a taken name stays in its dialog", async () => {
  // `getUsers` hands out this very array, so emptying it later changes what the next check finds.
  const members = [{ userId: "7" }];
  const page = await open(() => h(ContactDetail, { admin: true, isDiskcorp: true }), {
    getDepartments: () => [],
    getUsers: () => members,
    updateGroup: () => {
      throw DriveResult.departmentNameTaken;
    },
  });
  const row = { id: "2", departmentId: "2", name: "研发", root: false };
  page.bus.emit("contact_updateCurTreeNodeInfo", row, "Acme", "8");
  await vi.waitFor(() => expect(document.querySelector("h2")?.textContent).toBe("研发"));
  await page.press("删除部门");
  expect(document.querySelector("[role=alertdialog]")?.textContent).toContain("请删除此部门下的成员或子部门后");
  // Closes the notice about the remaining member. Nothing was sent, as the whole of `asked` shows
  // further down.
  await page.press("确认");
  members.length = 0;
  await page.press("删除部门");
  await page.press("确认");
  // Two attempts but one `deleteGroup`: only the one made after the department became empty got
  // through.
  await vi.waitFor(() => expect(page.asked).toEqual([["deleteGroup", { partyids: ["2"] }]]));

  // The unchanged name is saved, and `updateGroup` throws whatever it is given; the dialog must
  // show the reason and keep its text.
  document.querySelector<HTMLElement>("[aria-label=修改部门名称]")?.click();
  await flushPromises();
  await page.press("保存");
  await vi.waitFor(() => expect(document.body.textContent).toContain("组织名已存在"));
  expect(document.querySelector<HTMLInputElement>("[role=dialog] input")?.value).toBe("研发");
});

test("the card shows the entry chosen last, however late another one is read", async () => {
  let answer = (_member: object): void => {};
  // The details of member 7 wait for `answer`, while those of 9 are there at once.
  const late = new Promise<object>((resolve) => (answer = resolve));
  const page = await open(() => h(ContactDetail, { admin: true, isDiskcorp: true }), {
    getUserDetail: (vid: string) => (vid === "7" ? late : { uin: "9", name: "李雷" }),
    getPartyListByUin: () => departments,
  });
  // Both entries are chosen without a pause, so the reading for 7 is already outdated when its
  // answer comes.
  for (const userId of ["7", "9"])
    page.bus.emit(
      "contact_updateCurTreeNodeInfo",
      { id: `2_${userId}`, userId, name: "", leaf: true, partyid: "2" },
      "Acme",
      "8",
    );
  await vi.waitFor(() => expect(document.querySelector("h2")?.textContent).toBe("李雷"));
  answer({ uin: "7", name: "韩梅" });
  await flushPromises();
  // The late answer for 7 has been handled by now and must not have replaced the card of 9.
  expect(document.querySelector("h2")?.textContent).toBe("李雷");
});
