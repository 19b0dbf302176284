import type { FolderListing } from "@/common/contract/fileListFetcher";
import type { FileRow } from "@/common/contract/fileRow";
import type { SpaceInfo } from "@/common/contract/roomManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import type { PageOverlays } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/DriveConstants";
import FileMoveOrCopyDialog from "@/renderer/files/picker/FileMoveOrCopyDialog.vue";
import { longName } from "@/renderer/pages/gallery/sampleTexts";

const everything = { allow_operations: Object.values(OperationCodes), role: { type: 1, auth: 3 } };
const space = (space_id: string, name: string, more: Partial<SpaceInfo> = {}): SpaceInfo =>
  ({ space_id, name, type: 1, pos: 1, top_pos: 0, role_info: everything, ...more }) as SpaceInfo;

const sampleSpaces: readonly SpaceInfo[] = [
  space("own", "我的文件", { type: 2 }),
  space("long", longName, { top_pos: 1 }),
  space("refused", "2026 年度预算（机密）", { top_pos: 2 }),
  ...["产品研发资料库", "桌面端 3.0 项目", "硬件结构图纸", "客户交付文档", "供应商合同归档", "品牌与视觉素材"].map((name, at) =>
    space(`space${at}`, name, { pos: at }),
  ),
];

const row = (local_id: number, name: string, more: Partial<FileRow> = {}): FileRow =>
  ({ local_id, file_id: `f${local_id}`, name, file_type: 2, size: "1024", thumb: "", relativePath: "", ...more }) as FileRow;
const folder = { file_type: 1 };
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
  const isBare = folderId === "empty" || folderId === "refused";
  const names = spaceId === "long" ? [longName, longName, longName] : ["产品研发资料库", "手持终端", "第三季度评审"];
  return {
    roomId: spaceId,
    dirId: folderId,
    pageRequest: false,
    recentFileList: [],
    fileList: isBare ? [] : rows.slice(0, count || undefined),
    parentSegments: names.map((name, at) => ({ name, topId: spaceId, folderid: at === 2 ? folderId : `step${at}` })),
    ret: folderId === "refused" ? DriveResult.notAllowed : 0,
  };
}

export const fileDialogAnswers = {
  "RoomManager.getRoomListExceptTrashRoomForAuthResult": () => sampleSpaces,
  "FileListFetcher.listFileForPopUpSelection": (...args: readonly unknown[]) =>
    listFolder(...(args as Parameters<typeof listFolder>)),
  "FileAuthManager.getFileRoleInfo": (ids: unknown) =>
    (ids as readonly string[]).map((file_id) => ({
      file_id,
      role_info_simple_json: file_id === "refused" ? { ...everything, allow_operations: [] } : everything,
    })),
};

const fileIn = (topId: string, parentId: string): UIFileItem =>
  ({ id: "moved_d1", topId, parentId, name: "会议纪要", type: 1 }) as UIFileItem;
const move =
  (...files: readonly UIFileItem[]) =>
  ({ openDialog }: PageOverlays) =>
    openDialog(FileMoveOrCopyDialog, { files, page: { pasteOrMoveFile: async () => true } });

export const fileDialogs = {
  "picker-move": move(fileIn("space0", "full")),
  "picker-move-long-names": move(fileIn("long", "full")),
  "picker-move-empty": move(fileIn("space0", "empty")),
  "picker-move-refused": move(fileIn("space0", "refused")),
  "picker-spaces": move(),
};
