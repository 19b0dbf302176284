/*
 * Decides which entries the menus for files and for the folder on view offer, in which order and
 * with which text. For files, `describe` first sums up the choice, then each entry in the table
 * judges that summary, and groups left without entries fall away. The folder menu takes a shorter
 * way and looks only at the rights in the folder, the copied files and the platform. Both hand
 * back keys and texts and carry out nothing. No state is kept between calls, so a changed right or
 * transfer shows only when the menu is listed again.
 */
import { TransformSubState } from "@/common/constants/fileItem";
import type { RoleInfo } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import {
  isCancelable,
  isDir,
  isLocalUpload,
  isOldLettrio,
  isOnline,
  isPollaro,
  isTransformFail,
  isUpToDate,
} from "@/renderer/items/fileItemRules";

type Files = readonly UIFileItem[];

/** Where the menu is opened, as far as its entries depend on that. */
export type MenuPlace = {
  /**
   * "recent" swaps `delete` for `deleteRecord` and hides `stopSync`. `paste` and `move` ask for
   * "space", so a search offers neither.
   */
  readonly from: "space" | "recent" | "search";
  /** What the member may do in the folder on view. */
  readonly directoryOperations: readonly number[];
  /** Files wait to be pasted. */
  readonly hasCopied: boolean;
  /**
   * Changes the text for showing the local folder and, in the folder menu, whether the upload
   * splits into files and folders.
   */
  readonly isWindows: boolean;
};

/**
 * Everything the conditions may look at has to come in here; they ask no store or service
 * themselves.
 */
export type FileMenuFacts = MenuPlace & {
  readonly files: Files;
  /** What the member may do with them, by their ids. */
  readonly roles: ReadonlyMap<string, RoleInfo>;
  /**
   * Asked only when exactly one file is chosen, with that file's id. No right is checked for the
   * entry that depends on it.
   */
  readonly isFileHub: (folderId: string) => boolean;
  readonly hasHalyx: boolean;
  /** The company's administrators allow no links. */
  readonly isShareBanned: boolean;
  /**
   * Shows the last group whatever the rights and the number of files.
   */
  readonly isDebugging: boolean;
};

const { DownloadPending, Downloading, DownloadPause, UploadPending, UploadSigning, Uploading, UploadPause, UploadFail } =
  TransformSubState;
/**
 * A paused download still counts as moving: `download` is not offered again for it, and `cancel`
 * is left to `isCancelable`.
 */
const downloadSteps: readonly number[] = [DownloadPending, Downloading, DownloadPause];
/**
 * `UploadFail` is missing here because a failed upload is no longer moving. `describe` adds it to
 * `isBusy` by itself, which keeps `saveas` away.
 */
const uploadSteps: readonly number[] = [UploadPending, UploadSigning, Uploading, UploadPause];

const {
  kOperation_SpaceCreateObj: createHere,
  kOperation_SpaceUploadObj: uploadHere,
  kOperation_SpaceObjPaste: pasteHere,
  kOperation_SpaceObjOpen: open,
  kOperation_SpaceFileDownload: download,
  kOperation_SpaceFileSaveAs: saveAs,
  kOperation_SpaceObjForward: forward,
  kOperation_SpaceObjShare: share,
  kOperation_ObjAuthInfo: seeRights,
  kOperation_SpaceObjCopy: copy,
  kOperation_SpaceObjMove: move,
  kOperation_SpaceObjRename: rename,
  kOperation_SpaceObjInfo: seeInfo,
  kOperation_SpaceObjHistory: seeHistory,
  kOperation_SpaceObjDelete: remove,
} = OperationCodes;

/** Of what is on its way up for the first time, the server knows no rights. */
const isOnServer = ({ id }: UIFileItem): boolean => id !== "";
/** Neither content nor document stands behind it yet. Folders have none anyway. */
const isHollow = (file: UIFileItem): boolean => !isDir(file) && file.fileId === "" && file.size === "0" && file.doc_id === "";

