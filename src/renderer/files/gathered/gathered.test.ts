/*
 * Runs the lists of found and of recently used files against a fake service and checks what they
 * show and what they ask for. `openWith` calls a composable in the setup of an empty page, so that
 * its watchers and listeners belong to a component. The service function sees each call by its
 * method name; a promise it holds back lets a test choose the order of the answers. Events from
 * the local service are played with `platform.Sse.emit`.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { defineComponent, shallowRef } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import type { FileRow } from "@/common/contract/fileRow";
import { storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";
import { useFileSearch } from "@/renderer/files/gathered/useFileSearch";
import { useRecentFiles } from "@/renderer/files/gathered/useRecentFiles";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

async function openWith<Value>(use: () => Value, service: FakeService) {
  // Filled by the setup of the page, so it may be read once `openTestPage` has resolved.
  let value!: Value;
  const routes = [{ path: "/", component: { render: () => null } }];
  const Page = defineComponent(() => {
    value = use();
    return () => null;
  });
  const prepare = ({ app }: { app: { use: (plugin: never) => unknown } }) =>
    app.use(createRouter({ history: createMemoryHistory(), routes }) as never);
  return { ...(await openTestPage(Page, { service, prepare })), value };
}

const found = (rows: readonly FileRow[]) => ({ totalCount: rows.length, pageData: rows });

test("a search reads on page by page; the place where it began narrows it", async () => {
  const asked: object[] = [];
  // With pages of 50 the offsets 0, 50 and 100 bring 50, 50 and 20 rows. The last is shorter than
  // a page, which ends `hasMore`: three questions for 120 rows.
  const all = storedRows(120);
  const { value: search, platform } = await openWith(
    () => useFileSearch(() => ({ keyword: "a", contactVid: "", roomId: "s", folderId: "s_d1" })),
    (method, [query]) => {
      if (!method.startsWith("SearchFileListFetcher")) return undefined;
      const { offset, pageSize } = query as { offset: number; pageSize: number };
      asked.push(query as object);
      return found(all.slice(offset, offset + pageSize));
    },
  );
  await search.searchInDisk();
  while (search.hasMore.value) await search.readNextPage();
  // A search gives new entries no place, so the count stays at 120 after this.
  platform.Sse.emit("MSG_FILE_FILE_ADD", all.slice(0, 2)); // what is found already
  expect([search.children.value.length, asked.length]).toEqual([120, 3]);
  // The search begins in all spaces and sends no place, though the request has one; switching the
  // area starts again at offset 0 with it.
  expect(asked[0]).not.toHaveProperty("roomId");
  await search.toggleSearchArea();
  expect(asked.at(-1)).toMatchObject({ roomId: "s", folderId: "s_d1", offset: 0 });
});

test("the answer to a search that was replaced counts for nothing, and a failed one is no empty one", async () => {
  const keyword = shallowRef("slow");
  const answers = new Map<string, (answer: unknown) => void>();
  const { value: search } = await openWith(
    () =>
      useFileSearch(() => ({
        keyword: keyword.value,
        contactVid: keyword.value === "quick" ? "7" : "",
        roomId: "",
        folderId: "",
      })),
    (method, [query]) =>
      method.startsWith("SearchFileListFetcher")
        ? new Promise((resolve) => answers.set((query as { text?: string }).text ?? "quick", resolve))
        : undefined,
  );
  void search.searchInDisk();
  // The question must have reached the service before the keyword changes, since the request is
  // read when it is asked.
  await flushPromises();
  keyword.value = "quick";
  void search.searchInDisk();
  await flushPromises();
  // The newer search is answered first and the older one last: without the count of turns "slow 2"
  // would replace "quick 1".
  answers.get("quick")?.(found([storedRow("quick 1")]));
  answers.get("slow")?.(found([storedRow("slow 2")]));
  await expect.poll(() => search.children.value.map(({ name }) => name)).toEqual(["quick 1"]);

  keyword.value = "broken";
  void search.searchInDisk();
  await flushPromises();
  // A bare number has no `code`. The failure is -5004 and not the fallback -1 because the error
  // reaches the search with its code.
  answers.get("broken")?.(Promise.reject(-5004)); // oxlint-disable-line
  await expect.poll(() => [search.failure.value, search.showLoading.value]).toEqual([-5004, false]);
});

test("the last used file stands first; a record that can't be deleted comes back", async () => {
  // The older one comes first from the service, so the order below is the work of the list; the
  // times shown are taken from `recentOperateTime`.
  const rows = [storedRow("old 1", { recentOperateTime: 10 }), storedRow("new 2", { recentOperateTime: 20 })];
  let refuse = (): void => {};
  const { value: recent } = await openWith(useRecentFiles, (method) => {
    if (method === "RecentFileManager.getRecentFiles") return rows;
    return method.endsWith("deleteRecentFileItem") ? new Promise((_resolve, reject) => (refuse = () => reject(-1))) : undefined; // oxlint-disable-line
  });
  const names = () => recent.children.value.map(({ name, openTime }) => `${name}: ${openTime}`);
  await recent.read();
  expect(names()).toEqual(["new 2: 20", "old 1: 10"]);
  void recent.deleteRecentRecord(["id-new 2"]);
  // The row is gone before the service has answered.
  expect(names()).toEqual(["old 1: 10"]);
  // `refuse` does nothing until the deletion has reached the service and put the real one in its
  // place.
  await flushPromises();
  refuse();
  await expect.poll(names).toEqual(["new 2: 20", "old 1: 10"]);
});

test("files that were used last follow a colleague's change in their folder, and no server is asked", async () => {
  let rows = [storedRow("old 1", { father_id: "a", recentOperateTime: 10 })];
  const asked: unknown[] = [];
  const { value: recent, platform } = await openWith(useRecentFiles, (method, [, isLocal]) => {
    if (method !== "RecentFileManager.getRecentFiles") return undefined;
    asked.push(isLocal);
    return rows;
  });
  await recent.read();
  // What the first reading asked doesn't count here.
  asked.length = 0;
  rows = [{ ...rows[0]!, name: "new 1" }];
  // No row lies in "b", so that event reads nothing; "a" holds the one row and leads to a single
  // reading of the store, hence one `true` and not two.
  for (const folderId of ["b", "a"]) platform.Sse.emit("folders_changed", { folderIds: [folderId], movedIds: [] });
  await expect.poll(() => recent.children.value.map(({ name }) => name)).toEqual(["new 1"]);
  expect(asked).toEqual([true]);
});

test("results say that they are not complete until all spaces are listed, and then have the rest", async () => {
  let isComplete = false;
  const { value: search, platform } = await openWith(
    () => useFileSearch(() => ({ keyword: "a", contactVid: "", roomId: "", folderId: "" })),
    (method) => (method === "FileListFetcher.hasListedAll" ? isComplete : found(storedRows(isComplete ? 2 : 1))),
  );
  await search.searchInDisk();
  expect([search.isComplete.value, search.children.value.length]).toEqual([false, 1]);
  isComplete = true;
  platform.Sse.emit("all_listed", undefined);
  // The event sets `isComplete` at once, but the second row comes with a new reading from offset
  // 0, which must end first.
  await flushPromises();
  expect([search.isComplete.value, search.children.value.length]).toEqual([true, 2]);
});
