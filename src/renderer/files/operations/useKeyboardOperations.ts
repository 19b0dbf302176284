/*
 * Runs copy, cut, paste and duplicate for the keyboard. Copy, cut and paste check the rights at
 * the moment of the key press and explain a refusal. Copy and cut are wrapped by take, which
 * stores their progress in taking, and paste waits for that before it reads the clipboard lists.
 */
import { useMessages } from "@/renderer/components/overlay/overlays";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { useFileReports } from "@/renderer/files/folder/useFileReports";
import { useRefusal } from "@/renderer/files/operations/useRefusal";
import type { FilesActions, FilesPage, PasteRequest } from "@/renderer/files/filesPage";
import { useFileAuth } from "@/renderer/permissions/useFileAuth";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

/** What the keyboard does with the selection: it offers everything, so it has to say what is not allowed. */
export function useKeyboardOperations(
  { view, selection }: Pick<FilesPage, "view" | "selection">,
  actions: Pick<FilesActions, "copyMixinOperation" | "cutMixinOperation" | "pasteMixinOperation">,
  copy: (request: PasteRequest) => Promise<boolean>,
) {
  const { folder } = useStore().state;
  const messages = useMessages();
  const { mxAuth_hasDirectoryAuthToAction, mxAuth_hasFileAuthToActionByFileList } = useFileAuth();
  const { reportOperation } = useFileReports();
  const refuse = useRefusal();
  const tellFailure = useFailureNote();

  /** The last copy or cut: a paste that comes fast upon it must not take what was copied before. */
  let taking: Promise<void> = Promise.resolve();
  // Calls act at once and sets taking before returning, so a paste in the next moment already sees
  // it. The stored promise never rejects, which lets a paste go on after a failed copy, while the
  // caller gets the original promise with its error.
  const take = (act: () => Promise<void>) => (): Promise<void> => {
    const taken = act();
    taking = taken.catch(() => {}); // its caller hears of it
    return taken;
  };

  async function copyByKeyBoard(): Promise<void> {
    const files = selection.getSelectedFileList();
    if (await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjCopy, files))
      await actions.copyMixinOperation(files);
    else await refuse(files[0]?.id, "当前无权限执行复制操作");
  }

  async function cutByKeyBoard(): Promise<void> {
    const files = selection.getSelectedFileList();
    // Cutting asks for the right to delete, since the files are to leave their place.
    if (await mxAuth_hasFileAuthToActionByFileList(OperationCodes.kOperation_SpaceObjDelete, files))
      await actions.cutMixinOperation(files);
    else await refuse(files[0]?.id, "当前无权限执行剪切操作");
  }

  async function pasteByKeyBoard(): Promise<void> {
    // Remembered before the wait, to be compared with the folder on view after it.
    const { folderId, roomId } = view.getDataSource();
    await taking;
    if (view.getDataSource().folderId !== folderId) return; // the member has left where it was to go
    const query = { directoryId: folderId, isLocal: true };
    if (!(await mxAuth_hasDirectoryAuthToAction(OperationCodes.kOperation_SpaceObjPaste, query)))
      return refuse(folderId === roomId ? undefined : folderId, "当前无权限执行在该目录下执行粘贴操作");
    // Read after the wait, so a copy just finished counts. Copied files take precedence over cut
    // ones, and with both lists empty the paste is reported as an upload. A paste that fails later
    // has been reported too.
    if (folder.copyFileIdList.length > 0) reportOperation("copy/shortcut");
    else reportOperation(folder.cutFileIdList.length > 0 ? "move/shortcut" : "upload/shortcut");
    try {
      await actions.pasteMixinOperation();
    } catch (error) {
      tellFailure(error);
    }
  }

  /** Beside the originals. */
  async function duplicate(): Promise<void> {
    const id = selection.getSelectedFileIds();
    const { folderId, roomId } = view.getDataSource();
    // The toast needs both a selection and a copy that answers true.
    if (id.length > 0 && (await copy({ id, dest_id: folderId, spaceId: roomId })))
      messages.toast({ type: "success", message: "复制成功" });
  }

  return { copyByKeyBoard: take(copyByKeyBoard), cutByKeyBoard: take(cutByKeyBoard), pasteByKeyBoard, duplicate };
}
