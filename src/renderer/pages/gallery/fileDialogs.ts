/*
 * Opens the file pickers, details, history, download and naming dialogs, and holds the service
 * answers behind them. The ids of files and folders steer the outcome: "long", "empty", "refused"
 * and "failed" are passed in by the openers and recognised again by listFolder, byFile and file.
 * An id therefore has to be spelled alike on both sides. Ages are counted back from one moment
 * taken when the module loads.
 */
import type { Component } from "vue";
import type { FolderListing } from "@/common/contract/fileListFetcher";
import type { FileHistoryRecord } from "@/common/contract/fileManager";
import type { FileRow } from "@/common/contract/fileRow";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { DownloadRecord } from "@/common/contract/shareManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import FileCreateDialog from "@/renderer/files/dialogs/FileCreateDialog.vue";
import FileDetail from "@/renderer/files/dialogs/FileDetail.vue";
import FileHistoryDialog from "@/renderer/files/dialogs/FileHistoryDialog.vue";
import FileHubDialog from "@/renderer/files/dialogs/FileHubDialog.vue";
import ShareCreateLink from "@/renderer/files/dialogs/ShareCreateLink.vue";
import ShowFileListDialog from "@/renderer/files/dialogs/ShowFileListDialog.vue";
import type { FilesPage } from "@/renderer/files/filesPage";
import FileMoveOrCopyDialog from "@/renderer/files/picker/FileMoveOrCopyDialog.vue";
import SaveFileToNimbraDialog from "@/renderer/files/picker/SaveFileToNimbraDialog.vue";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import { picture } from "@/renderer/pages/gallery/widgets/sampleFiles";

/**
 * One object shared by the spaces and the role answers; the refused case copies it before clearing
 * the operations, which leaves the others untouched.
 */
const everything = { allow_operations: Object.values(OperationCodes), role: { type: 1, auth: 3 } };
/**
 * Fills in the fields that the samples share; the cast lets the remaining fields of SpaceInfo stay
 * absent, so a dialog that reads one of them gets undefined.
 */
const space = (space_id: string, name: string, more: Partial<SpaceInfo> = {}): SpaceInfo =>
  ({ space_id, name, type: 1, pos: 1, top_pos: 0, role_info: everything, ...more }) as SpaceInfo;

/**
 * The six generated spaces have the ids "space0" to "space5" with pos equal to the index. "space0"
 * is where several pickers start, and "long" makes listFolder return long path names. This list is
 * separate from the one of the same name that main.ts takes from spaceDialogs.
 */
const sampleSpaces: readonly SpaceInfo[] = [
  space("own", "我的文件", { type: 2 }),
  space("long", longName, { top_pos: 1 }),
  space("refused", "2026 年度预算（机密）", { top_pos: 2 }),
  ...["产品研发资料库", "桌面端 3.0 项目", "硬件结构图纸", "客户交付文档", "供应商合同归档", "品牌与视觉素材"].map((name, at) =>
    space(`space${at}`, name, { pos: at }),
  ),
];

/**
 * Derives file_id from local_id, so row 5 gets "f5", unless more overrides it.
 */
const row = (local_id: number, name: string, more: Partial<FileRow> = {}): FileRow =>
  ({ local_id, file_id: `f${local_id}`, name, file_type: 2, size: "1024", thumb: "", relativePath: "", ...more }) as FileRow;
const folder = { file_type: 1 };
/**
 * Six written rows and 9,994 generated ones make 10,000. Generated ids start at 7 and end at
 * 10,000, so they don't collide with the first six. Row 1 has the file_id "moved_d1", the same as
 * the item built by fileIn, so the folder being moved also appears in the listing.
 */
const rows: readonly FileRow[] = [
  row(1, "会议纪要", { ...folder, file_id: "moved_d1" }),
  row(2, "原始数据", { ...folder, share_auth_raw_json: '{"father_auth_info":{"inherit":false}}' }),
  row(3, "对外发布", folder),
  row(4, "Prüfbericht Akku-Modul (TÜV) – Freigabe 2026-06-12.pdf"),
  row(5, "Quarterly Review.pptx"),
  row(6, `${longName}.docx`),
  ...Array.from({ length: 9994 }, (_one, at) => row(at + 7, `现场照片 杭州产线 ${at}.jpg`)),
];