/** What the conditions ask of the chosen files. */
function describe(facts: FileMenuFacts) {
  // With no files chosen, the checks built on `every` hold, those built on `some` don't, and `one`
  // is undefined.
  const { files, roles } = facts;
  // Only these files decide whether a transfer can be cancelled; files at rest beside them don't
  // stand in the way. With nothing moving, `isCancelable` below is true, so it means something
  // only together with `isMoving`. A folder is judged by its step alone, so one on its way up
  // can't be cancelled.
  const moving = files.filter(({ transformSubState: step }) => downloadSteps.includes(step) || uploadSteps.includes(step));
  return {
    ...facts,
    /** The only one, when it is one. */
    one: files.length === 1 ? files[0] : undefined,
    hasFolder: files.some(isDir),
    hasOnline: files.some(isOnline),
    isOnlineOnly: files.every(isOnline),
    isHollow: files.some(isHollow),
    /** Nothing is missing on this machine. */
    isHere: files.every((file) => isOnline(file) || isUpToDate(file)),
    isSent: !files.some(isLocalUpload),
    isFailed: files.some(isTransformFail),
    isMoving: moving.length > 0,
    isCancelable: moving.every((file) => (isDir(file) ? downloadSteps.includes(file.transformSubState) : isCancelable(file))),
    isBusy: moving.length > 0 || files.some(({ transformSubState }) => transformSubState === UploadFail),
    // A file without a role counts as not allowed, and one such file refuses the operation for the
    // whole choice. An empty `of` is allowed. That is how a failed first upload can be deleted:
    // `isOnServer` filters it out, no file is left to ask about, and the answer is true.
    may: (operation: number, of: Files = files): boolean =>
      of.every(({ id }) => roles.get(id)?.allow_operations.includes(operation) ?? false),
  };
}

/**
 * Taken from `describe`, so a fact added there is at once known to the conditions.
 */
type Chosen = ReturnType<typeof describe>;
/**
 * The text is a function where it depends on the choice or the platform; `listFileMenu` calls it
 * only for entries that are offered.
 */
type Entry = readonly [key: string, text: string | ((chosen: Chosen) => string), isOffered: (chosen: Chosen) => boolean];

/**
 * With several files `one` is undefined and the second text would result, but `link` is not
 * offered then.
 */
const linkText = ({ one }: Chosen): string => (one && isPollaro(one) ? "获取填写链接" : "获取分享链接");
/**
 * Needs only the platform, so both menus can share it.
 */
const localFolderText = ({ isWindows }: Pick<MenuPlace, "isWindows">): string =>
  isWindows ? "在文件夹中查看" : "在 Finder 查看";

/**
 * A folder opens only when it is chosen alone, and then without a right and even if it isn't on
 * this machine. Files may be several, but must all be here and either all be online or carry the
 * right to open. So a kept file beside a folder gives no `open`, while a form beside a kept file
 * does if the right is there.
 */
const canOpen = ({ hasFolder, one, isHere, isOnlineOnly, may }: Chosen): boolean =>
  hasFolder ? one !== undefined : isHere && (isOnlineOnly || may(open));
/**
 * `isMoving` has to be asked too, since `isCancelable` is also true when nothing moves. The
 * entries `deleteSync` and `cancel` split this by `hasFolder`, so they never appear together.
 */
const canCancel = (s: Chosen): boolean => s.may(download) && !s.isFailed && s.isMoving && s.isCancelable;
/** Of an upload that has failed, the server may know nothing yet: it is the member's own. */
const canRestart = ({ isFailed, may, files }: Chosen): boolean => isFailed && may(download, files.filter(isOnServer));
/**
 * Looks at the rights in the folder on view, not at those of the chosen files. `from` is left out
 * of the type because the folder menu has none; the file menu checks it itself.
 */
const canPaste = ({ directoryOperations, hasCopied }: Omit<MenuPlace, "from">): boolean =>
  hasCopied && directoryOperations.includes(pasteHere);

