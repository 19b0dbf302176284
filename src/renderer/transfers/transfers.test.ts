/*
 * These tests mount the transfer record and the operation card on a test page whose service calls
 * are answered by the test itself. Changes then arrive as events, through `bridge.emit` for
 * missions and `platform.Sse.emit` for operations, and the tests read the rendered document and
 * the recorded calls. Clicks go through `press`, which finds a control by its visible text or
 * title. Two tests need no page and call `formatRemainTime` and `sortMissions` directly.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { TransformSubState as State } from "@/common/constants/fileItem";
import { MSG_OPERATION, OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import type { MissionRecord } from "@/common/contract/missionManager";
import { useBus } from "@/renderer/bus/bus";
import { createTranslator } from "@/common/texts/translator";
import { openTestPage } from "@/renderer/testPage.fixture";
import FileOperationCard from "@/renderer/transfers/FileOperationCard.vue";
import { formatRemainTime, sortMissions } from "@/renderer/transfers/missionTexts";
import TransmissionAssistant from "@/renderer/transfers/TransmissionAssistant.vue";

/**
 * `transmitTime` equals the id, so a mission with a higher id counts as the later one. `more` is
 * spread last and therefore overrides any default.
 */
const mission = (fileItemId: number, transformSubState: number, more: Partial<MissionRecord> = {}): MissionRecord => ({
  fileItemId,
  fileItemRemoteId: `f${fileItemId}`,
  roomId: "s",
  parentId: "d",
  name: `${fileItemId}.txt`,
  size: 1000,
  localPath: `/drive/${fileItemId}.txt`,
  versionState: 1,
  transformState: 1,
  transformSubState,
  syncByteCount: 0,
  signingProgress: 0,
  speed: 0,
  transmitTime: fileItemId,
  transmitErrorCode: 0,
  isClientUpload: true,
  isSaveAsMission: false,
  isP2PDownloading: false,
  ...more,
});

/**
 * Runs of white space shrink to one blank, so that line breaks in a template do not matter to the
 * expected texts.
 */
const shown = (): string => document.body.textContent?.replace(/\s+/g, " ") ?? "";
const names = (): readonly (string | undefined)[] =>
  [...document.querySelectorAll(".nb_assistantItem .nb_listRow_title")].map((name) => name.textContent);
/**
 * The last match in document order is clicked, which matters when two controls bear the same
 * label. Without a match nothing is clicked and nothing throws; only a later expectation of the
 * test would notice.
 */
async function press(text: string): Promise<void> {
  const all = [...document.querySelectorAll<HTMLElement>("button, [role^=menuitem]")];
  all.findLast((button) => button.textContent?.trim() === text || button.title === text)?.click();
  await flushPromises();
}

// The unit is settled before rounding: 59.6 seconds stay in seconds and read 60, while exactly 60
// become 1 minute. A speed of 0 allows no estimate and gives the dash.
test.each([
  { left: 59.4, speed: 1, text: "剩余 59 秒" },
  { left: 59.6, speed: 1, text: "剩余 60 秒" },
  { left: 60, speed: 1, text: "剩余 1 分" },
  { left: 86_400, speed: 1, text: "剩余 1 日" },
  { left: 10, speed: 0, text: "剩余 - 天" },
])("$left seconds are left: $text", ({ left, speed, text }) => {
  const translator = createTranslator(() => undefined);
  expect(formatRemainTime({ size: left, syncByteCount: 0, speed }, translator)).toBe(text);
});

test("what moves comes first, then what has failed; paused missions stand nowhere, the latest end first", () => {
  // The position in this list becomes both id and time: 0 has failed, 1 is uploading, 2 is idle, 3
  // is paused, 4 has succeeded, 5 was cancelled. So 3 is missing from both results, and 5 precedes
  // 4 as the later end.
  const states = [State.UploadFail, State.Uploading, State.Idle, State.DownloadPause, State.DownloadSuccess, State.UploadCancel];
  const { inProgress, ended } = sortMissions(states.map((state, at) => mission(at, state)));
  expect([inProgress, ended].map((list) => list.map(({ fileItemId }) => fileItemId))).toEqual([
    [1, 2, 0],
    [5, 4],
  ]);
});

