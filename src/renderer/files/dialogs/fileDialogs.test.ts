/*
 * Checks how a file's history is worded, which versions can be fetched, and how the dialog of the
 * file hub changes its storage time. The first tests call plain functions with made-up records.
 * The later ones mount the dialog through `openFileHub`, click through it by the texts on view,
 * and compare the calls that reached the fake service.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { FileHistoryRecord } from "@/common/contract/fileManager";
import { describeRecord } from "@/renderer/files/dialogs/describeRecord";
import FileHubDialog from "@/renderer/files/dialogs/FileHubDialog.vue";
import { fileVersions } from "@/renderer/files/dialogs/fileVersions";
import { createI18n } from "@/renderer/i18n/i18n";
import { getCreationDesc } from "@/renderer/items/fileItemRules";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * `oper_type` and `share_auth` have no default, and the cast hides that. Each test has to give the
 * operation itself.
 */
const record = (fields: Partial<FileHistoryRecord>): FileHistoryRecord =>
  ({ store_id: "", file_name: "new", content: "", param_json: "", ver: 1, ...fields }) as FileHistoryRecord;

// Operations 23, 31 and 999 have no text of their own, so the server's `content` is used. Places
// without a value are removed, and with empty content the operation is unknown.
test.each([
  { name: "upload", fields: { oper_type: 1 }, type: 2, want: "上传了文件" },
  { name: "new document", fields: { oper_type: 0 }, type: 20, want: "创建了文档" },
  { name: "rename", fields: { oper_type: 7 }, type: 1, want: "重命名为：new" },
  {
    name: "text with values",
    fields: { oper_type: 23, content: "给{who}", param_json: '{"who":"Mia"}' },
    type: 2,
    want: "给Mia",
  },
  { name: "unreadable values", fields: { oper_type: 23, content: "给{who}看", param_json: "{who" }, type: 2, want: "给看" },
  { name: "no values", fields: { oper_type: 31, content: "给{who}看", param_json: "null" }, type: 2, want: "给看" },
  { name: "rights", fields: { oper_type: 6 }, type: 2, want: "更新了权限" },
  { name: "a link's rights", fields: { oper_type: 16, share_auth: 2 }, type: 2, want: "将分享链接权限修改为：所有人" },
  { name: "a link's rights, unsaid", fields: { oper_type: 16 }, type: 2, want: "更新了权限" },
  { name: "unheard of", fields: { oper_type: 999 }, type: 2, want: "未知操作" },
])("says what somebody did with a file: $name", ({ fields, type, want }) => {
  expect(describeRecord(record(fields), { type }, createI18n().translate)).toBe(want);
});

// A rename (7) or new rights (6) don't bring an entry into being, so the word for its beginning is
// expected instead.
test.each([
  { name: "renamed since", type: 2, operateType: 7, want: "上传" },
  { name: "copied here", type: 2, operateType: 3, want: "复制" },
  { name: "a folder with new rights", type: 1, operateType: 6, want: "创建" },
])("details say how a file came to be, and blame nobody for what others did: $name", ({ want, ...file }) => {
  expect(getCreationDesc(file)).toBe(want);
});

// Five records make three versions: the one with `ver` 0 is dropped and the two of version 2
// become one, which takes `b` from the update rather than nothing from the move. The rename offers
// no download although it has a `store_id`.
test("a version can be fetched when a record holds its content and the member may download files", () => {
  const records = [
    record({ ver: 3, oper_type: 7, store_id: "c" }),
    record({ ver: 2, oper_type: 4 }),
    record({ ver: 2, oper_type: 13, store_id: "b" }),
    record({ ver: 0, oper_type: 13, store_id: "x" }),
    record({ ver: 1, oper_type: 1, store_id: "" }),
  ];
  const fetched = (type: number, mayDownload: boolean) =>
    fileVersions(records, { type }, mayDownload).map(({ ver, downloadFile }) => [ver, downloadFile?.store_id]);
  expect(fetched(2, true)).toEqual([[3, undefined], [2, "b"], [1, undefined]]); // prettier-ignore
  for (const [type, mayDownload] of [
    [1, true],
    [20, true],
    [2, false],
  ] as const)
    expect(fetched(type, mayDownload).map(([, id]) => id)).toEqual([undefined, undefined, undefined]);
});