/** By the id of the folder. */
function listFolder(spaceId: string, folderId: string, _isLocal: boolean, _offset = 0, count = 0): FolderListing {
  // Both ids give an empty list, but "refused" also returns DriveResult.notAllowed, whereas
  // "empty" returns 0. For other folders a count of 0 becomes undefined and slice returns the
  // whole 10,000 rows; a count of 50 returns the first 50. The offset isn't used.
  const isBare = folderId === "empty" || folderId === "refused";
  // Three names are needed, since the segment at index 2 gets the requested folder id. For folder
  // "full" the path ids are "step0", "step1" and "full".
  const names = spaceId === "long" ? [longName, longName, longName] : ["产品研发资料库", "手持终端", "第三季度评审"];
  return {
    roomId: spaceId,
    dirId: folderId,
    pageRequest: false,
    isWhole: true,
    recentFileList: [],
    fileList: isBare ? [] : rows.slice(0, count || undefined),
    parentSegments: names.map((name, at) => ({ name, topId: spaceId, folderid: at === 2 ? folderId : `step${at}` })),
    ret: folderId === "refused" ? DriveResult.notAllowed : 0,
  };
}

const hourS = 3_600;
/**
 * Read once at load, in seconds, so that records keep their distance from one another.
 */
const nowS = Math.floor(Date.now() / 1000);
/**
 * The hours are an age: 30 puts oper_time 108,000 seconds before nowS. oper_vid is derived from
 * oper_type, so records of one type share an id even where oper_name differs.
 */
const record = (ver: number, oper_type: number, hours: number, more: Partial<FileHistoryRecord> = {}): FileHistoryRecord =>
  ({
    ver,
    oper_type,
    oper_time: nowS - hours * hourS,
    oper_vid: String(oper_type),
    oper_name: "陈思远",
    oper_avatar: "",
    oper_corp_name: "",
    id_type: 0,
    store_id: "c",
    file_name: "Quarterly Review.pptx",
    content: "",
    param_json: "",
    ...more,
  }) as FileHistoryRecord;
/**
 * Runs from newest to oldest, with ages rising from 1 to 200 hours and versions falling from 5 to
 * 1; insert new records in that order. The given name appears once as operator and once as file
 * name. One param_json isn't valid JSON, so code that parses it meets a syntax error.
 */
const historyOf = (name: string): readonly FileHistoryRecord[] => [
  record(5, 35, 1, { oper_name: name }),
  record(5, 13, 30, { oper_name: "林晨曦", oper_corp_name: "北屿设计" }),
  record(4, 7, 60, { file_name: name }),
  record(4, 13, 61, { oper_name: "Mia", id_type: 1 }),
  record(4, 23, 62, { content: "将{x}添加到了其他空间", param_json: "{broken" }),
  record(3, 7, 80),
  ...Array.from({ length: 20 }, (_one, at) => record(2, 9, 100 + at)),
  record(1, 1, 200),
];
const download = (id: string, more: Partial<DownloadRecord> = {}): DownloadRecord =>
  ({ id, down_avatar: "", down_nick: "赵佳琪", down_corp_id: "", down_type: false, down_time: nowS, ...more }) as DownloadRecord;

/**
 * The return type never lets byFile return this call where an Answer is expected.
 */
const fail = (): never => {
  throw -1;
};
/**
 * Makes a service answer from a function of a name and a fixed empty value. "failed" throws -1,
 * "empty" returns the fixed value, "long" passes longName to the function, and other ids pass the
 * short name. The full answer is built anew per call, while the empty one is the same object each
 * time.
 */
const byFile =
  <Answer>(full: (name: string) => Answer, empty: Answer) =>
  (fileId: unknown): Answer => {
    if (fileId === "failed") return fail();
    return fileId === "empty" ? empty : full(fileId === "long" ? longName : "赵佳琪");
  };

/**
 * Arguments arrive in the order of the service call, which listFolder relies on because the cast
 * checks nothing at run time. getFileRoleInfo returns one entry per id in the order asked, and a
 * "refused" file keeps its role but has no allowed operations.
 */
export const fileDialogAnswers = {
  "FileManager.getHistoryFiles": byFile(historyOf, []),
  "ShareManager.getDownloadRecordList": byFile(
    (name) => ({
      down_list: {
        items: [download("1"), download("2", { down_nick: name, down_corp_id: "9", down_type: true }), download("3")],
      },
    }),
    { down_list: { items: [] } },
  ),
  "RoomManager.getRoomListExceptTrashRoomForAuthResult": () => sampleSpaces,
  "FileListFetcher.listFileForPopUpSelection": (...args: readonly unknown[]) =>
    listFolder(...(args as Parameters<typeof listFolder>)),
  "FileAuthManager.getFileRoleInfo": (ids: unknown) =>
    (ids as readonly string[]).map((file_id) => ({
      file_id,
      role_info_simple_json: file_id === "refused" ? { ...everything, allow_operations: [] } : everything,
    })),
};

/**
 * Has just the members listed; the cast hides the rest of FilesPage, so calling another one fails
 * at run time. Moving resolves to true without touching any list.
 */