test("the record keeps in step with the missions, also while it is being read, and asks before it forgets them all", async () => {
  // Holds the resolver of the pending read, so that the test decides when the list of missions
  // arrives.
  let answer = (_missions: readonly MissionRecord[]): void => {};
  const calls: Array<readonly [string, unknown]> = [];
  const { bridge } = await openTestPage(TransmissionAssistant, {
    service(method, [first]) {
      if (method === "MissionManager.getMissions") return new Promise((resolve) => (answer = resolve));
      return void calls.push([method, first]);
    },
  });
  // Both events come before the answer, which still lists 1 and 2 as uploading. The events must
  // win over it: 1 ends up finished and 2 does not show up at all.
  bridge.emit("MissionManagerComplete", [mission(1, State.UploadSuccess)]);
  bridge.emit("MissionManagerDelete", [mission(2, State.Idle)]);
  const { NIMBRA_CGI_ERROR_NOT_PERMISSION: transmitErrorCode } = UploadError;
  answer([mission(1, State.Uploading), mission(2, State.Uploading), mission(3, State.UploadFail, { transmitErrorCode })]);
  // The failed mission 3 counts as in progress and so stands above the finished 1; that is also
  // why the heading below counts one.
  await vi.waitFor(() => expect(names()).toEqual(["3.txt", "1.txt"]));
  expect(shown()).toContain("进行中(1)");
  expect(shown()).toContain("3.txt当前权限无法上传");

  await press("重试");
  // The first row is mission 3, so the menu that opens belongs to the failed upload.
  document.querySelectorAll(".nb_assistantItem")[0]?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
  await flushPromises();
  await press("停止并删除");
  // Calls to other services are left out. The order counts: a mission is cancelled before its
  // record is deleted.
  const missions = calls.filter(([method]) => method.startsWith("MissionManager"));
  expect(missions).toEqual([
    ["MissionManager.start", [3]],
    ["MissionManager.cancel", [3]],
    ["MissionManager.del", [3]],
  ]);

  // Emptied so that the last expectation sees only what clearing causes.
  calls.length = 0;
  // The first round declines the question and the second agrees. One call for both rounds proves
  // that declining sends nothing, and its argument names the ended mission 1 alone.
  for (const answered of ["取消", "清除"]) {
    document.querySelectorAll<HTMLElement>(".nb_assistant_batch")[1]?.click();
    await flushPromises();
    await press("清除所有记录");
    await press(answered);
  }
  expect(calls).toEqual([["MissionManager.del", [1]]]);
});

// A file of the drive is looked up anew, so its present folder `d2` or path `/drive/new/1.txt` is
// expected instead of the recorded one. A mission saved elsewhere keeps its recorded
// `/drive/1.txt`.
test.each([
  { where: "在Nimbra中查看", more: {}, want: [{ topId: "s2", folderid: "d2", id: "f1" }] },
  { where: "在文件夹中查看", more: {}, want: ["/drive/new/1.txt"] },
  { where: "在文件夹中查看", more: { isSaveAsMission: true }, want: ["/drive/1.txt"] },
])("the record leads to where a file lies now: $where, $more", async ({ where, more, want }) => {
  const shownPlaces: unknown[] = [];
  // The wrapper subscribes to the bus in its setup and then renders the assistant. Jumps on the
  // bus and folders shown by the shell land in the same array, so one comparison covers both ways.
  await openTestPage(
    { setup: () => (useBus().on("jumpToFilePos", (place) => shownPlaces.push(place)), () => h(TransmissionAssistant)) },
    {
      shell: { modules: { systemShell: { showInFolder: async (path: string) => void shownPlaces.push(path) } } },
      service(method) {
        if (method === "MissionManager.getMissions") return [mission(1, State.DownloadSuccess, more)];
        if (method === "FileManager.getFileInfoByFileId") return { file_id: "f1", father_id: "d2", space_id: "s2" };
        return method === "FileManager.getLocalPathByFileRemoteId" ? "/drive/new/1.txt" : undefined;
      },
    },
  );
  await vi.waitFor(() => expect(names()).toEqual(["1.txt"]));
  document.querySelector(".nb_assistantItem")?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
  await flushPromises();
  await press(where);
  expect(shownPlaces).toEqual(want);
});

