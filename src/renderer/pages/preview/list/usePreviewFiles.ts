/*
 * Gives the preview the files around the one on view, from the recent files, a search or a folder,
 * depending on where the preview was opened. Each source comes back in the same shape, so the
 * caller can page and read again without knowing which it is. Reading starts as soon as
 * usePreviewFiles is called, and reading settles when that first pass is over. Folder rows are
 * held unfiltered, because their count is the offset of the next page; the filter for normal files
 * comes last.
 */
import { computed, shallowRef, type ComputedRef, type ShallowRef } from "vue";
import type { FocusView } from "@/common/store/modules/folder";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useFolderChanges } from "@/renderer/files/folder/useFolderChanges";
import { useFileSearch } from "@/renderer/files/gathered/useFileSearch";
import { useRecentFiles } from "@/renderer/files/gathered/useRecentFiles";
import { isNormalFile } from "@/renderer/items/fileItemRules";
import { orderNumbers, readFileOrder } from "@/renderer/items/sortKeys";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** The files that lie around the one on view, as far as they have been read. They follow what happens to them. */
type PreviewFiles = {
  readonly files: ComputedRef<readonly UIFileItem[]>;
  /** Until then the one on view may be missing. */
  readonly reading: Promise<void>;
  readonly readAgain: () => Promise<void>;
  /**
   * Stays false for recent files, which are read in one go.
   */
  readonly hasMore: Readonly<ShallowRef<boolean>>;
  readonly readNextPage: () => Promise<void>;
};

type Pages = Pick<PreviewFiles, "files" | "hasMore" | "readNextPage">;

/** Page by page until it is found, or nothing more comes. */
export async function readOn({ files, hasMore, readNextPage }: Pages, isFound: () => boolean): Promise<void> {
  // The count starts at -1 so that an empty list still gets its first page. A page that adds
  // nothing to files ends the loop even while hasMore is true, which keeps it from running for
  // ever.
  for (let count = -1; count < files.value.length && hasMore.value && !isFound();) {
    count = files.value.length;
    await readNextPage();
  }
}

const initPageSize = 200;

/** Of a folder, at least down to the file on view. */
function useFolderFiles({ curSpaceId: spaceId, previewParentId, curSpaceSortType }: FocusView["normalSpace"]) {
  const { Api, Logic, invoke } = usePlatform();
  const { file: preview } = useStore().state;
  // A file at the top of its space has no parent of its own here, so the space itself is the
  // directory.
  const fatherId = previewParentId || spaceId;
  const order = orderNumbers(readFileOrder(curSpaceSortType));
  const children = shallowRef<readonly UIFileItem[]>([]);
  const hasMore = shallowRef(false);
  /** Rows that were asked for before others count for nothing. */
  let newest = 0;

  // Gives undefined when there is no listing or a later call has overtaken this one; hasMore is
  // then left alone as well. A full page counts as a sign of more: 200 rows of 200 set it, 199
  // clear it. Rows already held are merged in only when reading from the start.
  async function readRows(offset: number, pageSize: number): Promise<readonly UIFileItem[] | undefined> {
    const turn = ++newest;
    const listing = await Api.listFileInDirByOrderTypeAndFilterTypeInLocalDB({ spaceId, fatherId, offset, pageSize, ...order });
    if (!listing || turn !== newest) return undefined;
    hasMore.value = listing.fileList.length >= pageSize;
    return mergeRows(offset === 0 ? children.value : [], listing.fileList, { corpId: Logic.getCorpInfo().corpid });
  }

  // Reads one stretch from the top that covers both the file on view and all rows held so far, in
  // whole pages. With the file at index 250 and nothing read yet, that is floor(250 / 200) + 1 = 2
  // pages, or 400 rows. A file that isn't in the list counts as index 0 and gives 200.
  async function readAgain(): Promise<void> {
    const method = "FileListFetcher.listFileRemoteIdByParentIdAndCondition";
    const ids = await invoke(method, fatherId, order.sortType, order.ascOrDesc);
    if (!ids) return;
    const last = Math.max(ids.indexOf(preview.curPreviewFile.id ?? ""), children.value.length - 1, 0);
    const rows = await readRows(0, (Math.floor(last / initPageSize) + 1) * initPageSize);
    if (rows) children.value = rows;
  }

  async function readNextPage(): Promise<void> {
    const rows = await readRows(children.value.length, initPageSize);
    // Built after the wait, from the rows held by then. When rows have moved in the meantime, a
    // page can repeat some of them, and these are left out.
    const known = new Set(children.value.map(({ id }) => id));
    if (rows) children.value = [...children.value, ...rows.filter(({ id }) => !known.has(id))];
  }

  useFolderChanges(
    {
      directory: shallowRef({ id: fatherId, topId: spaceId }),
      breadCrumbResult: shallowRef([]),
      children,
      // A row for which change gives nothing is dropped. The list is replaced only when a row went
      // or differs, so a change that concerns no row here wakes nobody who watches it.
      changeRows(change) {
        const rows = children.value.flatMap((row) => change(row) ?? []);
        if (rows.length < children.value.length || rows.some((row, index) => row !== children.value[index]))
          children.value = rows;
      },
      addRows: () => void readAgain().catch(() => {}), // logged by the client
      readAgain,
      viewAgain: readAgain,
      askServerAgain: () => Api.updateFilesInDir({ spaceId, fatherId }),
    },
    () => {},
  );
  return { children, readAgain, hasMore, readNextPage };
}

