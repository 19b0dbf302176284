/*
 * Feeds plain facts to the two menu functions and compares the keys they return; no component is
 * mounted and no menu entry is carried out. For files, each case passes through `keysOf`, which
 * fills in the facts a case leaves out and joins the groups into one string. The folder menu is
 * called directly, since it needs only a few facts. What a case expects depends on the order of
 * the entries as well as on their presence, so moving an entry in the menu breaks cases too.
 */
import { expect, test } from "vitest";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { RoleInfo } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FileType, OperationCodes } from "@/renderer/items/DriveConstants";
import { listFileMenu, listFolderMenu, type FileMenuFacts } from "@/renderer/files/operations/fileMenu";
import { fileOf } from "@/renderer/files/operations/operations.fixture";

/**
 * The default for `allowed`, so a case that names no rights shows what the state of the files
 * alone rules out.
 */
const everything = Object.values(OperationCodes);
const {
  kOperation_SpaceObjOpen: open,
  kOperation_SpaceObjInfo: info,
  kOperation_SpaceFileDownload: download,
  kOperation_SpaceObjPaste: paste,
  kOperation_SpaceUploadObj: upload,
  kOperation_SpaceCreateObj: create,
} = OperationCodes;

/**
 * `files` and `roles` are left out because `keysOf` builds them. `allowed` stands for the rights
 * in two places at once: on each file and in the folder on view.
 */
type Given = Partial<Omit<FileMenuFacts, "files" | "roles">> & { readonly allowed?: readonly number[] };

/** The keys, with a line between the groups. */
function keysOf(files: readonly UIFileItem[], { allowed = everything, ...facts }: Given = {}): string {
  // One role serves all files of a case. A file with a falsy id gets no entry in the map below, so
  // `may` answers false when it is asked about that file.
  const role: RoleInfo = { role: { type: 2, auth: 2 }, allow_operations: allowed };
  const groups = listFileMenu({
    files,
    roles: new Map(files.flatMap(({ id }) => (id ? [[id, role]] : []))),
    from: "space",
    directoryOperations: allowed,
    hasCopied: false,
    isWindows: true,
    // These defaults stand before `...facts`, so whatever a case gives replaces them.
    isFileHub: () => false,
    hasHalyx: true,
    isShareBanned: false,
    isDebugging: false,
    ...facts,
  });
  // Groups without entries are already dropped by `listFileMenu`, so no doubled line can appear
  // here, and a menu that offers nothing becomes an empty string.
  return groups.map((group) => group.map(({ key }) => key).join(" ")).join(" | ");
}

/**
 * By default a plain file with no transfer running; cases change only the step or the type they
 * are about.
 */
const file = (
  name: string,
  versionState: number,
  transformSubState: number = TransformSubState.Idle,
  type: number = FileType.kEntryFile,
) => fileOf(name, { versionState, transformSubState, file_type: type });
const { Not_Synced_Download: away, Synced_UpToDate: here, Not_Synced_Upload: unsent } = VersionState;
const { Downloading, DownloadPause, DownloadFail, Uploading, UploadFail } = TransformSubState;

const kept = file("1.txt", here);
/**
 * Size "0" as in a file without content, yet `isHollow` excepts folders: the case with this folder
 * still expects `forwardHalyx` and `link`.
 */
const folder = { ...file("2", away, undefined, FileType.kEntryDir), size: "0", doc_id: "" };
const oldDocument = file("3", here, undefined, FileType.kEntryWordV1);
const form = file("4", here, undefined, FileType.kEntryCollectTable);
/** The server has not heard of it. */
const newUpload = (step: number): UIFileItem => ({ ...file("5.txt", unsent, step), id: "" });

/**
 * The third group for one file that is here, with all rights and nothing copied. Cases derive
 * theirs by `replace`: with copied files, "copy" becomes "copy paste".
 */