test("by keyboard alone a member walks through the record and opens the menu of a row", async () => {
  const calls: unknown[] = [];
  await openTestPage(TransmissionAssistant, {
    service(method, [first]) {
      if (method === "MissionManager.getMissions") return [mission(1, State.UploadFail), mission(2, State.DownloadSuccess)];
      if (method === "MissionManager.del") calls.push(first);
      return undefined;
    },
  });
  await vi.waitFor(() => expect(names()).toEqual(["1.txt", "2.txt"]));
  // The focused element is looked up at each key, so Enter goes to whichever row the arrow key has
  // moved the focus to.
  const key = (name: string) => document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: name, bubbles: true }));
  // Focus starts on the row that can be reached by Tab. ArrowDown leads from mission 1 to mission
  // 2, whose menu offers to clear the record, hence `[2]` as the deleted ids.
  document.querySelector<HTMLElement>(".nb_assistantItem[tabindex='0']")?.focus();
  key("ArrowDown");
  key("Enter");
  await flushPromises();
  await press("清除记录");
  expect(calls).toEqual([[2]]);
});

test("the card shows what runs long or has failed, and asks before it ends an upload", async () => {
  const task: OperationRecord = {
    id: 1,
    operateType: OPERATE_TYPE.UPLOAD,
    operateTitle: "正在上传",
    fileStatus: OPERATION_STATUS.ACTION,
    fileType: 2,
    fileName: "a.txt",
    fileCount: 3,
    fileTitle: "",
    showProgress: true,
    percent: "0.50",
  };
  // The same task as a copy without progress: it stays hidden while it runs and appears only once
  // it has failed.
  const small = { ...task, id: 2, operateType: OPERATE_TYPE.COPY, operateTitle: "正在复制", showProgress: false };
  const calls: unknown[] = [];
  const { platform } = await openTestPage(FileOperationCard, {
    service(method, args) {
      // Answered before the check below, so that reading the tasks does not count as a recorded
      // call.
      if (method === "FileOperationManager.getTasks") return [task, small];
      if (method.startsWith("FileOperation")) calls.push([method, ...args]);
      return undefined;
    },
  });
  expect(shown()).toContain("正在上传a.txt等 3 个文件");
  expect(shown()).not.toContain("正在复制");
  // Each round opens the question and answers it, first to go on and then to cancel. Only the
  // second may reach the service, with the id of the task.
  for (const answer of ["继续上传", "取消上传"]) {
    await press("取消");
    await press(answer);
  }
  expect(calls).toEqual([["FileOperationManager.cancel", 1]]);

  // The question is left open on purpose: when its task is deleted, the box must close without an
  // answer.
  await press("取消");
  platform.Sse.emit(MSG_OPERATION.DELETE, 1);
  await vi.waitFor(() => expect(document.querySelector(".nb_messageBox")).toBeNull());
  platform.Sse.emit(MSG_OPERATION.UPDATE, { ...small, fileStatus: OPERATION_STATUS.FAIL });
  await vi.waitFor(() => expect(shown()).toContain("等3个文件复制异常"));
  platform.Sse.emit(MSG_OPERATION.ADD, task);
  await vi.waitFor(() => expect(document.querySelector(".nb_operationCard_task")?.textContent).toContain("正在上传")); // above it
  // Spread after `task`, so its status replaces the running one. The error code makes the card
  // name the reason and drop the running title.
  const refused = { fileStatus: OPERATION_STATUS.FAIL, errorCode: UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION };
  platform.Sse.emit(MSG_OPERATION.UPDATE, { ...task, ...refused });
  await vi.waitFor(() => expect(shown()).toContain("当前权限无法上传"));
  expect(shown()).not.toContain("正在上传");
  // A finished upload is still shown when documents were left out, with their names joined in one
  // line.
  platform.Sse.emit(MSG_OPERATION.UPDATE, { ...task, fileStatus: OPERATION_STATUS.SUCCESS, leftOut: ["计划", "纪要"] });
  await vi.waitFor(() => expect(shown()).toContain("未包含在线文档：计划、纪要"));
});