/** To look at a file makes it the latest one: in their new order the same two would follow each other for ever. */
const inFirstOrder = (children: () => readonly UIFileItem[]) =>
  computed<readonly UIFileItem[]>((before = []) => {
    // The order comes from the computed's own previous value. After [A, B], the children [B, C, A]
    // give [C, A, B]. On the first run every place is -1, and as the sort is stable, the children
    // keep their order.
    const places = new Map(before.map(({ id }, index) => [id, index]));
    const placeOf = ({ id }: UIFileItem): number => places.get(id) ?? -1; // what is new comes first
    return children()
      .filter(isNormalFile)
      .toSorted((one, other) => placeOf(one) - placeOf(other));
  });

/** The list that the main window has told, for as long as the component lives. */
export function usePreviewFiles(): PreviewFiles {
  const { file: preview } = useStore().state;
  // Taken once: the source and the search terms stay fixed, while curPreviewFile is read from the
  // store at each check.
  const { curFocusView, ...request } = preview;
  const onlyFiles = (children: () => readonly UIFileItem[]) => computed(() => children().filter(isNormalFile));

  if (curFocusView.type === "recent") {
    const { children, read } = useRecentFiles();
    const files = inFirstOrder(() => children.value);
    return { files, reading: read(), readAgain: read, hasMore: shallowRef(false), readNextPage: async () => {} };
  }
  if (curFocusView.type === "search") {
    const {
      globalSearchKeyword: keyword,
      searchContactVid: contactVid,
      searchRoomId: roomId,
      searchFolderId: folderId,
    } = request;
    const search = useFileSearch(() => ({ keyword, contactVid, roomId, folderId }), true);
    // Has to be set before readToFile starts the search below.
    search.searchGlobal.value = curFocusView.search.preivewFocusColumn === "global";
    const files = onlyFiles(() => search.children.value);
    const pages: Pages = { ...search, files };
    // Searches afresh, then pages on until the file on view turns up or the results end.
    const readToFile = async (): Promise<void> => {
      await search.searchInDisk();
      await readOn(pages, () => files.value.some(({ id }) => id === preview.curPreviewFile.id));
    };
    return { ...pages, reading: readToFile(), readAgain: readToFile };
  }
  const { children, readAgain, ...pages } = useFolderFiles(curFocusView.normalSpace);
  // A failed first read still settles reading, so whoever waits for it goes on with an empty list;
  // readAgain passes its failure on.
  return { files: onlyFiles(() => children.value), reading: readAgain().catch(() => {}), readAgain, ...pages };
}
