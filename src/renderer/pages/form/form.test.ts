/*
 * Checks that the form window opens the right address for a vote and for a template, and that the
 * query it was shown with is carried along. The addresses are read from what went over the bridge.
 */
import { expect, test, vi } from "vitest";
import FormWindow from "@/renderer/pages/form/FormWindow.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a vote and a form from a template open with what the link has said", async () => {
  // The id "c2_7" has to arrive in the address as templateId=7. The second template differs in
  // type, and for that it must not be listed.
  const template = {
    tpl_id: "c2_7",
    tpl_name: "活动报名",
    type: 3,
    cata: "信息收集",
    cata_order: "1",
    order: "1",
    thumbnail: "",
  };
  const answers: Readonly<Record<string, unknown>> = {
    "DocManager.getAllTmlList": {
      tpl_info_all: [template, { ...template, tpl_id: "1", tpl_name: "周报", type: 1 }],
      tpl_info_custom: [],
    },
    "RestManager.getAdminServerConfigExport": { url: "https://drive.test" },
  };
  const { root, bridge } = await openTestPage(FormWindow, { service: (method) => answers[method] });
  bridge.emit("showFormWindow", { name: "main-form", query: { source: "chat" } });
  // Searches all messages as text, so it doesn't depend on which call opens the address; at(-1) is
  // the latest one.
  const opened = () => JSON.stringify(bridge.sent).match(/https:[^"]*formcol[^"]*/g) ?? [];
  const press = (text: string) =>
    vi.waitFor(() => {
      const button = [...root.querySelectorAll("button")].find(({ textContent }) => textContent?.includes(text));
      (button ?? expect.fail(`no "${text}"`)).click();
    });
  await press("投票");
  await vi.waitFor(() => expect(opened().at(-1)).toMatch(/source=chat.*form_type=vote/));
  await press("活动报名");
  await vi.waitFor(() => expect(opened().at(-1)).toMatch(/source=chat.*templateId=7/));
  expect(root.textContent).not.toContain("周报");
});
