/*
 * Mounts a small component that wires the real selection, file operations and commands to a fake
 * view and folder, and returns the handles that tests need to act and to look. Calls from the page
 * go to a fake service, which answers questions about rights itself, swallows reports and records
 * the rest before passing them to the test's answer callback. The list of files is shared state:
 * the view reads it, row changes replace it, and a test can inspect it.
 */
import { vi } from "vitest";
import { defineComponent, shallowRef } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import { useFileCommands } from "@/renderer/files/operations/useFileCommands";
import { useFileOperations } from "@/renderer/files/operations/useFileOperations";
import type { FilesFolder, FilesPage, FilesView } from "@/renderer/files/filesPage";
import { useSelection } from "@/renderer/files/selection/useSelection";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Runs a stored row through the merge with an empty list, so tests get items shaped as the page
 * would have them. Given fields come last and override the defaults, the space and the parent
 * folder included.
 */
export const fileOf = (name: string, fields?: Partial<FileRow>): UIFileItem =>
  mergeRows([], [storedRow(name, { space_id: "s", father_id: "s_d1", ...fields })], {})[0] as UIFileItem;

export const withCopy = { versionState: 3 };
const nothing = (): void => {};
const later = async (): Promise<void> => {};
const everything = Object.values(OperationCodes);

/** A page with the folder "s_d1" of the space "s" on view, and all operations. `asked` has the calls that are no reports. */
export async function openOperations(
  files: readonly UIFileItem[],
  {
    answer = () => undefined,
    allowed = everything,
    stored = allowed,
    pasted = [],
  }: { answer?: FakeService; allowed?: readonly number[]; stored?: readonly number[]; pasted?: readonly string[] } = {},
) {
  const list = shallowRef(files);
  const showRenameInput = vi.fn();
  const showPreview = vi.fn();
  // Spread anew on each read of the data source, so a test can change folderId after mounting and
  // the page sees the new folder.
  const onView = { folderId: "s_d1" };
  const asked: Array<readonly [method: string, ...args: unknown[]]> = [];
  // Placeholders until the component's setup has run. They are filled during openTestPage, which
  // is why they may be returned only after it has been awaited.
  let page = {} as FilesPage;
  let keyboard = {} as ReturnType<typeof useFileOperations>["keyboard"];
  const Page = defineComponent(() => {
    const view: FilesView = {
      getDataSource: () => ({ roomId: "s", ...onView, allowOperationsInCurDirectory: allowed, fileList: list.value }),
      getFileListContentEl: () => null,
      getFileListContentBoundingRect: () => undefined,
      viewDirectoryAndPushHistory: later,
      reloadFilelist: later,
      jumpToFilePos: nothing,
    };
    const folder: FilesFolder = {
      getCommonParams: () => ({ vid: "5", corpid: "8", father_id: "s_d1", space_id: "s" }),
      viewDirectory: later,
      expectDirectory: nothing,
      sort: later,
    };
    const { members: selection } = useSelection(() => list.value);
    // One call can keep, replace, remove or multiply rows: a row stays in place, null or undefined
    // drops it, and an array is spread into the list. The list is replaced as a whole because a
    // shallow ref doesn't notice changes inside it.
    const changeRows: FolderView["changeRows"] = (change) => void (list.value = list.value.flatMap((row) => change(row) ?? []));
    const operations = useFileOperations({ view, folder, selection, changeRows, showPreview });
    const { actions } = operations;
    ({ keyboard } = operations);
    const hand = {
      showRightContextMenu: nothing,
      hideRightContextMenu: nothing,
      showRenameInput,
      showCreateFolderInput: nothing,
      setDragFromInside: nothing,
      isDragFromInside: () => false,
    };
    page = { view, folder, selection, actions, commands: useFileCommands({ view, folder, selection, actions, hand }) };
    return () => null;
  });
  const service: FakeService = async (method, args) => {
    if (method === "FileAuthManager.getFileRoleInfo") {
      // Awaited for its delay or its throw alone; the value is dropped.
      await answer(method, args); // it may take its time
      // Local queries get the stored rights and others the server's. The two are equal unless a
      // test passes stored, and every id asked for gets the same rights.
      const allow_operations = (args[1] as { isLocal: boolean }).isLocal ? stored : allowed;
      return (args[0] as string[]).map((file_id) => ({ file_id, role_info_simple_json: { allow_operations } }));
    }
    if (/^ReportManager|customName$/.test(method)) return undefined; // the page itself asks for names of products
    // Recorded before the answer is sought, so a call that fails or hangs still counts as asked.
    asked.push([method, ...args]);
    return answer(method, args);
  };
  const routes = [{ path: "/", component: { render: () => null } }];
  const opened = await openTestPage(Page, {
    service,
    shell: {
      modules: {
        loginAccount: { corpId: "8", vid: "5" },
        mainService: { readFileListFromClipBoard: async () => pasted },
      },
    },
    prepare: ({ app }) => app.use(createRouter({ history: createMemoryHistory(), routes })),
  });
  // Clicks the first button whose trimmed text matches exactly, and does nothing if there is none.
  const press = (text: string): void =>
    [...document.querySelectorAll("button")].find((button) => button.textContent?.trim() === text)?.click();
  return {
    ...opened,
    page,
    showPreview,
    showRenameInput,
    keyboard,
    list,
    onView,
    asked,
    press,
    // Drops the part before the dot: MissionManager.add becomes add.
    methods: () => asked.map(([method]) => method.split(".")[1]),
  };
}
