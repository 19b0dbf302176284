/*
 * Checks the template store, once through groupTemplates alone and otherwise in the mounted window
 * with a fake service. openStore goes to the store's route before mounting, with a space and a
 * folder in the query, and returns a reader of the names on show. The tests then follow a member
 * who makes a document, renames a template or replaces a public one, and compare the page with the
 * calls that were made.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, onTestFinished, test } from "vitest";
import { createMemoryHistory } from "vue-router";
import type { DocTemplate } from "@/common/contract/documentServices";
import { templateUpkeep } from "@/common/packageFacts";
import App from "@/renderer/pages/lettrio/App.vue";
import { createLettrioRouter } from "@/renderer/pages/lettrio/router";
import { groupTemplates } from "@/renderer/pages/lettrio/templates/groupTemplates";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Type 1 is kind 0 for groupTemplates, which takes one off; the order is text, as from the server.
 */
const template = (tpl_name: string, fields: Partial<DocTemplate> = {}): DocTemplate =>
  ({ tpl_id: `id-${tpl_name}`, tpl_name, type: 1, cata: "", order: "1", thumbnail: "", ...fields }) as DocTemplate;

async function openStore(focusTab: string, answer: FakeService) {
  const router = createLettrioRouter(() => {}, createMemoryHistory());
  // Done before mounting, so the store is the first page that the window draws.
  await router.push({ name: "templateStore", query: { focusTab, spaceId: "s", folderId: "s_d1" } });
  const page = await openTestPage(App, {
    service: answer,
    shell: { modules: { loginAccount: { corpId: "8", vid: "5" } } },
    prepare: ({ app }) => app.use(router),
  });
  const names = (): unknown[] => [...page.root.querySelectorAll(".lettrio_store li > span")].map((name) => name.textContent);
  return { ...page, names };
}

test("categories and templates come by the server's numbers, which are text", () => {
  const listed = [
    template("last", { cata: "b", order: "10" }),
    template("sheet", { cata: "b", order: "1", type: 2 }),
    template("second", { cata: "b", order: "9" }),
    template("first", { cata: "a", order: "2" }),
  ];
  // Kind 0 leaves out "sheet", whose type is 2. The rest sorts as 2, 9, 10, so category a comes
  // first; compared as text, "10" would stand before "2" and "9".
  const groups = groupTemplates(listed, 0).map(({ label, list }) => [label, ...list.map(({ tpl_name }) => tpl_name)]);
  expect(groups).toEqual([
    ["a", "first"],
    ["b", "second", "last"],
  ]);
});

test("a document is made from a template where the member came from", async () => {
  const made: unknown[][] = [];
  const { root, names } = await openStore("xls", (method, args) => {
    // push returns the new length, here 1, so the && goes on to the document as the answer.
    if (method === "FileOperator.createExcel") return made.push(args as unknown[]) && { doc_id: "e2_1", doc_url: "" };
    return method === "DocManager.getTmlList"
      ? { tpl_info_all: [template("考勤表模板", { type: 2, user_level: 2 })], tpl_info_custom: [] }
      : undefined;
  });
  await expect.poll(names).toEqual(["空白表格", "考勤表模板"]);
  root.querySelector<HTMLElement>("[aria-label=考勤表模板]")?.click();
  // The document takes the template's name without its ending "模板", and the space and folder come
  // from the query that opened the store.
  await expect.poll(() => made).toEqual([["考勤表", "8", "s", "s_d1", "id-考勤表模板", 2]]);
});

test("a document from the store is for the chat that the member has come from", async () => {
  const { root, bridge } = await openStore("doc", (method) => {
    if (method === "FileOperator.createWord") return { doc_id: "w2_1", doc_url: "https://drive.test/?docid=w2_1" };
    return method === "DocManager.getTmlList" ? { tpl_info_all: [], tpl_info_custom: [] } : undefined;
  });
  // The chat arrives with a move to home, and the store is entered again from there: its id has to
  // outlast that change of page.
  bridge.emit("redirectRouter", { name: "home", query: { createFromConvId: "7", createFromConvName: "核心组" } });
  const press = (text: string): void =>
    [...root.querySelectorAll("button")]
      .find((one) => (one.getAttribute("aria-label") ?? one.textContent)?.trim() === text)
      ?.click();
  await expect.poll(() => root.textContent).toContain("更多模板");
  press("更多模板");
  await expect.poll(() => root.textContent).toContain("空白文档");
  press("空白文档");
  const opened = () => bridge.sent.find(([name]) => name.includes("openlettrio"))?.[1];
  // The address that the service gave has no chat in it; the id must have been added before the
  // document is opened.
  await expect.poll(opened).toMatchObject({ url: expect.stringContaining("&createFromConvId=7&") });
});

