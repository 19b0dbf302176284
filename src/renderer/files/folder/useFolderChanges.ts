import { onScopeDispose } from "vue";
import { FILE_CHANGE, FILE_CHANGE_CHANNEL, FILE_CHANGE_TYPE, OWN_FILE_CHANGE } from "@/renderer/files/fileChange";
import { useFileObserver, type FileChange } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useLiveRows } from "@/renderer/files/folder/useLiveRows";
import { useHandOnRows } from "@/renderer/files/list/useHandOnRows";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const quietMs = 1000;

/** What a list does at once when this window has given a file a new name, or has brought it back. */
type Follow = (fileId: string) => void;

/** Keeps the folder on view in step with what colleagues, the drive folder and the page itself do to files. */
export function useFolderChanges(folder: FolderView, scrollToChanged: Follow): void {
  const { EventsCenter } = usePlatform();
  const store = useStore();
  const observer = useFileObserver();
  const logger = new Logger("renderer/components/file");
  const logFailure = (error: unknown): void => logger.error("a change of the folder on view was missed", error);
  const hand = useHandOnRows();
  const isFrozen = (): boolean => store.state.folder.fileListStatus !== "normal" || hand.isOn();

  useLiveRows({ ...folder, isFrozen, belongsHere: ({ father_id }) => father_id === folder.directory.value.id });

  function removeRow(fileId: string): void {
    if (isFrozen()) return; // the folder is read again anyway
    folder.changeRows((row) => (row.id === fileId ? undefined : row));
  }

  const askServerAgain = (): void => void folder.askServerAgain().catch(logFailure);
  const whenQuiet = (act: () => void) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    onScopeDispose(() => clearTimeout(timer));
    return (): void => {
      clearTimeout(timer);
      timer = setTimeout(act, quietMs);
    };
  };
  /** Removals are told one by one, and each is on view already. */
  const askServerWhenQuiet = whenQuiet(askServerAgain);
  const enterWhenQuiet = whenQuiet(() => void folder.viewAgain().catch(logFailure));

  const isOnTheWay = (folderId: string): boolean =>
    folder.directory.value.id === folderId || folder.breadCrumbResult.value.some(({ folderid }) => folderid === folderId);

  async function handleFileChange({ type, from, file }: FileChange): Promise<void> {
    // Its name or place is another one, or nothing leads here any more: entering it anew tells.
    if (file.fileId && isOnTheWay(file.fileId)) return enterWhenQuiet();
    // The shell has all other folders brought up to date, also those that no window shows.
    if (file.dirId !== folder.directory.value.id) return;
    const isOwn = from === undefined;
    const isNotice = from === FILE_CHANGE_CHANNEL.NOTICE;
    const { CREATE, UPLOAD, DELETE, RENAME, RECOVERY } = FILE_CHANGE_TYPE;
    if (isOwn && (type === UPLOAD || type === CREATE || type === DELETE)) return; // the rows show it already
    logger.info("curdirectory filechange receive observer filechange", type, from);
    if (type === DELETE) removeRow(file.fileId);
    if (type === DELETE && isNotice) return askServerWhenQuiet();
    // Of several notices for a folder only one gets here: it says that something has changed, and not what.
    await (isNotice ? folder.askServerAgain() : folder.readAgain());
    if (isOwn && (type === RENAME || type === RECOVERY)) scrollToChanged(file.fileId);
  }

  useShellEvent(EventsCenter.noticesConnected, askServerAgain); // what has happened meanwhile comes in no notice
  useShellEvent(EventsCenter.reloadFilelist, askServerAgain);

  for (const news of [FILE_CHANGE, OWN_FILE_CHANGE] as const)
    onScopeDispose(observer.on(news, (change) => void handleFileChange(change).catch(logFailure)));
}
