/*
 * Holds one list of rows in `children` and decides for each event whether rows change in place,
 * are taken out or are read again. The caller does the reading and hands over its answers by
 * `show` or `append`; events come from the local service and from the file observer. Showing,
 * renewing and taking out wait while the list is frozen: `isOld` remembers that something was
 * missed, and one reading makes up for it when the hands are off.
 */
import { onScopeDispose, shallowRef, watch } from "vue";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FILE_CHANGE, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useAliasNames } from "@/renderer/files/folder/useAliasNames";
import { useRemovals } from "@/renderer/files/folder/useRemovals";
import { useLiveRows } from "@/renderer/files/folder/useLiveRows";
import { useHandOnRows } from "@/renderer/files/folder/useHandOnRows";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const { COPY, DELETE, UPLOAD, CREATE } = FILE_CHANGE_TYPE;
const logger = new Logger("useGatheredRows");

/**
 * Rows from many folders: what was found, or used last. They follow what happens to their files; `readAgain` renews the list, and
 * `readStored` does so when the store is known to be up to date.
 */
export function useGatheredRows(readAgain: () => Promise<void>, readStored = readAgain) {
  const { Api, Logic, Sse } = usePlatform();
  const { folder } = useStore().state;
  const { getAliasNameMapData } = useAliasNames();
  const children = shallowRef<readonly UIFileItem[]>([]);

  const hand = useHandOnRows();
  const isFrozen = (): boolean => folder.fileListStatus !== "normal" || hand.isOn();
  let isOld = false;
  // A renewal that is put off forgets which reading was wanted: the watch below calls this without
  // one, so even a `readStored` comes back as `readAgain`.
  function renewSoon(read = readAgain): void {
    isOld = isFrozen();
    if (!isOld) read().catch((error: unknown) => logger.warn("the list could not be renewed", error));
  }
  watch(isFrozen, (isStill) => {
    if (!isStill && isOld) renewSoon();
  });

  const toItems = (rows: readonly FileRow[]): readonly UIFileItem[] => {
    getAliasNameMapData(rows);
    return mergeRows(children.value, rows, { corpId: Logic.getCorpInfo().corpid });
  };
  /** While a name is typed or a frame is drawn, nothing moves below the member's hands. */
  function show(rows: readonly FileRow[]): void {
    // The answer is dropped, not kept, for it may be out of date by the time the list is free.
    if (isFrozen()) isOld = true;
    else children.value = toItems(rows);
  }
  function append(rows: readonly FileRow[]): void {
    // Pages are cut by offset: if a row has come above the first 50, the page from 50 on begins
    // with a row that is listed already.
    const known = new Set(children.value.map(({ fileItemId }) => fileItemId));
    children.value = [...children.value, ...toItems(rows).filter(({ fileItemId }) => !known.has(fileItemId))];
  }
  const changeRows: FolderView["changeRows"] = (change) => {
    const rows = children.value.flatMap((row) => change(row) ?? []);
    // The same rows leave the same array, so nothing is drawn anew. `useRecentFiles` also tells by
    // the array whether the list has changed while it was reading.
    const isSame = rows.length === children.value.length && rows.every((row, index) => row === children.value[index]);
    if (!isSame) children.value = rows;
  };

  useLiveRows({
    children,
    changeRows,
    // Out of reach, as no row belongs here: where a new entry would stand is known to the reading
    // alone.
    addRows: () => {},
    belongsHere: () => false,
    isFrozen,
    readAgain: async () => renewSoon(),
  });

  /** With a folder goes all that lies in it. */
  async function takeOut(removed: readonly string[]): Promise<void> {
    // Rows without an id have nothing to ask about.
    const fileIds = children.value.flatMap(({ id }) => id || []);
    // A file in a deleted folder isn't named by the event, which has just the folder's id; this
    // adds the listed files that went with it.
    const inside = fileIds.length > 0 ? await Api.checkFilesRemovedInDir({ fileIds, dirId: removed }) : [];
    const gone = new Set([...removed, ...(inside ?? [])]);
    // Asked after the wait, as a hand may have come down on a row meanwhile.
    if (isFrozen()) isOld = true;
    else changeRows((row) => (gone.has(row.id) ? undefined : row));
  }
  const remove = useRemovals((folders) => {
    takeOut([...folders.keys()]).catch((error: unknown) => logger.error("a change of a listed file was missed", error));
  });

  onScopeDispose(
    useFileObserver().on(FILE_CHANGE, ({ type, from, file }) => {
      if (type === DELETE) remove(file);
      else if (from === undefined && type !== UPLOAD && type !== CREATE && type !== COPY) renewSoon();
    }),
  );

  onScopeDispose(
    Sse.on(SSE_TYPE.FOLDERS_CHANGED, ({ folderIds }) => {
      const changed = new Set(folderIds);
      // Changes in folders that hold none of the rows cost no reading.
      if (children.value.some(({ parentId }) => changed.has(parentId))) renewSoon(readStored);
    }),
  );

  return { children, clear: (): void => void (children.value = []), show, append, changeRows };
}
