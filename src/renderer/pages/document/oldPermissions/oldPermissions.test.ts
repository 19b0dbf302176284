import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { h } from "vue";
import type { DocSetting } from "@/common/contract/documentServices";
import AuthManageDialog from "@/renderer/pages/document/oldPermissions/AuthManageDialog.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const named = {
  doc_auth: 3,
  vid_list: [{ id: "7", auth: 1 }],
  party_list: [{ id: "11", auth: 2 }],
  room_list: [],
} as const;

/** Halyx knows nobody's name, and its picker answers `picked`. */
async function openDialog(setting: Partial<DocSetting>, picked: object = {}) {
  const saves: DocSetting[] = [];
  const told: number[] = [];
  const closed: true[] = [];
  const server = { isDown: false };
  const Page = () =>
    h(AuthManageDialog, {
      docId: "12_hx",
      name: "节目单",
      tellPage: (docAuth) => void told.push(docAuth),
      onClose: () => closed.push(true),
    });
  const halyx = (name: string): object => {
    if (name === "halyx/selectContacts") return picked;
    throw new Error("Halyx has ended");
  };
  await openTestPage(Page, {
    shell: { answers: { nimbra_message: halyx } },
    service: (method, [change]) => {
      if (method === "DocManager.docInfo") return server.isDown ? undefined : { setting };
      if (method !== "DocManager.docMgr") return undefined;
      if (server.isDown) return undefined;
      saves.push(JSON.parse((change as { readonly setting: string }).setting) as DocSetting);
      return {};
    },
  });
  const press = async (text: string): Promise<void> => {
    const all = [...document.querySelectorAll<HTMLElement>("button, [role=option], [role=menuitem], [role=menuitemradio]")];
    all.findLast((one) => one.textContent?.trim() === text)?.click();
    await flushPromises();
  };
  const choose = async (from: string, to: string): Promise<void> => {
    await press(from);
    await press(to);
  };
  return { saves, told, closed, server, press, choose, text: () => document.querySelector(".nb_dialog")?.textContent ?? "" };
}

test("who has a right of their own keeps it when others are added, also while Halyx names nobody", async () => {
  const picked = { selectedContacts: [{ id: 7 }, { id: 8 }], selectedDepartments: [{ id: 11 }], selectedConversations: [] };
  const { saves, press, text } = await openDialog(named, picked);
  expect(text()).toContain("7可编辑");
  await press("添加成员");
  expect(saves).toEqual([
    expect.objectContaining({
      doc_auth: 3,
      vid_list: [
        { id: "7", auth: 1 },
        { id: "8", auth: 2 },
      ],
      party_list: named.party_list,
    }),
  ]);
});

test("after a failed save the dialog and the document show what the server has", async () => {
  const { saves, told, server, choose, text } = await openDialog(named);
  server.isDown = true;
  await choose("指定成员", "全部企业成员 · 可编辑");
  expect([told, saves]).toEqual([[2, 3], []]);
  expect(text()).toContain("7可编辑");
  expect(document.body.textContent).toContain("修改失败");
});

test("a choice of members without any becomes the owner's alone, once that is agreed to", async () => {
  const { saves, closed, choose, press } = await openDialog({ doc_auth: 1, show_water_mark: true });
  await choose("全部企业成员 · 仅浏览", "指定成员");
  expect(saves).toEqual([]);
  document.querySelector<HTMLElement>(".nb_dialog_close")?.click();
  await flushPromises();
  await press("取消");
  expect(closed).toEqual([]);
  document.querySelector<HTMLElement>(".nb_dialog_close")?.click();
  await flushPromises();
  await press("确认");
  expect(saves).toEqual([expect.objectContaining({ doc_auth: 4, show_water_mark: false })]);
  expect(closed).toEqual([true]);
});
