/*
 * Mounts `FileArea` with the real page logic over a fake folder and a fake service, so that tests
 * can act on files and see what was asked. Rows go through `show` into `items`, which the data
 * source and the lookups both read. Requests go through `service` into `asked`, which also notes
 * navigation in the same order. The rows are shown only once the page is mounted.
 */
import { defineComponent, h, nextTick, shallowRef } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import type { FileRow } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { OperationCodes } from "@/renderer/items/DriveConstants";
import FileArea from "@/renderer/files/FileArea.vue";
import { storedRow } from "@/renderer/files/folder/folders.fixture";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { mergeRows } from "@/renderer/files/folder/mergeRows";
import type { FilesPage } from "@/renderer/files/filesPage";
import { useFilesOnView } from "@/renderer/files/useFilesOnView";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

const everything = Object.values(OperationCodes);
export const folderType = { file_type: 1 };
/**
 * `fields` is spread last, so a test can replace the space or the parent folder too.
 */
export const rowIn = (name: string, fields: Partial<FileRow> = {}): FileRow =>
  storedRow(name, { space_id: "s", father_id: "s_d1", ...fields });

/** A page with the folder "s_d1" of the space "s" on view, all that can be done with its files, and a member who may do it. */
export async function openFilesOnView(
  rows: readonly FileRow[],
  {
    answer = () => undefined,
    refused = "",
    readAll,
  }: {
    /** The function that the server refuses. */
    refused?: string;
    /**
     * For a role request its result is the list of allowed operations; for other requests it is
     * the response itself.
     */
    answer?: FakeService;
    readAll?: (show: (rows: readonly FileRow[]) => void) => Promise<void>;
  } = {},
) {
  const items = shallowRef<readonly UIFileItem[]>([]);
  const directory = shallowRef({ id: "s_d1", topId: "s" });
  const show = (shown: readonly FileRow[]): void => void (items.value = mergeRows(items.value, shown, {}));
  // A row for which `change` gives null or undefined is dropped, as `flatMap` adds nothing for an
  // empty array.
  const changeRows: FolderView["changeRows"] = (change) => void (items.value = items.value.flatMap((row) => change(row) ?? []));
  const asked: Array<readonly [method: string, ...args: unknown[]]> = [];
  // Filled during the setup of `Page`, so it is of use only after `openTestPage` has mounted it.
  let page = {} as FilesPage;

  const Page = defineComponent(() => {
    const view = useFilesOnView({
      files: {
        directory,
        changeRows,
        // The test gets `show` to deliver more rows, and decides by its promise when the reading
        // is complete.
        readAll: async () => {
          await readAll?.(show);
        },
        readAgain: async () => {},
      },
      view: {
        // Built at each call, so that it tells the present folder and rows after `enter` or
        // `show`.
        getDataSource: () => ({
          roomId: "s",
          folderId: directory.value.id,
          allowOperationsInCurDirectory: everything,
          fileList: items.value,
        }),
        viewDirectoryAndPushHistory: async ({ id }) => void asked.push(["viewDirectoryAndPushHistory", id]),
        reloadFilelist: async () => {},
      },
      folder: {
        getCommonParams: () => ({ vid: "5", corpid: "8", father_id: directory.value.id, space_id: "s" }),
        viewDirectory: async () => {},
        expectDirectory: ({ id }) => void asked.push(["expectDirectory", id]),
        sort: async () => {},
      },
      surroundings: () => ({ type: "recent" }),
      viewType: () => "list",
      changeViewType: () => {},
      refresh: () => {},
      isTop: () => false,
      back: () => {},
    });
    ({ page } = view);
    return () => h(FileArea, { ...view.handling.value, list: view.rows.value, listId: "s_d1", ref: "area" });
  });
  const service: FakeService = async (method, args) => {
    if (method === "FileAuthManager.getFileRoleInfo") {
      // Only null or undefined falls back to `everything`: an empty array stays and allows
      // nothing.
      const allow_operations = (await answer(method, args)) ?? everything;
      return (args[0] as string[]).map((file_id) => ({ file_id, role_info_simple_json: { allow_operations } }));
    }
    // Reports and custom names return before the recording, as role requests do, so tests need not
    // expect them in `asked`.
    if (/^ReportManager|customName$/.test(method)) return undefined;
    // Recorded before the refusal below, so a refused request is counted as well. Only the part of
    // the name after the first dot is kept.
    asked.push([method.split(".")[1] ?? "", ...args]);
    if (refused && method.endsWith(`.${refused}`)) throw -9010;
    return answer(method, args);
  };
  const routes = [{ path: "/", component: { render: () => null } }];
  const opened = await openTestPage(Page, {
    service,
    prepare: ({ app }) => app.use(createRouter({ history: createMemoryHistory(), routes })),
  });
  opened.store.commit("folder_setFocusArea", { focusArea: "fileList" });
  show(rows);
  await nextTick();

  const row = (name: string) => opened.root.querySelector(`[data-name][title="${name}"]`)?.closest("[role=row]") as HTMLElement;
  return {
    ...opened,
    page,
    show,
    // The folder changes before its rows, so whoever reacts to the new rows already finds the new
    // folder id.
    enter: (id: string, shown: readonly FileRow[]): void => {
      directory.value = { id, topId: "s" };
      show(shown);
    },
    row,
    asked,
    file: (name: string) => items.value.find((item) => item.name === name) as UIFileItem,
    names: () => items.value.map(({ name }) => name),
    methods: () => asked.map(([method]) => method),
    press: (key: string, more: KeyboardEventInit = {}): void => {
      // Behind a listener of the list a box does not hear the keys of the millisecond in which it has come.
      for (const now = Date.now(); Date.now() === now;);
      const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...more });
      // Keys go to the element that has the focus, such as an open name box, and bubble from
      // there.
      (document.activeElement ?? document.body).dispatchEvent(event);
    },
    // Searches the whole document, so buttons of a dialog outside the page's root are found too.
    button: (text: string) => [...document.querySelectorAll("button")].find((one) => one.textContent?.trim() === text),
  };
}
