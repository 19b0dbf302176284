/*
 * Pastes files into a folder as copies or moves them there, after asking what to do about names
 * already taken. The answer becomes a map from a pasted id to the file it replaces, and one
 * request is split by that map into a plain part and a replacing part. Afterwards the outcome is
 * spread: other lists hear of changed folders, and the selection or the list of cut files is
 * brought up to date. Moves need more care than copies, because a failure can leave some files
 * moved and others not.
 */
import { relativeIdSeparator } from "@/common/constants/fileItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { DriveResult } from "@/common/wire/results";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import type { useEditFiles } from "@/renderer/files/operations/useEditFiles";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import type { FilesActions, FilesPage, PasteRequest } from "@/renderer/files/filesPage";
import { useFileHub } from "@/renderer/files/folder/useFileHub";
import { kindOf, pairNamesakes, useTakenNames } from "@/renderer/files/upload/useTakenNames";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const toNewcomer = (file: UIFileItem) => ({ ...file, kind: kindOf(file) });

type Refused = Readonly<Record<"file_id" | "name", string>>;
/** What is there, by the ids of those that take its place. */
type Replaced = ReadonlyMap<string, UIFileItem>;
/**
 * An empty map means "go on and replace nothing", whereas undefined means "do nothing at all". The
 * test in pasteOrMoveFile relies on this, since an empty map is truthy.
 */
const nothing: Replaced = new Map();

