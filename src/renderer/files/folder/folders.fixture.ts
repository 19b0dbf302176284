/*
 * Plays the local service for tests of a folder's list and opens a page over it. The rows live in
 * a plain record that a test may change at any time, and `service` answers from it as it stands at
 * that moment, noting which listings were asked for. Two hooks let a test hold back or fail the
 * server's answer, and act between the reading of stored rows and their arrival on the page.
 */
import { defineComponent, h, shallowReactive } from "vue";
import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { useBus } from "@/renderer/bus/bus";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { useFolderView } from "@/renderer/files/folder/useFolderView";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/** A stored row; its `local_id` is the number in its name. */
export const storedRow = (name: string, fields: Partial<FileRow> = {}): FileRow =>
  ({
    local_id: Number(/\d+/.exec(name)?.[0]),
    file_id: `id-${name}`,
    store_id: "",
    name,
    file_type: 2,
    file_status: 1,
    size: "1024",
    mtime: 1,
    relativePath: "",
    roomName: "空间",
    thumb: "",
    versionState: 1,
    transformState: 1,
    transformSubState: 1,
    ...fields,
  }) as FileRow;

/**
 * The padding makes the order by name the order by number as well: `storedRows(2, 9)` gives
 * 00009.txt and 00010.txt, with the local ids 9 and 10.
 */
export const storedRows = (count: number, from = 0): FileRow[] =>
  Array.from({ length: count }, (_one, index) => storedRow(`${String(from + index).padStart(5, "0")}.txt`));

/** The listings of the local service over folders that a test fills and changes. The server answers when the test says so. */
export function createFakeFolders(folders: Record<string, readonly FileRow[]>) {
  const asked: string[] = [];
  /** Folders whose list has never come: they hold what other lists have named. */
  const unread = new Set<string>();
  let answerOfServer: () => Promise<number> = async () => 0;
  /** Happens when the stored rows have been read and the page does not have them yet. */
  let onTheWay = (): void => {};

  // A page size of 0 means all rows, whatever the offset; offset 100 with size 100 gives the rows
  // 100 to 199. The rows come along even when `ret` tells of a failure.
  function list(folderId: string, offset: number, pageSize: number, isAscending: boolean, ret = 0) {
    // Sorts a copy, since `sort` works in place and would reorder the test's own array. An unknown
    // folder lists as empty.
    const rows = [...(folders[folderId] ?? [])].sort((a, b) => a.name.localeCompare(b.name) * (isAscending ? 1 : -1));
    return {
      dirId: folderId,
      fileList: pageSize === 0 ? rows : rows.slice(offset, offset + pageSize),
      parentSegments: [{ topId: "space", folderid: folderId, name: `folder ${folderId}` }],
      pageRequest: false,
      isWhole: !unread.has(folderId),
      ret,
    };
  }

  const service: FakeService = async (method, args) => {
    const [, name] = method.split(".");
    const [, folderId, ...rest] = args as [string, string, ...never[]];
    // Noted before anything is awaited, so a test sees the question while the answer is still held
    // back. An entry reads "listFileInDirByOrderType a".
    if (method.startsWith("FileListFetcher.")) asked.push(`${name} ${name === "listFilesInDir" ? rest[0] : folderId}`);
    if (name === "listFileInDirByOrderType") {
      const [isLocal, offset, pageSize, , isAscending] = rest as unknown as [boolean, number, number, number, boolean];
      // The wait comes before `list` runs, so the rows are those of the moment of the answer, not
      // of the question. A local reading does not wait and has 0 as its `ret`.
      return list(folderId, offset, pageSize, isAscending, isLocal ? 0 : await answerOfServer());
    }
    if (name === "listFileInDirByOrderTypeInLocalDB") {
      const [offset, pageSize, , isAscending] = rest as unknown as [number, number, number, boolean];
      const answer = list(folderId, offset, pageSize, isAscending);
      // Runs after the rows have been taken: what it changes in the folders is not in this answer,
      // which is then out of date on arrival.
      onTheWay();
      return answer;
    }
    if (name === "listFileRemoteIdByParentIdAndCondition") {
      // The folder comes first among these arguments, not second as in the listings above.
      const [id, , isAscending] = args as [string, number, boolean];
      return list(id, 0, 0, isAscending).fileList.map(({ file_id }) => file_id);
    }
    return undefined;
  };
  return {
    folders,
    unread,
    service,
    asked,
    answerFromServer: (answer: () => Promise<number>) => (answerOfServer = answer),
    meetAnswer: (happen: () => void) => (onTheWay = happen),
  };
}

/** A page that shows one of the folders and nothing else. */
export async function openFolderView(
  fake: ReturnType<typeof createFakeFolders>,
  addParts: (view: FolderView) => void = () => {},
) {
  // Read anew at every call by the functions given to the view, so a test may change the order or
  // the count while the page is open.
  const host = shallowReactive({ ascOrDesc: true, shown: 10, selected: [] as readonly UIFileItem[] });
  const chosen: string[] = [];
  let view!: FolderView;
  const Page = defineComponent(() => {
    useBus().on("file_selectAndScolltoFilePos", (fileId) => {
      chosen.push(fileId);
      host.selected = view.children.value.filter(({ id }) => id === fileId);
    });
    view = useFolderView({
      pageSize: () => 100,
      order: () => ({ sortType: 1, ascOrDesc: host.ascOrDesc }),
      countShownRows: () => host.shown,
      getSelectedFileList: () => host.selected,
    });
    // Still within the setup, where composables can inject and bind themselves to the life of this
    // component.
    addParts(view);
    return () => h("div");
  });
  const page = await openTestPage(Page, { service: fake.service });
  return { ...page, host, chosen, view, names: () => view.children.value.map(({ name }) => name) };
}
