/*
 * Opens a folder of three rows with the live changes attached, tells it news over the push channel
 * or the bridge, and checks the rows on view and the listings asked for. The first listing is
 * awaited before a test begins, so the news meets a filled list. Where rows are to be read again,
 * the fake folders are changed before the signal is sent, as the signal itself carries only ids.
 */
import { expect, test } from "vitest";
import { watch } from "vue";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import { createFakeFolders, openFolderView, storedRow, storedRows } from "@/renderer/files/folder/folders.fixture";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import { useFolderChanges } from "@/renderer/files/folder/useFolderChanges";

async function openLiveFolder() {
  const fake = createFakeFolders({ a: storedRows(3) });
  const page = await openFolderView(fake, (view) => useFolderChanges(view, () => {}));
  await page.view.viewDirectory({ topId: "space", id: "a" });
  const tellStored = (folderIds: readonly string[], movedIds: readonly string[] = []) =>
    page.platform.Sse.emit("folders_changed", { folderIds, movedIds });
  return { ...page, fake, tellStored };
}

test("the service's own changes: new rows stand on top and only once, changed ones in their place, and what is gone goes", async () => {
  const { platform, names } = await openLiveFolder();
  const here = { father_id: "a" };
  // Only two of the four may be added: "elsewhere 22" does not name this folder as its parent, and
  // 00001.txt is on view already.
  const added = [storedRow("new 20", here), storedRow("new 21", here), storedRow("elsewhere 22"), storedRow("00001.txt", here)];
  platform.Sse.emit("MSG_FILE_FILE_ADD", added);
  expect(names()).toEqual(["new 20", "new 21", "00000.txt", "00001.txt", "00002.txt"]);

  platform.Sse.emit("MSG_FILE_FILE_UPDATE", [{ ...storedRow("00001.txt"), name: "renamed" }]);
  // An id that no row has must be passed over without harm to the rest.
  platform.Sse.emit("MSG_FILE_FILE_DELETE", ["id-new 20", "id-unknown"]);
  expect(names()).toEqual(["new 21", "00000.txt", "renamed", "00002.txt"]);
});

test("a file that is no longer kept here stays what the member has just made of it", async () => {
  const { platform, view } = await openLiveFolder();
  const { local_id } = storedRow("00001.txt");
  // The star is known to the page alone; the stored row does not have it.
  view.changeRows((row) => (row.fileItemId === local_id ? changeItem(row, { star: true }) : row));
  const states = { versionState: VersionState.Not_Synced_Download, transformState: 0, transformSubState: 0 };
  // Carries the id and three states, but no name. Taken for a whole row, it would wipe out both
  // the name and the star.
  platform.Sse.emit("MSG_FILE_FILE_UPDATE", [{ local_id, ...states }]);
  expect(view.children.value[1]).toMatchObject({ name: "00001.txt", star: true, ...states });
});

test("a state that is told while older rows are on their way to the page shows in the end", async () => {
  const { platform, view, fake, tellStored } = await openLiveFolder();
  const added = storedRow("new 20", { transformSubState: TransformSubState.Uploading });
  const sent = { ...added, transformSubState: TransformSubState.Idle };
  fake.folders["a"] = [added];
  fake.meetAnswer(() => {
    // The listing has already taken the uploading row when the idle one replaces it and its state
    // is told, so the answer under way is older than the news. The comparison with `added` lets
    // this happen once: a later reading finds `sent` and tells nothing.
    if (fake.folders["a"]?.[0] === added) platform.Sse.emit("MSG_FILE_FILE_UPDATE", (fake.folders["a"] = [sent]));
  });
  tellStored(["a"]);
  await expect.poll(() => view.children.value[0], { timeout: 3_000 }).toMatchObject({ name: "new 20", transformSubState: 1 });
});

test("a colleague's change shows once the store has it, and no page asks the server; removals show sooner, and together", async () => {
  const { bridge, fake, tellStored, names, view } = await openLiveFolder();
  const asked = fake.asked.length;
  fake.folders["a"] = storedRows(4);
  tellStored(["b", "a"]);
  await expect.poll(names).toHaveLength(4);

  let drawings = 0;
  // With "sync" every new list counts by itself. The default flush would merge several changes of
  // one tick into a single call and hide that removals were drawn one by one.
  watch(view.children, () => drawings++, { flush: "sync" });
  for (const { file_id: id } of storedRows(3)) {
    const msg_detail = JSON.stringify({ type: 204, room_id: "space", msg_detail: { msg_file: { id, father_id: "a" } } });
    bridge.emit("receiveNoticeInfo", "space", 0, { msg_detail });
  }
  await expect.poll(names).toEqual(["00003.txt"]);
  expect(drawings).toBe(1);
  tellStored(["b"], ["c"]);
  // Covers all listings since the folder was opened: one reading of the stored rows for the first
  // signal, and none so far for the three removals or the news of other folders.
  expect(fake.asked.slice(asked)).toEqual(["listFileInDirByOrderTypeInLocalDB a"]);
});

test("a folder that has another name or place, or is gone, is entered anew", async () => {
  const { fake, tellStored } = await openLiveFolder();
  const asked = fake.asked.length;
  tellStored(["space"], ["other", "a"]);
  // Whole entries are compared, so a reading by "listFileInDirByOrderTypeInLocalDB" alone would
  // not pass.
  await expect.poll(() => fake.asked.slice(asked)).toContain("listFileInDirByOrderType a");
});
