import { computed, shallowRef, watch } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { FilesSelection } from "@/renderer/files/filesPage";

type Key = UIFileItem["fileItemId"];
const keyOf = ({ fileItemId }: UIFileItem): Key => fileItemId;

/**
 * Which files of the list on view are chosen. They are known by the keys of their rows: uploads have no other id yet.
 * `readAll` brings the rest of a long list.
 */
export function useSelection(list: () => readonly UIFileItem[], readAll: () => Promise<void> = async () => {}) {
  /** In the order in which they were chosen. */
  const selected = shallowRef<ReadonlySet<Key>>(new Set());
  /** From where Shift reaches. */
  const anchor = shallowRef<Key>();
  /** Where the keyboard stands. */
  const cursor = shallowRef<Key>();
  /** All are chosen, also those that come later. */
  let selectAllFlag = false;
  let reading: Promise<void> | undefined;
  function readRest(): Promise<void> {
    const task = readAll().finally(() => reading === task && (reading = undefined));
    return (reading = task);
  }

  const selectedFiles = computed(() => {
    if (selected.value.size === 0) return [];
    const byKey = new Map(list().map((file) => [file.fileItemId, file]));
    return [...selected.value].flatMap((key) => byKey.get(key) ?? []);
  });

  function change(keys: Iterable<Key>): void {
    selectAllFlag = false;
    selected.value = new Set(keys);
  }
  function select(keys: Iterable<Key>, last?: Key): void {
    change(keys);
    anchor.value = last;
    cursor.value = last;
  }

  const selectSingleFile: FilesSelection["selectSingleFile"] = (file) => select([keyOf(file)], keyOf(file));

  const selectFilesSimple: FilesSelection["selectFilesSimple"] = (files) => select(files.map(keyOf), files.at(-1)?.fileItemId);

  /** All files from one to the other, in that direction; nothing when one of them is not in the list. */
  function filesBetween(from: Key, to: Key): readonly UIFileItem[] {
    const rows = list();
    const [start, end] = [from, to].map((key) => rows.findIndex(({ fileItemId }) => fileItemId === key)) as [number, number];
    if (start < 0 || end < 0) return [];
    return start <= end ? rows.slice(start, end + 1) : rows.slice(end, start + 1).toReversed();
  }

  const toggleSelect: FilesSelection["toggleSelect"] = (file, { shift = false, isGrid = false } = {}) => {
    const key = keyOf(file);
    if (!shift && selected.value.has(key)) return change([...selected.value].filter((one) => one !== key));
    const range = shift && !isGrid && anchor.value !== undefined ? filesBetween(anchor.value, key) : [];
    // Anchor and cursor stay: the next click with Shift spans from the same file.
    if (range.length > 0) change(range.map(keyOf));
    else select([...selected.value, key], key);
  };

  const selectAll = (): void => void (selected.value = new Set(list().map(keyOf)));

  async function toggleSelectAll(): Promise<void> {
    if (selectAllFlag) return change([]);
    selectAllFlag = true;
    selectAll();
    await readRest();
  }

  /** The keyboard stays where it is. */
  const resetSelectdFileList = (): void => change([]);

  // What is gone leaves the selection; all else stays chosen.
  watch(list, (rows) => {
    if (selectAllFlag) {
      selectAll();
      if (!reading) readRest().catch(() => {}); // logged by the client; a list that is still coming may have more by now
      return;
    }
    if (selected.value.size === 0) return;
    const keys = new Set(rows.map(keyOf));
    const left = [...selected.value].filter((key) => keys.has(key));
    if (left.length < selected.value.size) selected.value = new Set(left);
  });

  return {
    selected,
    anchor,
    cursor,
    select,
    members: {
      selectSingleFile,
      selectFilesSimple,
      toggleSelect,
      toggleSelectAll,
      whenComplete: async () => reading?.catch(() => {}),
      resetSelectdFileList,
      deselect(files) {
        const gone = new Set(files.map(keyOf));
        const left = [...selected.value].filter((key) => !gone.has(key));
        if (!selectAllFlag || left.length === 0) change(left); // else "select all" came later, and means these as well
      },
      checkFileIsSelected: (file) => selected.value.has(keyOf(file)),
      checkHasFileSelected: () => selected.value.size > 0,
      checkHasFileAllSelected: () => selected.value.size > 0 && selected.value.size === list().length,
      getSelectedFileList: () => selectedFiles.value,
      getSelectedFileIds: () => selectedFiles.value.flatMap(({ id }) => id || []),
    } satisfies FilesSelection,
  };
}