const single = "copy move rename viewInFinder viewDetail showHistory";
// prettier-ignore
const cases: ReadonlyArray<{ name: string; files: readonly UIFileItem[]; given?: Given; keys: string }> = [
  { name: "a file that is kept here", files: [kept], keys: `open saveas | forwardHalyx link fileAuthManager | ${single} | stopSync delete` },
  { name: "a folder that is not, among copied files", files: [folder], given: { hasCopied: true }, keys: `open download saveas | forwardHalyx link fileAuthManager | ${single.replace("copy", "copy paste")} | delete` },
  { name: "a file without content yet", files: [{ ...kept, size: "0", fileId: "", doc_id: "" }], keys: `open saveas | fileAuthManager | ${single} | stopSync delete` },
  { name: "both", files: [kept, folder], keys: "download saveas | forwardHalyx | copy move | delete" },
  { name: "for members who may only look", files: [kept], given: { allowed: [open, info] }, keys: "open | viewInFinder viewDetail | stopSync" },
  { name: "whose rights are not known", files: [kept], given: { allowed: [] }, keys: "viewInFinder | stopSync" },
  { name: "a download that runs", files: [file("1.txt", away, Downloading)], given: { allowed: [download] }, keys: "cancel" },
  { name: "one that stands still", files: [file("1.txt", away, DownloadPause)], given: { allowed: [download] }, keys: "" },
  { name: "of a folder", files: [file("1", away, Downloading, FileType.kEntryDir)], given: { allowed: [download] }, keys: "open deleteSync | viewInFinder" },
  { name: "beside an upload", files: [file("1.txt", away, Downloading), file("2.txt", away, Uploading)], given: { allowed: [download] }, keys: "" },
  { name: "a transfer that has failed", files: [file("1.txt", away, DownloadFail)], keys: "restart saveas | move | delete" },
  { name: "a first upload that has failed", files: [newUpload(UploadFail)], keys: "restart | delete" },
  { name: "one under way", files: [newUpload(Uploading)], keys: "delete" },
  { name: "an old document", files: [oldDocument], keys: "open | forwardHalyx link | move rename viewDetail showHistory | delete" },
  { name: "a form and a file", files: [form, kept], keys: "open | forwardHalyx | copy move | stopSync delete" },
  { name: "among recent files", files: [kept], given: { from: "recent", hasCopied: true }, keys: `open saveas | forwardHalyx link fileAuthManager | ${single.replace(" move", "")} | deleteRecord` },
  { name: "without Halyx and links", files: [kept], given: { hasHalyx: false, isShareBanned: true }, keys: `open saveas | fileAuthManager | ${single} | stopSync delete` },
  { name: "the file hub", files: [folder], given: { isFileHub: () => true, allowed: [] }, keys: "open fileHub | viewInFinder" },
];
// Several cases turn on one file spoiling an entry for the rest. A running download alone gives
// "cancel", but beside an upload it gives nothing, because each moving file has to be cancelable.
test.each(cases)("the menu offers what can be done: $name", ({ files, given, keys }) => {
  expect(keysOf(files, given)).toBe(keys);
});

test("an empty place offers what may be put there", () => {
  // The right to create is missing, so no entry for new things is expected between the upload and
  // the last entry, which needs no right.
  const place = { directoryOperations: [paste, upload], hasCopied: true, hasDocuments: false };
  expect(listFolderMenu({ ...place, isWindows: true }).map(({ key }) => key)).toEqual([
    "paste",
    "uploadAction",
    "viewCurrentFolderInFinder",
  ]);
  // Index 1, since "paste" comes first. Outside Windows the upload is one entry without children.
  expect(listFolderMenu({ ...place, isWindows: false })[1]).toEqual({ key: "upload", value: "上传" });
});

test("documents are offered only where they open in windows of ours", () => {
  const place = { directoryOperations: [create], hasCopied: false, isWindows: true };
  // With only the right to create, the entry for new things comes first. Without documents it is
  // the plain folder entry, which has no `children` and so counts as 0.
  const made = (hasDocuments: boolean) => listFolderMenu({ ...place, hasDocuments })[0]?.children?.length ?? 0;
  expect([made(true), made(false)]).toEqual([3, 0]);
});
