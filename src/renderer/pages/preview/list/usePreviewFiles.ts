import { computed, shallowRef, type ComputedRef } from "vue";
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

/** The files that lie around the one on view. They follow what happens to them. */
export type PreviewFiles = {
  readonly files: ComputedRef<readonly UIFileItem[]>;
  /** Until then an empty list says nothing. */
  readonly reading: Promise<void>;
  readonly readAgain: () => Promise<void>;
};

/** Of a folder. All of them at once: whoever steps through pictures must not stop at the end of a page. */
function useFolderFiles({ curSpaceId: spaceId, previewParentId, curSpaceSortType }: FocusView["normalSpace"]) {
  const { Api, Logic } = usePlatform();
  const fatherId = previewParentId || spaceId;
  const order = orderNumbers(readFileOrder(curSpaceSortType));
  const children = shallowRef<readonly UIFileItem[]>([]);

  async function readAgain(): Promise<void> {
    const listing = await Api.listFileInDirByOrderTypeAndFilterTypeInLocalDB({ spaceId, fatherId, ...order });
    if (listing) children.value = mergeRows(children.value, listing.fileList, { corpId: Logic.getCorpInfo().corpid });
  }
  useFolderChanges(
    {
      directory: shallowRef({ id: fatherId, topId: spaceId }),
      breadCrumbResult: shallowRef([]),
      children,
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
  return { children, readAgain };
}

/** To look at a file makes it the latest one: in their new order the same two would follow each other for ever. */
const inFirstOrder = (children: () => readonly UIFileItem[]) =>
  computed<readonly UIFileItem[]>((before = []) => {
    const places = new Map(before.map(({ id }, index) => [id, index]));
    const placeOf = ({ id }: UIFileItem): number => places.get(id) ?? -1; // what is new comes first
    return children()
      .filter(isNormalFile)
      .toSorted((one, other) => placeOf(one) - placeOf(other));
  });

/** The list that the main window has told, for as long as the component lives. */
export function usePreviewFiles(): PreviewFiles {
  const { curFocusView, ...request } = useStore().state.file;
  const onlyFiles = (children: () => readonly UIFileItem[]) => computed(() => children().filter(isNormalFile));

  if (curFocusView.type === "recent") {
    const { children, read } = useRecentFiles();
    return { files: inFirstOrder(() => children.value), reading: read(), readAgain: read };
  }
  if (curFocusView.type === "search") {
    const {
      globalSearchKeyword: keyword,
      searchContactVid: contactVid,
      searchRoomId: roomId,
      searchFolderId: folderId,
    } = request;
    const search = useFileSearch(() => ({ keyword, contactVid, roomId, folderId }), true);
    search.searchGlobal.value = curFocusView.search.preivewFocusColumn === "global";
    const readAll = async (): Promise<void> => {
      await search.searchInDisk();
      await search.readAll();
    };
    return { files: onlyFiles(() => search.children.value), reading: readAll(), readAgain: readAll };
  }
  const { children, readAgain } = useFolderFiles(curFocusView.normalSpace);
  return { files: onlyFiles(() => children.value), reading: readAgain().catch(() => {}), readAgain };
}