test("an own template that the server does not rename keeps the new name in its field, and one made elsewhere comes by itself", async () => {
  let own = [template("甲")];
  const { root, bridge, names } = await openStore("custom", (method) => {
    if (method === "DocManager.renameTml") throw -1;
    return method === "DocManager.getTmlList" ? { tpl_info_all: [], tpl_info_custom: own } : undefined;
  });
  await expect.poll(names).toEqual(["甲"]);
  root.querySelector(".lettrio_store li")?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
  await flushPromises();
  const entries = [...document.querySelectorAll<HTMLElement>("[role=menuitem]")];
  entries.find(({ textContent }) => textContent?.trim() === "重命名")?.click();
  await flushPromises();
  const field = root.querySelector<HTMLInputElement>(".lettrio_store input");
  // Setting the value alone tells Vue nothing; the input event after it does.
  if (field) field.value = "乙";
  field?.dispatchEvent(new Event("input"));
  field?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  await flushPromises();
  expect(document.body.textContent).toContain("refused -1");
  // After the refusal the field stays open with what was typed, so the member can try again
  // without writing it anew.
  expect(root.querySelector<HTMLInputElement>(".lettrio_store input")?.value).toBe("乙");
  // Leaving the field brings back the old name, as the server never took the new one.
  field?.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  await expect.poll(names).toEqual(["甲"]);

  own = [...own, template("丙")];
  // No member's action leads to the new question: the notice alone makes the store ask for its
  // templates again.
  bridge.emit("receiveNoticeInfo", "", 0, { msg_detail: '{"type":301}' });
  await expect.poll(names).toEqual(["甲", "丙"]);
});

test("a maintainer replaces a public template, and the old one goes once the new one is there", async () => {
  // The list of the package itself, not a copy: what is added here holds for all code that reads
  // it.
  const members = templateUpkeep.members as string[];
  const asked: unknown[] = [];
  let isRefused = true;
  const { root, store, names } = await openStore("doc", (method, [first]) => {
    if (method === "DocManager.getTmlList") return { tpl_info_all: [template("周报")], tpl_info_custom: [] };
    if (method === "FileManager.getLocalPathByFileRemoteId") return "/drive/templates";
    if (method === "DocManager.getSourceData")
      return { code: 0, msg: "", body: JSON.stringify([template("周报", { title: "new" }), template("日报")]) };
    if (!/addTmlByTml|deleteTml/.test(method)) return undefined;
    // A refused call throws before it is recorded, so `asked` holds only what the server accepted.
    if (isRefused) throw -1;
    return asked.push(first);
  });
  await expect.poll(names).toContain("周报");
  const press = async (text: string) => {
    const found = [...document.querySelectorAll<HTMLElement>("[role=menuitem], button")];
    // The last match wins, so a button of the dialog opened latest is pressed rather than an
    // earlier one with the same text.
    found.findLast(({ textContent }) => textContent?.trim() === text)?.click();
    await flushPromises();
  };
  const openMenu = async () => {
    // Index 0 is the blank document, index 1 the public template.
    root.querySelectorAll(".lettrio_store li")[1]?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
    await flushPromises();
  };
  await openMenu();
  // Neither condition holds yet: the member is not among the maintainers, and the mode is off.
  expect(document.querySelector("[role=menuitem]")).toBeNull();
  members.push("5");
  // Runs even when the test fails, so the added maintainer does not leak into other tests.
  onTestFinished(() => void members.pop());
  store.commit("modifyEnableModel", true);
  // The first round is refused and must leave the store fit for a second try; the second goes
  // through.
  for (const refuses of [true, false]) {
    isRefused = refuses;
    await openMenu();
    await press("更新公共模板");
    await press("确定");
  }
  // The order counts: the new template is added before the old one is deleted, so the public is
  // never without it. "日报" is not added, since only the chosen template is replaced.
  expect(asked).toEqual([expect.objectContaining({ title: "new", platform: 1 }), "id-周报"]);
});
