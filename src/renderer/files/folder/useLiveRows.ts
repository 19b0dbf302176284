import { onScopeDispose } from "vue";
import { Cleanup } from "@/common/cleanup";
import { MSG_FILE } from "@/common/constants/fileItem";
import type { FileRow, RowStates } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FILE_CHANGE, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem, changeStates, toItem } from "@/renderer/files/folder/mergeRows";
import { usePlatform } from "@/renderer/platform/platform";

export type LiveRows = Pick<FolderView, "children" | "changeRows" | "addRows"> & {
  /** Whether a new entry has its place here; results of a search get none. */
  readonly belongsHere: (row: FileRow) => boolean;
  /** While it says so, rows neither come nor go; they are read again afterwards. */
  readonly isFrozen: () => boolean;
  readonly readAgain: () => Promise<void>;
};

/** Rows follow what the local service does with files, while the component lives. */
export function useLiveRows({ children, changeRows, addRows, belongsHere, isFrozen, readAgain }: LiveRows): void {
  const { Logic, Sse } = usePlatform();
  const observer = useFileObserver();
  const cleanup = new Cleanup();
  onScopeDispose(() => cleanup.run());

  const format = (row: FileRow): UIFileItem => toItem(row, { corpId: Logic.getCorpInfo().corpid });
  const later = (): void => void readAgain().catch(() => {}); // logged by the client

  function update(rows: ReadonlyArray<FileRow | RowStates>): void {
    const byKey = new Map(rows.map((row) => [row.local_id, row]));
    changeRows((item) => {
      const row = byKey.get(item.fileItemId);
      if (!row) return item;
      if (!("file_id" in row)) return changeStates(item, row);
      return changeItem(format(row), { thumbFileId: row.thumb || item.thumbFileId });
    });
  }

  /** In their order, above all others: the member sees at once what has come. */
  function add(rows: readonly FileRow[]): readonly UIFileItem[] {
    const added = rows.filter(belongsHere).map(format);
    if (added.length > 0) {
      if (isFrozen()) later();
      else addRows(added);
    }
    return added;
  }

  cleanup.add(Sse.on(MSG_FILE.FILE_ADD, (rows) => void add(rows)));
  cleanup.add(Sse.on(MSG_FILE.FILE_UPDATE, update));
  cleanup.add(Sse.on(MSG_FILE.DIRECTORY_UPDATE, update));
  cleanup.add(
    Sse.on(MSG_FILE.DIRECTORY_ADD, ({ fileItems, isCreateByUpload }) => {
      const last = add(fileItems).at(-1);
      if (!last) return;
      const type = isCreateByUpload ? FILE_CHANGE_TYPE.UPLOAD : FILE_CHANGE_TYPE.CREATE;
      observer.emit(FILE_CHANGE, { type, file: { spaceId: last.topId, fileId: last.id, dirId: last.parentId } });
    }),
  );
  cleanup.add(
    Sse.on(MSG_FILE.FILE_DELETE, (fileIds) => {
      const gone = new Set(fileIds);
      if (!children.value.some(({ id }) => gone.has(id))) return;
      if (isFrozen()) later();
      else changeRows((item) => (gone.has(item.id) ? undefined : item));
    }),
  );
}
