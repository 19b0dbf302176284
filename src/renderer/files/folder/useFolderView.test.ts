/*
 * Runs useFolderView against a fake store and a fake server and checks which rows, failure codes
 * and choices reach the member. The fake holds stored rows by folder id, openFolderView builds a
 * view on it, and host plays the page with its order and selection. A typical test enters a
 * folder, changes fake.folders or host, reads again and compares names(). The view takes its rows
 * from the store, so new server data has to be put into fake.folders before the answer resolves or
 * the next read starts.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { watch } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import { createFakeFolders, openFolderView, storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";

function later<Value>() {
  // A Promise runs its executor at once, so this empty function is replaced before later returns,
  // and the caller gets the real resolve.
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((done) => (resolve = done));
  return { promise, resolve };
}

test("scrolling and sorting before the server has answered neither lose its answer nor each other", async () => {
  const fake = createFakeFolders({ a: storedRows(300) });
  const server = later<number>();
  fake.answerFromServer(() => server.promise);
  const { view, host, names } = await openFolderView(fake);
  void view.viewDirectory({ topId: "space", id: "a" });
  await flushPromises();
  expect(names()).toHaveLength(100);

  // Nothing here is awaited: the next page, the new order and the second read overlap while the
  // server is still silent.
  void view.readNextPage();
  host.ascOrDesc = false;
  void view.readAgain();
  await expect.poll(() => names()[0]).toBe("00299.txt");

  // The 301st row has to be stored before the server answers, because the answer only sets off
  // another read of the store.
  fake.folders["a"] = storedRows(301);
  server.resolve(0);
  await expect.poll(() => names()[0]).toBe("00300.txt");
  expect([view.loading.value, view.hasMore.value]).toEqual([false, true]);
  await view.readAll();
  expect(new Set(names()).size).toBe(301);
});

test("rows, name and way are always those of one folder, however fast the member goes on", async () => {
  const fake = createFakeFolders({ a: storedRows(1), b: storedRows(1, 50), space: storedRows(1, 90) });
  // The fake looks up the promise by the second word of the last request it noted. The space has
  // no entry and is answered with 0 at once.
  const answers = new Map([["a", later<number>()], ["b", later<number>()]]); // prettier-ignore
  fake.answerFromServer(() => answers.get(fake.asked.at(-1)?.split(" ")[1] ?? "")?.promise ?? Promise.resolve(0));
  const { view, names } = await openFolderView(fake);
  const shown = () => [view.directory.value.id, view.breadCrumbResult.value[0]?.folderid, ...names()];

  void view.viewDirectory({ topId: "space", id: "a" });
  await flushPromises();
  void view.viewDirectory({ topId: "space", id: "b" });
  // Within one space the old rows stay until the store has answered for the new folder, so
  // everything still belongs to a.
  expect(shown()).toEqual(["a", "a", "00000.txt"]);
  await flushPromises();
  // This refusal belongs to an outdated visit, so it is dropped and the failure of b stays 0.
  answers.get("a")?.resolve(-9010);
  await flushPromises();
  expect(shown()).toEqual(["b", "b", "00050.txt"]);
  expect(view.failure.value).toBe(0);
});

test("a remembered file is chosen once, wherever it lies, and one that only the server knows as soon as it is there", async () => {
  const fake = createFakeFolders({ a: storedRows(500), b: [] });
  const { view, host, chosen, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a", selectedFileId: "id-00250.txt" });
  // Index 250 needs 251 rows, which is 300 in pages of 100; the read after the server's answer
  // adds one spare page, hence 400.
  expect([chosen, names().length]).toEqual([["id-00250.txt"], 400]);
  await view.readNextPage();
  await view.viewDirectory({ topId: "space", id: "b" });
  // Cleared only after a was left: viewDirectory notes the selection of the folder it leaves, and
  // an earlier clearing would have wiped the remembered file.
  host.selected = [];
  await view.viewDirectory({ topId: "space", id: "a" });
  expect(chosen).toEqual(["id-00250.txt", "id-00250.txt"]);

  fake.answerFromServer(async () => {
    fake.folders["b"] = storedRows(400);
    return 0;
  });
  // The store does not know the file on entering. Once the server's rows are in, it is the 334th,
  // so countDownTo gives 400, and if fewer rows are on view the whole folder is read before the
  // file is chosen.
  await view.viewDirectory({ topId: "space", id: "b", selectedFileId: "id-00333.txt" });
  expect(chosen.at(-1)).toBe("id-00333.txt");
});

test("what is read again reaches down to the last chosen file, and unchanged rows stay the same objects", async () => {
  const fake = createFakeFolders({ a: storedRows(1000) });
  const { view, host, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  await view.readAll();
  host.selected = view.children.value.slice(420, 421);
  const [first] = view.children.value;
  await view.readAgain();
  // Index 420 needs 421 rows, rounded up to 500, plus one spare page: 600.
  expect(names()).toHaveLength(600);
  expect(view.children.value[0]).toBe(first);

  // So many new ones that the chosen file lies below the pages that are read.
  fake.folders["a"] = [
    ...storedRows(1000),
    ...Array.from({ length: 400 }, (_, n) => storedRow(`00000-${n}`, { local_id: 5000 + n })),
  ];
  // The chosen row has moved from index 420 to 820, beyond the 600 rows asked for. lacksChosenFile
  // notices that, and the folder is read whole.
  await view.readAgain();
  expect(names()).toContain("00420.txt");
});

test("a long folder shows its beginning in another order at once, and what is chosen stays chosen", async () => {
  const fake = createFakeFolders({ long: storedRows(2_000) });
  const { view, host, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", folderid: "long" });
  host.selected = view.children.value.slice(3, 4);
  const seen: string[][] = [];
  // A sync watcher runs at each assignment, so the short first list is recorded as well as the
  // full one.
  const stop = watch(view.children, () => seen.push(names()), { flush: "sync" });
  host.ascOrDesc = false;
  await view.readAgain();
  stop();
  expect(seen.map((shown) => [shown[0], shown.includes("00003.txt")])).toEqual([
    ["01999.txt", true],
    ["01999.txt", true],
  ]);
  // In a new order two pages are read first, and the chosen row, now near the end, is put below
  // them: 201 rows.
  expect(seen[0]?.length).toBeLessThan(500);
  expect(names()).toHaveLength(2_000);
});

test("no row is lost when others come in above between two steps", async () => {
  const fake = createFakeFolders({ a: storedRows(400, 100) });
  const { view, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  fake.folders["a"] = storedRows(450, 50);
  // With 200 rows on view, the next read starts at offset 199 to overlap the last one, 00299.txt.
  // The store now has 00249.txt there, so readOn gives up and the rows are read from the top.
  while (view.hasMore.value) await view.readNextPage();
  expect(new Set(names()).size).toBe(450);
});

test("the folder for documents stands first in the personal space, whatever the order", async () => {
  const { view, store, names } = await openFolderView(createFakeFolders({ space: storedRows(3) }));
  store.commit("folder_updateDocDefaultPath", { path: "id-00002.txt" });
  await view.viewDirectory({ topId: "space" });
  expect(names()[0]).toBe("00000.txt");
  // The path alone has changed nothing; the folder moves up once the space is listed with this
  // type and the rows are shown anew.
  store.commit("folder_setSpaceList", { spaceList: [{ id: "space", type: 2 } as SpaceItem] });
  await view.readAgain();
  expect(names()).toEqual(["00002.txt", "00000.txt", "00001.txt"]);
});

test("under a frame that is drawn on, more rows come below, and all others stay", async () => {
  const fake = createFakeFolders({ a: storedRows(300, 100) });
  const { view, store, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  const before = names();
  store.commit("folder_updateFileListStatus", { status: "select" });
  await view.readNextPage();
  fake.folders["a"] = storedRows(400);
  // While the frame is drawn this wish is only kept; going back to normal below carries it out.
  await view.readAgain();
  expect([names().length, names().slice(0, before.length)]).toEqual([before.length + 100, before]);
  store.commit("folder_updateFileListStatus", { status: "normal" });
  await expect.poll(() => names()[0]).toBe("00000.txt");
});

test("while a name is typed the rows stay, and what has changed comes in afterwards", async () => {
  const fake = createFakeFolders({ a: storedRows(2) });
  const { view, store, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  store.commit("folder_updateFileListStatus", { status: "rename" });
  fake.folders["a"] = storedRows(3);
  await view.askServerAgain();
  expect(names()).toHaveLength(2);
  store.commit("folder_updateFileListStatus", { status: "normal" });
  await flushPromises();
  expect(names()).toHaveLength(3);
});

const failures = [
  { name: "refused by the server", answer: async () => -9010, want: -9010 },
  { name: "a service that fails", answer: () => Promise.reject(-5004), want: -5004 }, // oxlint-disable-line
];
test.each(failures)("$name: the rows of an earlier visit stay, with the reason", async ({ answer, want }) => {
  const fake = createFakeFolders({ a: storedRows(2) });
  fake.answerFromServer(answer as () => Promise<number>);
  const { view, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  // The stored list counts as whole, so its rows remain visible despite the failure.
  expect([view.failure.value, view.loading.value, names().length]).toEqual([want, false, 2]);
});

test("a folder that was never read whole shows no rows once its list could not be had, and all of them when it has come", async () => {
  const fake = createFakeFolders({ a: storedRows(1) });
  // Marks the stored list as incomplete: together with a failure, the view then hides the one row
  // it has.
  fake.unread.add("a");
  fake.answerFromServer(async () => -9010);
  const { view, names } = await openFolderView(fake);
  await view.viewDirectory({ topId: "space", id: "a" });
  await view.readAgain();
  expect([view.failure.value, names()]).toEqual([-9010, []]);

  fake.folders["a"] = storedRows(22);
  fake.unread.clear();
  fake.answerFromServer(async () => 0);
  await view.viewAgain();
  expect([view.failure.value, names().length]).toEqual([0, 22]);
});

test("ten uploads that have no id of the server yet are ten rows", async () => {
  // All ten share one file_id, so a merge keyed by it would fold them into a single row.
  const uploads = storedRows(10).map((row) => ({ ...row, file_id: "", versionState: 2 }));
  const { view, names } = await openFolderView(createFakeFolders({ a: uploads }));
  await view.viewDirectory({ topId: "space", id: "a" });
  expect(names()).toHaveLength(10);
});

test("a file that only the server knows takes nothing from a member who has chosen another one meanwhile", async () => {
  const fake = createFakeFolders({ a: storedRows(3) });
  const server = later<number>();
  fake.answerFromServer(() => server.promise);
  const { view, host, chosen, names } = await openFolderView(fake);
  void view.viewDirectory({ topId: "space", id: "a", selectedFileId: "id-00004.txt" });
  await flushPromises();
  // The view noted the selection when the target was missing. This one differs, so the target is
  // given up when it arrives.
  host.selected = view.children.value.slice(1, 2);
  fake.folders["a"] = storedRows(5);
  server.resolve(0);
  await expect.poll(names).toHaveLength(5);
  // Choosing waits one more tick after the rows are there; without this flush the check could pass
  // before a wrong choice was made.
  await flushPromises();
  expect(chosen).toEqual([]);
});
