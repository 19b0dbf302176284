import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useCopyLink } from "@/renderer/files/operations/useCopyLink";
import { useEditFiles } from "@/renderer/files/operations/useEditFiles";
import { useFileClipboard } from "@/renderer/files/operations/useFileClipboard";
import { useForwardFiles } from "@/renderer/files/operations/useForwardFiles";
import { useHalyxTrials } from "@/renderer/files/operations/useHalyxTrials";
import { useJump } from "@/renderer/files/operations/useJump";
import { useKeyboardOperations } from "@/renderer/files/operations/useKeyboardOperations";
import { usePasteOrMove } from "@/renderer/files/operations/usePasteOrMove";
import { useFileOperation } from "@/renderer/files/operations/useFileOperation";
import { useOpenFiles } from "@/renderer/files/operations/useOpenFiles";
import { useUploads } from "@/renderer/files/upload/useUploads";
import type { PageContext } from "@/renderer/files/pageContext";

export type OperationsHost = {
  readonly page: PageContext;
  readonly offer: (members: Partial<PageContext>) => void;
  /** Of the list on view. */
  readonly changeRows: FolderView["changeRows"];
  /** The results of a search in all spaces: a folder is opened at its place. */
  readonly isGlobalSearch?: () => boolean;
};

/** Offers to a page of files all that can be done with them, and answers what the keyboard does with the selection. */
export function useFileOperations({ page, offer, changeRows, isGlobalSearch = () => false }: OperationsHost) {
  const { members, broadcastFileChange } = useEditFiles(page, changeRows);
  const pasting = usePasteOrMove(page, broadcastFileChange);
  const keyboard = useKeyboardOperations(page, pasting.copy);
  offer({
    ...members,
    ...pasting.members,
    ...useOpenFiles(page, isGlobalSearch),
    ...useUploads(page),
    ...useFileClipboard(page),
    ...useForwardFiles(),
    ...useHalyxTrials(),
    ...useCopyLink(),
    ...useJump(page),
    ...useFileOperation(page),
    copy: keyboard.copyByKeyBoard,
    paste: keyboard.pasteByKeyBoard,
  });
  return keyboard;
}