/** All that is offered for files, in this order. A line stands between the groups. */
const entries: ReadonlyArray<readonly Entry[]> = [
  [
    ["open", "打开", canOpen],
    ["restart", "重新同步", canRestart],
    ["deleteSync", "取消同步", (s) => canCancel(s) && s.hasFolder],
    ["cancel", "取消下载", (s) => canCancel(s) && !s.hasFolder],
    ["download", "下载并同步", (s) => s.may(download) && !s.isFailed && !s.isMoving && !s.isHere],
    ["saveas", "另存为", (s) => s.may(saveAs) && !s.isBusy && !s.hasOnline],
    ["fileHub", "文件过期时间", ({ one, isFileHub }) => one !== undefined && isFileHub(one.id)],
  ],
  [
    ["forwardHalyx", "转发到Halyx", (s) => s.may(forward) && s.hasHalyx && s.isSent && !s.isFailed && !s.isHollow],
    ["link", linkText, (s) => s.may(share) && !s.isShareBanned && s.one !== undefined && !s.isFailed && !s.isHollow],
    [
      "fileAuthManager",
      "权限管理",
      ({ one, isFailed, may }) => one !== undefined && may(seeRights) && !isFailed && !isOldLettrio(one) && !isPollaro(one),
    ],
  ],
  [
    ["copy", "复制", (s) => s.may(copy) && !s.isMoving && !s.isFailed && !s.files.every(isOldLettrio)],
    ["paste", "粘贴", (s) => s.from === "space" && canPaste(s)],
    ["move", "移动到...", (s) => s.from === "space" && s.may(move)],
    ["rename", "重命名", (s) => s.may(rename) && s.one !== undefined && !s.isFailed && !s.isMoving],
    ["viewInFinder", localFolderText, (s) => s.one !== undefined && !s.hasOnline && !s.isFailed && (s.hasFolder || s.isHere)],
    ["viewDetail", "文件详情", (s) => s.may(seeInfo) && s.one !== undefined && !s.isFailed && s.isSent],
    [
      "showHistory",
      "历史记录",
      ({ one, may, isFailed, isSent }) => one !== undefined && may(seeHistory) && !isFailed && isSent && !isPollaro(one),
    ],
  ],
  [
    ["stopSync", "移除本地文件", (s) => s.from !== "recent" && s.isHere && !s.isOnlineOnly],
    ["deleteRecord", "移除浏览记录", (s) => s.from === "recent"],
    ["delete", "删除", (s) => s.from !== "recent" && s.may(remove, s.files.filter(isOnServer))],
  ],
  [
    ["debugCopy", "debug复制文件信息", (s) => s.isDebugging],
    ["debugCARGONDownload", "debugCARGON下载", (s) => s.isDebugging],
    ["debugForwardDialog", "debug边写边聊", (s) => s.isDebugging],
    ["debugLettrioAt", "debug@联系人", (s) => s.isDebugging],
    ["debugLettrio@Search", "debug@联系人Search", (s) => s.isDebugging],
  ],
];

/**
 * The order of groups and entries is that of the table. A choice that allows nothing gives an
 * empty list, not a list of empty groups: a paused download with only the right to download, for
 * example, fails every condition.
 */
export function listFileMenu(facts: FileMenuFacts): ReadonlyArray<readonly MenuItem[]> {
  // Summed up once, so all conditions judge the same state.
  const chosen = describe(facts);
  return entries
    .map((group) =>
      group
        .filter(([, , isOffered]) => isOffered(chosen))
        .map(([key, text]) => ({ key, value: typeof text === "string" ? text : text(chosen) })),
    )
    .filter((group) => group.length > 0);
}

/** Only a Mac's dialog offers files and folders at once. */
const uploadItem = (isWindows: boolean): MenuItem =>
  isWindows
    ? {
        key: "uploadAction",
        value: "上传",
        children: [
          { key: "upload", value: "文件" },
          { key: "uploadFolder", value: "文件夹" },
        ],
      }
    : { key: "upload", value: "上传" };

/**
 * `from` is missing because the folder menu doesn't depend on where it is opened.
 */
type FolderMenuPlace = Omit<MenuPlace, "from"> & {
  /** Online documents open in windows of ours. */
  readonly hasDocuments: boolean;
};

/**
 * Stands both in the submenu and, without documents, as an entry of its own. The key is the same
 * in both, so whoever handles it needn't tell them apart.
 */
const newFolderItem: MenuItem = { key: "new", value: "新建文件夹" };
/** All that can be made in a folder. */
export const newItems: readonly MenuItem[] = [
  newFolderItem,
  { key: "newWord", value: "新建文档" },
  { key: "newExcel", value: "新建表格" },
];

/** For the folder on view itself. */
export function listFolderMenu(place: FolderMenuPlace): readonly MenuItem[] {
  const { directoryOperations, isWindows, hasDocuments } = place;
  // Without documents only the folder is left to make, so it is offered directly and not in a
  // submenu of one.
  const making = hasDocuments ? { key: "newAction", value: "新建", children: newItems } : newFolderItem;
  // The last entry has no condition, so this list is never empty, not even for a member without
  // rights.
  return [
    ...(canPaste(place) ? [{ key: "paste", value: "粘贴" }] : []),
    ...(directoryOperations.includes(uploadHere) ? [uploadItem(isWindows)] : []),
    ...(directoryOperations.includes(createHere) ? [making] : []),
    { key: "viewCurrentFolderInFinder", value: localFolderText(place) },
  ];
}
