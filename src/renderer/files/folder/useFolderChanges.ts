import { onScopeDispose } from "vue";
import { FILE_CHANGE, FILE_CHANGE_CHANNEL, FILE_CHANGE_TYPE } from "@/renderer/files/fileChange";
import { useFileObserver, type FileChange } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useLiveRows } from "@/renderer/files/folder/useLiveRows";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/useStore";

/** What a list does at once when this window has given a file a new name, or has brought it back. */
type Follow = (fileId: string) => void;

/** Keeps the folder on view in step with what colleagues, the drive folder and the page itself do to files. */
export function useFolderChanges(folder: FolderView, scrollToChanged: Follow): void {
  const { Api, EventsCenter } = usePlatform();
  const store = useStore();
  const observer = useFileObserver();
  const logger = new Logger("renderer/components/file");
  const isFrozen = (): boolean => store.state.folder.fileListStatus !== "normal";

  useLiveRows({ ...folder, isFrozen, belongsHere: ({ father_id }) => father_id === folder.directory.value.id });

  function removeRow(fileId: string): void {
    if (isFrozen()) return; // the folder is read again anyway
    folder.changeRows((row) => (row.id === fileId ? undefined : row));
  }

  async function handleFileChange({ type, from, file }: FileChange): Promise<void> {
    const isNotice = from === FILE_CHANGE_CHANNEL.NOTICE;
    if (file.dirId !== folder.directory.value.id) {
      // So that its files are there when it is opened.
      if (isNotice) await Api.updateFilesInDir({ spaceId: file.spaceId, fatherId: file.dirId, isActiveFetchList: false });
      return;
    }
    logger.info("curdirectory filechange receive observer filechange", type, from);
    const isOwn = from === undefined;
    const { CREATE, UPLOAD, DELETE, RENAME, RECOVERY } = FILE_CHANGE_TYPE;
    if (isOwn && (type === UPLOAD || type === CREATE || type === DELETE)) return; // the rows show it already
    if (type === DELETE) removeRow(file.fileId);
    // Of several notices for a folder only one gets here: it says that something has changed, and not what.
    await (isNotice ? folder.askServerAgain() : folder.readAgain());
    if (isOwn && (type === RENAME || type === RECOVERY)) scrollToChanged(file.fileId);
  }

  const askServerAgain = (): void =>
    void folder.askServerAgain().catch((error: unknown) => logger.error("the folder on view may be old", error));
  useShellEvent(EventsCenter.noticesConnected, askServerAgain); // what has happened meanwhile comes in no notice
  useShellEvent(EventsCenter.reloadFilelist, askServerAgain);

  onScopeDispose(
    observer.on(FILE_CHANGE, (change) => {
      handleFileChange(change).catch((error: unknown) => logger.error("a change of the folder on view was missed", error));
    }),
  );
}