/** Copies or moves files into a folder; the server gives taken names a number. */
export function usePasteOrMove(
  { view, selection }: Pick<FilesPage, "view" | "selection">,
  { members: { checkFileLockedMixinOperation }, broadcastFileChange }: ReturnType<typeof useEditFiles>,
) {
  const { Api, Logic, invoke } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const tellFailure = useFailureNote();
  const { translate, translatePlural } = useI18n();
  const { reportOperation } = useFileReports();
  const { isFileHub, giveUpFileHub } = useFileHub();
  const logger = new Logger("renderer/components/file");

  const { findNamesakes, ask } = useTakenNames();

  const paramsOf = ({ id, dest_id: destId, spaceId }: PasteRequest) => ({
    id,
    corpId: Logic.getCorpInfo().corpid,
    destId,
    spaceId,
  });

  /** What the files are to replace; `undefined` when the member would rather do nothing. */
  async function askWhatToReplace({ id, file, dest_id: folderId }: PasteRequest): Promise<Replaced | undefined> {
    // Used twice: to find the rows of the request, and to keep the files being pasted from being
    // offered as ones to replace.
    const chosen = new Set(id);
    // What lies there already is in nobody's way.
    const files = (file ?? view.getDataSource().fileList).filter((one) => chosen.has(one.id) && one.parentId !== folderId);
    if (files.length === 0) return nothing;
    const names = files.map(({ name }) => name);
    // Entries without an id can't be named as a target of replacement, so they are left out as
    // well.
    const namesakes = (await findNamesakes(folderId, names)).filter((one) => one.id !== "" && !chosen.has(one.id));
    if (namesakes.length === 0) return nothing;
    // Say a file "x" lies in a folder with id 7 that is also called "x", and is moved to where
    // folder 7 lies. Its relativeIds contain 7, so the pair is dropped, and the file is sent with
    // the plain part instead of replacing its own parent.
    const pairs = [...pairNamesakes(files.map(toNewcomer), namesakes)].filter(
      // With a folder, what comes out of it would be gone.
      ([{ relativeIds, parentId }, { id }]) => id !== parentId && !relativeIds.split(relativeIdSeparator).includes(id),
    );
    if (pairs.length === 0) return nothing;
    const answer = await ask(pairs.map(([, there]) => there));
    if (answer === "cancel") return undefined;
    // The keys are ids of newcomers and the values are the files in their way. Any answer other
    // than cancel or replace leads to the plain path, where both files stay.
    return answer === "replace" ? new Map(pairs.map(([{ id }, there]) => [id, there])) : nothing;
  }

  /** The others first: a number that they need must not depend on what is replaced. Answers what the server has left out. */
  async function send(request: PasteRequest, replacing: Replaced, isCopy: boolean): Promise<readonly Refused[]> {
    // For ids a, b and c with b replacing x, a and c go out in the plain request and b in the
    // second one, along with the fileId of x under the id of x. An empty half sends no request. If
    // the first request throws, the second is not attempted.
    const others = request.id.filter((id) => !replacing.has(id));
    const onto = request.id.filter((id) => replacing.has(id));
    const params = paramsOf({ ...request, id: others });
    const copied = others.length === 0 ? undefined : await (isCopy ? Api.copyFile(params) : Api.moveFile(params));
    const { corpId, destId, spaceId } = params;
    const method = `FileOperationManager.${isCopy ? "copyReplace" : "cutReplace"}` as const;
    // Tells the other side which content the member saw when agreeing to the replacement. Names
    // that come back as kept were not replaced, and the member is told so.
    const shown = Object.fromEntries([...replacing.values()].map(({ id, fileId }) => [id, fileId]));
    const replaced = onto.length === 0 ? undefined : await invoke(method, onto, corpId, destId, spaceId, shown);
    const kept = replaced?.kept ?? [];
    if (kept.length > 0) tellKept(kept);
    // Either answer may be undefined or lack the list; both cases add nothing.
    return [copied, replaced].flatMap((answer) => answer?.copy_fail_files ?? []);
  }

  function tellKept(names: readonly string[]): void {
    const message = translate("{x}已有新版本，未被替换，两者均已保留", { x: names.join(",") });
    messages.toast({ message });
  }

  // The special text is used for one error code only. For other errors undefined is passed, which
  // leaves the wording to tellFailure.
  function tellForbidden(error: unknown, message: string): void {
    tellFailure(
      error,
      (error as { readonly code?: number } | undefined)?.code === DriveResult.holdsForbidden ? message : undefined,
    );
  }

  /** Answers whether anything has been copied. */
  async function copy(request: PasteRequest, replacing = nothing): Promise<boolean> {
    try {
      const refused = await send(request, replacing, true);
      // The server can refuse single files without failing the request. Of three files with one
      // refused, two are announced and the answer is true; with all three refused, nothing is
      // announced and the answer is false.
      const refusedIds = new Set(refused.map(({ file_id }) => file_id));
      const copied = request.id.filter((id) => !refusedIds.has(id));
      pasteTreeItem({ ...request, id: copied });
      reportOperation("copy");
      if (refused.length > 0) await tellRefused(refused);
      return copied.length > 0;
    } catch (error) {
      logger.error("copy file err:", error);
      tellForbidden(error, "复制失败，所选文件夹下包含无权限操作的内容");
      return false;
    }
  }

  async function tellRefused(refused: readonly Refused[]): Promise<void> {
    const names = refused.map(({ name }) => name).join(",");
    const desc = translatePlural("没有权限粘贴{x}等{y}个文件", refused.length, { x: names, y: refused.length });
    await messages.alert({ message: "粘贴失败", desc, confirmButtonText: "确认" });
  }

  // One message is enough for the target folder, so the last id stands for all of them. The copied
  // files are then taken out of the selection.
  function pasteTreeItem({ id, spaceId, dest_id: parentId }: PasteRequest): void {
    const last = id.at(-1);
    if (last === undefined) return;
    broadcastFileChange(FILE_CHANGE_TYPE.COPY, { topId: spaceId, id: last, parentId });
    const copied = new Set(id);
    selection.deselect(selection.getSelectedFileList().filter((file) => copied.has(file.id)));
  }

  async function move(request: PasteRequest, replacing = nothing): Promise<boolean> {
    // Taken before anything is sent, because the old parents are needed afterwards: to announce
    // the folders left behind, and to find out after an error what has moved.
    const files = new Map((request.file ?? view.getDataSource().fileList).map((file) => [file.id, file]));
    try {
      const id = await withoutFutile(request, files);
      // Nothing has been sent at this point, so the cut files stay available for another paste.
      if (id.length === 0 || (await checkFileLockedMixinOperation(id))) return false;
      await send({ ...request, id }, replacing, false);
      // The whole request is forgotten, including ids that withoutFutile has dropped, since there
      // is nothing left to do for them.
      forgetCut(request.id);
      // The move is already done here. An error from this step is therefore only logged and does
      // not turn the result into a failure.
      if (id.some(isFileHub)) await giveUpFileHub().catch((error: unknown) => logger.error("giveUpFileHub err:", error));
      tellMoved(request, id, files);
      reportOperation("move");
      return true;
    } catch (error) {
      logger.error("move file fail", error);
      // Runs before the message, so that the list of cut files is right while the member reads
      // about the failure.
      forgetCut(await findMoved(request.id, files));
      tellForbidden(error, "移动失败，所选文件夹下包含无权限操作的内容");
      return false;
    }
  }

  /** A folder can't go into itself or into one below it, and what is there already stays. */
  async function withoutFutile({ id, dest_id: target }: PasteRequest, files: ReadonlyMap<string, UIFileItem>) {
    const path = (await invoke.invokeForbidCancelWhenRouteChange("FileManager.getAllParentSegments", target)) ?? [];
    // For a target B inside A, the set holds B, A and whatever lies above. Moving A or B is
    // dropped, and so is a file whose parent is B already.
    const above = new Set([target, ...path.map(({ folderid }) => folderid)]);
    return id.filter((one) => !above.has(one) && files.get(one)?.parentId !== target);
  }

  /** The server may have refused some of them only. What has not moved can be pasted again. */
  async function findMoved(ids: readonly string[], files: ReadonlyMap<string, UIFileItem>): Promise<readonly string[]> {
    const rows = await invoke("FileManager.getFileItemByFileRemoteIds", ids).catch(() => undefined); // logged by the client
    // Without an answer nothing counts as moved, and the list of cut files stays whole.
    if (!rows) return [];
    const places = new Map(rows.map(({ file_id, father_id }) => [file_id, father_id]));
    // A file that was in P and is now in T has moved; one still in P has not. An id missing from
    // the answer also counts as moved if its old parent is known.
    return ids.filter((id) => places.get(id) !== files.get(id)?.parentId);
  }

  function forgetCut(moved: readonly string[]): void {
    const { cutFileIdList, cutFileList } = store.state.folder;
    const isLeft = (id: string): boolean => !moved.includes(id);
    // Spares the store a commit when none of the moved files had been cut, as after a drag.
    if (cutFileIdList.every(isLeft)) return;
    // Both lists are filtered by the same test, which keeps ids and files in step.
    store.commit("folder_setCutFileList", {
      cutFileIdList: cutFileIdList.filter(isLeft),
      cutFileList: cutFileList.filter(({ id }) => isLeft(id)),
    });
  }

  /** Both the folders that they have left and the one where they are now have changed. */
  function tellMoved(
    { spaceId, dest_id: target }: PasteRequest,
    moved: readonly string[],
    files: ReadonlyMap<string, UIFileItem>,
  ) {
    // Keyed by folder, so five files moved from one folder to another cause two messages and not
    // ten. The entry for the target is not overwritten below, because withoutFutile has removed
    // files whose known parent is the target.
    const places = new Map([[target, { topId: spaceId, id: moved.at(-1) ?? "", parentId: target }]]);
    for (const id of moved) {
      const file = files.get(id);
      // A file that was not among the known rows has no recorded parent, so the folder it left
      // can't be announced.
      if (file) places.set(file.parentId, file);
    }
    for (const place of places.values()) broadcastFileChange(FILE_CHANGE_TYPE.MOVE, place);
  }

  return {
    copy,
    members: {
      // Moves unless isCopy is set. If the taken names can't be read, the member is told and
      // nothing is sent, as after a cancel; skipping the dialog goes straight on without replacing
      // anything.
      async pasteOrMoveFile(request, isCopy = false, skipConflictDialog = false): Promise<boolean> {
        const replacing = skipConflictDialog
          ? nothing
          : await askWhatToReplace(request).catch((error: unknown) => {
              logger.error("taken names are not known:", error);
              tellFailure(error);
              return undefined;
            });
        if (!replacing) return false;
        return isCopy ? copy(request, replacing) : move(request, replacing);
      },
    } satisfies Partial<FilesActions>,
  };
}