/**
 * Without `time` the dialog starts at 15 days, as the tests below rely on.
 */
async function openFileHub(answer: FakeService, time?: number) {
  const asked: string[] = [];
  const { store, platform } = await openTestPage(FileHubDialog, {
    service: (method, args) => {
      // Other calls are answered but not recorded. An entry reads like `updateFilehubTime
      // 7776000`, with the time in seconds.
      if (/FilehubTime|FilehubExpired/.test(method)) asked.push(`${method.split(".")[1]} ${String(args[0])}`);
      return answer(method, args);
    },
    prepare: (page) => page.store.commit("folder_updateFileHubInfo", { time }),
  });
  const press = async (selector: string, text: string) => {
    const found = [...document.querySelectorAll<HTMLElement>(selector)].find((one) => one.textContent?.trim() === text);
    if (!found) throw new Error(`${text} is not on view`);
    found.click();
    await flushPromises();
  };
  // `from` is also a check: `press` throws unless the button shows this time at the moment.
  const choose = async (from: string, to: string) => {
    await press("button.nb_level", from);
    await press("[role^=menuitem]", to);
  };
  return { asked, store, press, choose, leavePlace: () => platform.invoke.cancel() };
}

test("whoever shortens the time of the file hub is asked about the files that it would delete", async () => {
  const expiring = { filehub_expire_files: [{ file_id: "f1", file_type: 2, name: "old.zip" }] };
  const hub = await openFileHub((method) => (method.endsWith("getFilehubExpiredFile") ? expiring : undefined));
  // A longer time deletes nothing, so it is saved without a question: 90 × 86,400 = 7,776,000.
  await hub.choose("15天", "90天");
  expect(hub.asked).toEqual(["updateFilehubTime 7776000"]);

  await hub.choose("90天", "30天");
  await hub.press("button", "暂不设置");
  expect(hub.asked.slice(1)).toEqual(["getFilehubExpiredFile 2592000"]);
  await hub.choose("90天", "30天");
  await hub.press("button", "确认");
  // Before this stand the first update and two questions, one for each attempt at 30 days.
  expect(hub.asked.slice(3)).toEqual(["updateFilehubTime 2592000"]);
  expect(hub.store.state.folder.filehubExpireTime).toBe(2_592_000);
});

test("whoever goes to another space meanwhile is asked all the same, also when nothing expired until now", async () => {
  const expiring = { filehub_expire_files: [{ file_id: "f1", file_type: 2, name: "old.zip" }] };
  let finish = (): void => {};
  // The answer is held back until `finish` is called, so that the place can be left between
  // question and answer.
  const answer: FakeService = (method) =>
    method.endsWith("getFilehubExpiredFile") ? new Promise((resolve) => (finish = () => resolve(expiring))) : undefined;
  const hub = await openFileHub(answer, 0);
  // Time 0 stands for permanent storage. Going from there to 30 days is a shortening, although the
  // number grows.
  await hub.choose("永久存储", "30天");
  hub.leavePlace();
  finish();
  await flushPromises();
  expect(hub.asked).toEqual(["getFilehubExpiredFile 2592000"]);
  expect(document.body.textContent).toContain("old.zip");
});

test("a time that the server refuses is not shown", async () => {
  const hub = await openFileHub((method) => {
    if (method.endsWith("updateFilehubTime")) throw -1;
  });
  // The update is refused, so both the button and the store must still have 15 days, or 1,296,000
  // seconds.
  await hub.choose("15天", "30天");
  expect(document.querySelector("button.nb_level")?.textContent).toContain("15天");
  expect(hub.store.state.folder.filehubExpireTime).toBe(1_296_000);
});
