/*
 * Lists the files used last, newest first, on top of `useGatheredRows`, which calls back `read` or
 * `readStored` when the list has to be renewed. Both put the rows in order and pass them to
 * `show`, which may hold them off while the list is frozen. `newest` numbers the full readings,
 * and an answer that belongs to an earlier number is dropped.
 */
import { shallowRef } from "vue";
import type { FileRow } from "@/common/contract/fileRow";
import { navItemId } from "@/renderer/items/DriveConstants";
import type { Directory, FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import { useGatheredRows } from "@/renderer/files/gathered/useGatheredRows";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/**
 * For errors without a code. It must differ from 0, which stands for no failure.
 */
const unknownFailure = -1;

/** The column of times says when the member has used a file, whatever they did with it. */
const inOrder = (rows: readonly FileRow[]): readonly FileRow[] =>
  rows
    .map((row) => ({ ...row, open_time: row.recentOperateTime }))
    .toSorted((one, other) => other.recentOperateTime - one.recentOperateTime);

/** What the member has used last, over all spaces. */
export function useRecentFiles() {
  const { Api, Logic } = usePlatform();
  const tellFailure = useFailureNote();
  const logger = new Logger("useRecentFiles");

  const directory = shallowRef<Directory>({ id: navItemId.recent, topId: "" });
  const loading = shallowRef(true);
  const failure = shallowRef(0);
  // Raised by `read` alone: a reading of the store gives way to a full one and doesn't end it.
  let newest = 0;
  const { children, show, changeRows: changeAll } = useGatheredRows(read, readStored);

  async function read(): Promise<void> {
    const turn = ++newest;
    try {
      await Api.getRecentFiles({ corpId: Logic.getCorpInfo().corpid }, (rows, isLocal) => {
        if (!rows || turn !== newest) return;
        show(inOrder(rows));
        // An empty store says little before the server has answered, so the list goes on loading;
        // stored rows are good enough to end it.
        if (!isLocal || rows.length > 0) loading.value = false;
      });
      if (turn === newest) failure.value = 0;
    } catch (error) {
      logger.error("the recent files could not be read", error);
      if (turn === newest) failure.value = (error as { readonly code?: number }).code ?? unknownFailure;
    }
    if (turn === newest) loading.value = false;
  }

  async function readStored(): Promise<void> {
    const [turn, before] = [newest, children.value];
    // Suppose a row is deleted while this is on its way: the answer may still have it, and showing
    // that would bring the row back. The other array in `children` gives the change away, and the
    // store is read once more.
    const rows = await Api.getRecentFilesByLocal({ corpId: Logic.getCorpInfo().corpid });
    if (!rows || turn !== newest) return;
    if (before === children.value) show(inOrder(rows));
    else await readStored(); // what has come meanwhile may be newer
  }

  // For callers of this function a changed row keeps the time of use it had, say 20, whatever time
  // the change brings. `undefined` passes through, so taking out still works.
  const changeRows: FolderView["changeRows"] = (change) =>
    changeAll((row) => {
      const changed = change(row);
      return changed && changed.openTime !== row.openTime ? changeItem(changed, { openTime: row.openTime }) : changed;
    });

  return {
    directory,
    children,
    loading,
    failure,
    read,
    changeRows,
    /** They leave only this list. */
    async deleteRecentRecord(ids: readonly string[]): Promise<void> {
      const gone = new Set(ids);
      // Changes put a new array in place and leave this one as it was, so it can bring the rows
      // back in their old order.
      const before = children.value;
      changeRows((row) => (gone.has(row.id) ? undefined : row));
      try {
        await Api.deleteRecentFileItem(ids);
      } catch (error) {
        children.value = before;
        tellFailure(error);
      }
    },
  };
}
