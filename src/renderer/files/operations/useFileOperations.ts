/*
 * Builds the page's file operations from smaller composables and returns them as one actions
 * object beside the keyboard's. The order of the calls follows their needs: pasting takes the
 * edits, the clipboard takes uploads and pasting, and the keyboard takes the clipboard and the
 * copy function.
 */
import type { FilesActions, FilesPage } from "@/renderer/files/filesPage";
import { useCopyLink } from "@/renderer/files/operations/useCopyLink";
import { useEditFiles, type EditHost } from "@/renderer/files/operations/useEditFiles";
import { useFileClipboard } from "@/renderer/files/operations/useFileClipboard";
import { useForwardFiles } from "@/renderer/files/operations/useForwardFiles";
import { useHalyxTrials } from "@/renderer/files/operations/useHalyxTrials";
import { useKeyboardOperations } from "@/renderer/files/operations/useKeyboardOperations";
import { useOpenFiles, type OpenHost } from "@/renderer/files/operations/useOpenFiles";
import { usePasteOrMove } from "@/renderer/files/operations/usePasteOrMove";
import { useUploads } from "@/renderer/files/upload/useUploads";

/** All that can be done with files, and what the keyboard does with the selection. */
export function useFileOperations(page: EditHost & OpenHost & Pick<FilesPage, "folder">) {
  const edits = useEditFiles(page);
  const pasting = usePasteOrMove(page, edits);
  const uploads = useUploads(page);
  const clipboard = useFileClipboard(page, { ...uploads, ...pasting.members });
  const keyboard = useKeyboardOperations(page, clipboard, pasting.copy);
  // Where two parts have a member of the same name, the later one wins. So copy and paste stand
  // last: these names must lead to the keyboard's versions, which check rights first.
  const actions: FilesActions = {
    ...edits.members,
    ...pasting.members,
    ...uploads,
    ...clipboard,
    ...useOpenFiles(page, edits.members),
    ...useForwardFiles(),
    ...useHalyxTrials(),
    ...useCopyLink(),
    copy: keyboard.copyByKeyBoard,
    paste: keyboard.pasteByKeyBoard,
  };
  return { actions, keyboard };
}
