import { onScopeDispose } from "vue";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { ChangedFolders } from "@/common/contract/sseMessages";
import { FILE_CHANGE, FILE_CHANGE_CHANNEL, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver, type FileChange } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useLiveRows, type LiveRows } from "@/renderer/files/folder/useLiveRows";
import { useHandOnRows } from "@/renderer/files/folder/useHandOnRows";
import { useRemovals } from "@/renderer/files/folder/useRemovals";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const quietMs = 1000;

/** What a list does at once when this window has given a file a new name, or has brought it back. */
type Follow = (fileId: string) => void;

type FolderOnView = LiveRows & Pick<FolderView, "directory" | "breadCrumbResult" | "readAgain" | "askServerAgain" | "viewAgain">;

/** Keeps the folder on view in step with what colleagues, the drive folder and the page itself do to files. */
export function useFolderChanges(folder: Omit<FolderOnView, "isFrozen" | "belongsHere">, scrollToChanged: Follow): void {
  const { EventsCenter, Sse } = usePlatform();
  const store = useStore();
  const observer = useFileObserver();
  const logger = new Logger("renderer/components/file");
  const logFailure = (error: unknown): void => logger.error("a change of the folder on view was missed", error);
  const hand = useHandOnRows();
  const isFrozen = (): boolean => store.state.folder.fileListStatus !== "normal" || hand.isOn();

  useLiveRows({ ...folder, isFrozen, belongsHere: ({ father_id }) => father_id === folder.directory.value.id });

  const removeRow = useRemovals((folders) => {
    if (isFrozen()) return; // the folder is read again anyway
    const { id } = folder.directory.value; // by now the member may be in another one
    folder.changeRows((row) => (folders.get(row.id) === id ? undefined : row));
  });

  const askServerAgain = (): void => void folder.askServerAgain().catch(logFailure);
  const enterAgain = (): void => void folder.viewAgain().catch(logFailure);
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));
  function enterWhenQuiet(): void {
    clearTimeout(timer);
    timer = setTimeout(enterAgain, quietMs);
  }

  const isOnTheWay = (folderId: string): boolean =>
    folder.directory.value.id === folderId || folder.breadCrumbResult.value.some(({ folderid }) => folderid === folderId);

  async function handleFileChange({ type, from, file }: FileChange): Promise<void> {
    const isHere = file.dirId === folder.directory.value.id;
    if (from === FILE_CHANGE_CHANNEL.NOTICE) {
      if (isHere) removeRow(file); // all else shows once the store has it
      return;
    }
    // Its name or place is another one, or nothing leads here any more: entering it anew tells.
    if (file.fileId && isOnTheWay(file.fileId)) return enterWhenQuiet();
    if (!isHere) return;
    const isOwn = from === undefined;
    const { CREATE, UPLOAD, DELETE, RENAME, RECOVERY } = FILE_CHANGE_TYPE;
    if (isOwn && (type === UPLOAD || type === CREATE || type === DELETE)) return; // the rows show it already
    logger.info("curdirectory filechange receive observer filechange", type, from);
    if (type === DELETE) removeRow(file);
    await folder.readAgain();
    if (isOwn && (type === RENAME || type === RECOVERY)) scrollToChanged(file.fileId);
  }

  function followStore({ folderIds, movedIds }: ChangedFolders): void {
    if (movedIds.some(isOnTheWay)) enterAgain();
    else if (folderIds.includes(folder.directory.value.id)) void folder.readAgain().catch(logFailure);
  }

  useShellEvent(EventsCenter.noticesConnected, askServerAgain); // what has happened meanwhile comes in no notice
  useShellEvent(EventsCenter.reloadFilelist, askServerAgain);
  onScopeDispose(Sse.on(SSE_TYPE.FOLDERS_CHANGED, followStore));
  onScopeDispose(Sse.on("reopened", enterAgain)); // the folder may have moved meanwhile
  onScopeDispose(observer.on(FILE_CHANGE, (change) => void handleFileChange(change).catch(logFailure)));
}
