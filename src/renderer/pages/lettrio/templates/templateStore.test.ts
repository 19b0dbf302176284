import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { createMemoryHistory } from "vue-router";
import type { DocTemplate } from "@/common/contract/documentServices";
import App from "@/renderer/pages/lettrio/App.vue";
import { createLettrioRouter } from "@/renderer/pages/lettrio/router";
import { groupTemplates } from "@/renderer/pages/lettrio/templates/groupTemplates";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const template = (tpl_name: string, fields: Partial<DocTemplate> = {}): DocTemplate =>
  ({ tpl_id: `id-${tpl_name}`, tpl_name, type: 1, cata: "", order: "1", thumbnail: "", ...fields }) as DocTemplate;

async function openStore(focusTab: string, answer: FakeService) {
  const router = createLettrioRouter(() => {}, createMemoryHistory());
  await router.push({ name: "templateStore", query: { focusTab, spaceId: "s", folderId: "s_d1" } });
  const { root, bridge } = await openTestPage(App, {
    service: answer,
    shell: { modules: { loginAccount: { corpId: "8", vid: "5" } } },
    prepare: ({ app }) => app.use(router),
  });
  const names = (): unknown[] => [...root.querySelectorAll(".lettrio_store li > span")].map((name) => name.textContent);
  return { root, bridge, names };
}

test("categories and templates come by the server's numbers, which are text", () => {
  const listed = [
    template("last", { cata: "b", order: "10" }),
    template("sheet", { cata: "b", order: "1", type: 2 }),
    template("second", { cata: "b", order: "9" }),
    template("first", { cata: "a", order: "2" }),
  ];
  const groups = groupTemplates(listed, 0).map(({ label, list }) => [label, ...list.map(({ tpl_name }) => tpl_name)]);
  expect(groups).toEqual([
    ["a", "first"],
    ["b", "second", "last"],
  ]);
});

test("a document is made from a template where the member came from", async () => {
  const made: unknown[][] = [];
  const { root, names } = await openStore("xls", (method, args) => {
    if (method === "FileOperator.createExcel") return made.push(args as unknown[]) && { doc_id: "e2_1", doc_url: "" };
    return method === "DocManager.getTmlList"
      ? { tpl_info_all: [template("考勤表模板", { type: 2, user_level: 2 })], tpl_info_custom: [] }
      : undefined;
  });
  await expect.poll(names).toEqual(["空白表格", "考勤表模板"]);
  root.querySelector<HTMLElement>("[aria-label=考勤表模板]")?.click();
  await expect.poll(() => made).toEqual([["考勤表", "8", "s", "s_d1", "id-考勤表模板", 2]]);
});

test("an own template that the server does not rename keeps its name, and one made elsewhere comes by itself", async () => {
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
  if (field) field.value = "乙";
  field?.dispatchEvent(new Event("input"));
  field?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  await flushPromises();
  await expect.poll(names).toEqual(["甲"]);
  expect(document.body.textContent).toContain("refused -1");

  own = [...own, template("丙")];
  bridge.emit("receiveNoticeInfo", "", 0, { msg_detail: '{"type":301}' });
  await expect.poll(names).toEqual(["甲", "丙"]);
});
