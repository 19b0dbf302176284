/*
 * Keeps what was copied or cut in two places: as file lists in the store, and as paths on the
 * system clipboard, which other programs can read and overwrite. Copy and cut each fill their own
 * list, empty the other and then bring the clipboard into line. Paste compares both places through
 * findCopied: foreign paths are uploaded, otherwise the store's list is copied or moved. Since
 * copy and cut take time, the wrapper take records the running one, and findCopied waits for it
 * before it reads the clipboard.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { isOldLettrio, isOnline, isSyncing, isUpToDate } from "@/renderer/items/fileItemRules";
import { FOLDER_ID } from "@/renderer/items/folderIds";
import { useHalyxCards } from "@/renderer/files/operations/useHalyxCards";
import { useSystemClipboard } from "@/renderer/files/operations/useSystemClipboard";
import type { CommonParams, FilesActions, FilesPage } from "@/renderer/files/filesPage";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Files = readonly UIFileItem[];

const noFolders: readonly string[] = Object.values(FOLDER_ID);
const idsOf = (files: Files): readonly string[] => files.map(({ id }) => id);

/** Copies, cuts and pastes between folders, windows, other programs and Halyx. */
export function useFileClipboard(
  { view, folder }: Pick<FilesPage, "view" | "folder">,
  actions: Pick<FilesActions, "handleFileUpload" | "pasteOrMoveFile">,
) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const messages = useMessages();
  const clipboard = useSystemClipboard();
  const { genCopyPathForHalyx } = useHalyxCards();
  const { mxAuth_hasDirectoryAuthToAction } = useFileAuth();
  const logger = new Logger("renderer/BaseMixinOperation");

  /** Whoever copies or cuts anew while an earlier copy is still being gathered means the later one. */
  let newest = 0;
  /** Until it ends, the clipboard has what was copied before. */
  let taking: Promise<void> = Promise.resolve();
  const take =
    (act: (files: Files) => Promise<void>) =>
    (files: Files): Promise<void> => {
      const taken = act(files);
      // A failed copy must not make a later paste fail as well, so the promise that findCopied
      // awaits never rejects.
      taking = taken.catch(() => {}); // its caller hears of it
      return taken;
    };

  /** What the server has not got yet can't be put elsewhere there. Else a paste would bring what was taken before. */
  function mayBeTaken(files: Files): boolean {
    // One such file stops the whole selection. An empty selection is refused too, but without a
    // message.
    const isEarly = files.some((file) => isSyncing(file) || file.id === "");
    if (isEarly) messages.tips({ type: "error", message: "操作失败，请稍候重试" });
    return files.length > 0 && !isEarly;
  }
  const setCopied = (files: Files): void =>
    store.commit("folder_setCopyFileList", { copyFileIdList: idsOf(files), copyFileList: files });
  const setCut = (files: Files): void =>
    store.commit("folder_setCutFileList", { cutFileIdList: idsOf(files), cutFileList: files });

  async function copyMixinOperation(files: Files): Promise<void> {
    const [first, ...others] = files;
    // A single old Lettrio is not copied, though one among several files passes.
    if (!first || !mayBeTaken(files) || (others.length === 0 && isOldLettrio(first))) return;
    // If a second copy starts while the first still gathers its paths, newest is 2 and the first
    // holds 1, so it stops before it can overwrite the clipboard.
    const turn = ++newest;
    setCopied(files);
    setCut([]);
    await Logic.boardcastDragMoveFileInfos(files);
    // Only these are asked for local paths; the cards for Halyx are made from all the files.
    const here = files.filter((file) => isUpToDate(file) && !isOnline(file));
    const [paths, cards] = await Promise.all([localPathsOf(idsOf(here)), genCopyPathForHalyx(files)]);
    if (turn !== newest) return;
    store.commit("folder_setCopiedPaths", { copiedPaths: paths });
    await clipboard.writeFiles(paths, cards);
  }

  const localPathsOf = async (ids: readonly string[]): Promise<readonly string[]> =>
    ids.length === 0 ? [] : ((await Api.getLocalPaths(ids)) ?? []);

  async function cutMixinOperation(files: Files): Promise<void> {
    if (!mayBeTaken(files)) return;
    // Makes a copy that is still gathering give up, or its paths would land on the clipboard after
    // the cut.
    newest++;
    setCut(files);
    setCopied([]);
    await Logic.boardcastDragMoveFileInfos(files);
    logger.info("native copy path set Empty by cut operation");
    // Paths left there would count as foreign in findCopied, since the copy list is empty after a
    // cut, and the paste would upload them instead of moving the cut files.
    await clipboard.clearFiles();
  }

  async function pasteMixinOperation(skipConflictDialog?: boolean): Promise<void> {
    const { folderId, roomId: spaceId } = view.getDataSource();
    // Taken before the first await, so that the files go to the folder where the paste began, even
    // if the user moves on.
    const place = folder?.getCommonParams();
    if (!place || noFolders.includes(folderId)) return;
    const right = OperationCodes.kOperation_SpaceObjPaste;
    if (!(await mxAuth_hasDirectoryAuthToAction(right, { directoryId: folderId, isLocal: true }))) return;
    await pasteWebAddress(place);

    const { copyFileIdList, copyFileList, cutFileIdList, cutFileList } = store.state.folder;
    const { outside, isOwnLast } = await findCopied();
    if (outside.length > 0) {
      await actions.handleFileUpload(outside, place);
      setCopied([]);
      return;
    }
    if (!isOwnLast) return;
    const target = { dest_id: folderId, spaceId };
    // The flag after the target tells a copy (true) from a move (false).
    if (copyFileIdList.length > 0)
      await actions.pasteOrMoveFile({ id: copyFileIdList, file: copyFileList, ...target }, true, skipConflictDialog);
    else if (cutFileIdList.length > 0)
      await actions.pasteOrMoveFile({ id: cutFileIdList, file: cutFileList, ...target }, false, skipConflictDialog);
  }

  async function pasteWebAddress(place: CommonParams): Promise<void> {
    if (!store.state.config.openRiver) return;
    const text = Logic.readClipboard("text");
    if (!/^https?:/.test(text)) return;
    try {
      const path = await Api.writeFileByContent(text);
      if (path) await actions.handleFileUpload([path], place);
    } catch (error) {
      // Logged only, so that the rest of the paste still runs.
      logger.error("filePathList= error", error);
    }
  }

  /**
   * What was copied last, here or in another program. Copies of the drive's own files lie on the clipboard, too; they may have got
   * another name since.
   */
  async function findCopied(): Promise<{ readonly outside: readonly string[]; readonly isOwnLast: boolean }> {
    await taking;
    const { copyFileIdList, cutFileIdList, copiedPaths } = store.state.folder;
    const paths = await clipboard.readFiles();
    // Stays empty when nothing is in the copy list, so after a cut each path on the clipboard
    // counts as foreign.
    const own = new Set(
      paths.length > 0 && copyFileIdList.length > 0 ? [...copiedPaths, ...(await localPathsOf(copyFileIdList))] : [],
    );
    // With a and b on the clipboard and only a among the own paths, b alone is left, and the paste
    // uploads just that.
    const outside = paths.filter((path) => !own.has(path));
    const hasOwn = copyFileIdList.length > 0 || cutFileIdList.length > 0;
    // After a cut the clipboard has no files, so the store's list counts as last until text
    // appears there: text means that something else was copied since. Own paths on the clipboard
    // settle it without asking about text.
    return { outside, isOwnLast: hasOwn && outside.length === 0 && (paths.length > 0 || !clipboard.hasText()) };
  }

  return {
    copyMixinOperation: take(copyMixinOperation),
    cutMixinOperation: take(cutMixinOperation),
    pasteMixinOperation,
    async hasCopiedFiles(): Promise<boolean> {
      const { outside, isOwnLast } = await findCopied();
      return isOwnLast || outside.length > 0;
    },
  } satisfies Partial<FilesActions>;
}