const page = {
  view: { jumpToFilePos() {} },
  selection: { selectFilesSimple() {} },
  actions: { pasteOrMoveFile: async () => true },
  commands: { fileOperationClick() {}, closeFileAuthDialog() {} },
} as unknown as FilesPage;
/**
 * The id chooses the long or short texts here and later selects the answer in byFile. The
 * historyCount of 5 agrees with the versions 1 to 5 in historyOf. Values in more come last, which
 * is how a folder sample replaces type, name and thumbnail.
 */
const file = (id: string, more: Partial<UIFileItem> = {}): UIFileItem =>
  ({
    id,
    fileItemId: 1,
    name: id === "long" ? `${longName}.pptx` : "Quarterly Review.pptx",
    type: 2,
    size: "35651584",
    totalSize: "153092096",
    historyCount: 5,
    relativePath: id === "long" ? `${longName}/${longName}` : "产品研发资料库/手持终端/第三季度评审",
    operateType: 1,
    createTime: nowS - 1_000 * hourS,
    creatorVid: "3",
    creatorName: "陈思远",
    lastUpdateTime: nowS - 30 * hourS,
    updateVid: "4",
    updateName: id === "long" ? longName : "林晨曦",
    thumbFileId: picture("#263a6b"),
    ...more,
  }) as UIFileItem;

/**
 * The id stays "moved_d1" whatever the folder, while parentId carries the id by which listFolder
 * decides what to return.
 */
const fileIn = (topId: string, parentId: string): UIFileItem => file("moved_d1", { topId, parentId, type: 1 });
/**
 * Called without files it passes an empty array, which is how "picker-spaces" opens with nothing
 * to move.
 */
const move =
  (...files: readonly UIFileItem[]) =>
  ({ openDialog }: PageOverlays) =>
    openDialog(FileMoveOrCopyDialog, { files, page });
const show =
  (dialog: Component, ...files: readonly UIFileItem[]) =>
  ({ openDialog }: PageOverlays) =>
    openDialog(dialog, { files, page });

/**
 * Each value is a function waiting for the overlays, so nothing opens while the table is built.
 * The expiring list holds 32 files with distinct ids: "1", "long" and "file0" to "file29".
 */
export const fileDialogs = {
  "picker-move": move(fileIn("space0", "full")),
  "picker-move-long-names": move(fileIn("long", "full")),
  "picker-move-empty": move(fileIn("space0", "empty")),
  "picker-move-refused": move(fileIn("space0", "refused")),
  "picker-spaces": move(),
  "picker-add-document": ({ openDialog }: PageOverlays) =>
    openDialog(SaveFileToNimbraDialog, { docId: "w2_1", jumpToTopId: "space0" }),
  "picker-choose-file": ({ openDialog }: PageOverlays) =>
    openDialog(SaveFileToNimbraDialog, {
      title: "选择文件",
      confirmButtonTitle: "确认",
      from: "selectFile",
      selectType: "file",
      jumpToTopId: "space0",
      confirmHandler() {},
    }),
  "details-file": show(FileDetail, file("full")),
  "details-long-names": show(FileDetail, file("long")),
  "details-folder": show(FileDetail, file("folder", { type: 1, name: "对外发布", thumbFileId: "" })),
  "details-security": ({ openDialog }: PageOverlays) =>
    openDialog(FileDetail, { files: [file("full")], page, targetTab: "securitySetting" }),
  "details-operations": ({ openDialog }: PageOverlays) =>
    openDialog(FileDetail, { files: [file("long")], page, targetTab: "operationRecord" }),
  "history-file": show(FileHistoryDialog, file("full")),
  "history-long-names": show(FileHistoryDialog, file("long")),
  "history-empty": show(FileHistoryDialog, file("empty")),
  "history-failed": show(FileHistoryDialog, file("failed")),
  "downloads-file": show(ShareCreateLink, file("long")),
  "downloads-empty": show(ShareCreateLink, file("empty")),
  "file-hub": ({ openDialog }: PageOverlays) => openDialog(FileHubDialog, {}),
  "file-hub-expiring": ({ openDialog }: PageOverlays) =>
    openDialog(ShowFileListDialog, {
      title: "过期提示",
      message: "设置后，下列文件将到达存储时限并自动删除。如有需要，可在回收站恢复",
      cancelButtonText: "暂不设置",
      fileList: [file("1"), file("long"), ...Array.from({ length: 30 }, (_one, at) => file(`file${at}`))],
    }),
  "upload-too-large": ({ openDialog }: PageOverlays) =>
    openDialog(ShowFileListDialog, {
      title: "操作提示",
      message: "暂不支持上传大小超过 10GB 的文件",
      cancelButtonText: "",
      fileList: [{ id: "", type: 2, name: "发布会全程录像.mp4" }],
    }),
  "name-space": ({ openDialog }: PageOverlays) =>
    openDialog(FileCreateDialog, {
      id: "renameSpace",
      title: "修改空间名称",
      description: "空间名称",
      name: "产品研发资料库",
      inputSelect: true,
    }),
};
