/*
 * Checks the file manager, and the pinned files beside it, against a test server and real files on
 * disk. One member, space and folder serve all tests, so files put by one test are still there in
 * the next, and each test uses names of its own. A file put on the server gets a row here only
 * once it is listed or asked for, which is why many tests call `list` between `put` and the call
 * they check. Server failures are staged with `misbehave`, limited by `times` or ended by
 * `behave`, so that they don't reach later tests.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType, VirusFlag } from "@/common/wire/files";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
let member: TestMember;
let spaceId: string;
let folder: string;
let outside: string;

beforeAll(async () => {
  member = await openTestMember();
  outside = mkdtempSync(join(tmpdir(), "nb-outside-"));
  const { control, vid } = member;
  spaceId = await control.addSpace(vid, "共享");
  folder = await control.addFile(vid, spaceId, "计划", { kind });
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(async () => {
  await member.close();
  rmSync(outside, { recursive: true });
});

const put = (name: string, text = name): Promise<string> =>
  member.control.putFile(member.vid, spaceId, name, Buffer.from(text), { folderId: folder });
const list = () => member.FileListFetcher.listFileInDirByOrderType(spaceId, folder, false);
/**
 * The cast hides a null: a file that has no row yet makes the caller fail on its first property.
 */
const row = async (id: string) => (await member.tables.files.getFileItemByRemoteFileId(id)) as FileItem;

test("a folder that is no longer kept loses its copies and its uploads; an edit that the server lacks stays to go up", async () => {
  const { MissionManager: missions, FileManager: manager, tables, signIn } = member;
  const [same, edited] = [await put("same"), await put("edited")];
  await list();
  const kept = await row(folder);
  await missions.downloadDir(kept.local_id!, {}, "Client");
  const isUpdate = ({ type }: { readonly type: string }): boolean => type === "MSG_FILE_FILE_UPDATE";
  const { Synced_UpToDate } = VersionState;
  // Both downloads have to be over before the edit, or a download still running could write over
  // "mine".
  for (const id of [edited, same]) await expect.poll(async () => (await row(id)).versionState).toBe(Synced_UpToDate);
  const path = await manager.getLocalPathByFileRemoteId(edited);
  writeFileSync(path, "mine");
  // The row's own key is left out, so that `save` stores a second row and doesn't replace that of
  // "same".
  const { local_id: _key, ...place } = await row(same);
  const upload = Object.assign(new FileItem(), place, { file_id: "", file_type: -100, diskPath: "", name: "new" });
  // A failed upload of a new file, with no id on the server: such a row has to disappear when the
  // folder is no longer kept.
  upload.updateTransformStateAndTransformSubState(3, TransformSubState.UploadFail);
  await tables.files.save(upload, "test");

  // The server refuses the report that the files are no longer kept. The call must succeed all the
  // same, since that report is sent without waiting for it.
  await member.control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "ret", ret: -1 } });
  await manager.stopSyncFileItem(kept.local_id!);
  await member.control.behave();
  // The edited file keeps its state because its copy stays; "same" has lost its copy and goes back
  // to not downloaded.
  expect(signIn.told.findLast(isUpdate)).toMatchObject({
    data: expect.arrayContaining([
      expect.objectContaining({ local_id: (await row(edited)).local_id, versionState: VersionState.Synced_UpToDate }),
      expect.objectContaining({ local_id: (await row(same)).local_id, versionState: VersionState.Not_Synced_Download }),
    ]),
  });
  // The list is compared whole, which also shows that the row of the failed upload "new" is gone.
  expect((await list())?.fileList.map(({ name, versionState }) => [name, versionState])).toEqual([
    ["edited", VersionState.Synced_UpToDate],
    ["same", VersionState.Not_Synced_Download],
  ]);
  expect(await row(same)).toMatchObject({ diskPath: "", syncFlag: SyncFlag.NotSync });
  expect(readFileSync(path, "utf8")).toBe("mine");
  expect(await member.local.copies.hasLocalChange(await row(edited))).toBe(true);
});

test.each(["stopSyncFileItem", "noteGone"] as const)(
  "uploads from elsewhere go on when their folder is no longer kept here: %s",
  async (end) => {
    const { control, vid, FileManager: manager, FileOperationManager: operations } = member;
    await list();
    const path = join(outside, `from elsewhere ${end}`);
    writeFileSync(path, "new");
    // Ends the sync in the middle of the upload, before a request that carries a `sha` is
    // answered. The hook replaces itself first, so it acts once and later requests pass.
    member.beforeAnswer = async ({ sha }) => {
      if (!sha) return;
      member.beforeAnswer = async () => {};
      await manager[end]((await row(folder)).local_id!);
    };
    await operations.upload([path], spaceId, folder, "Client");
    const names = async () => (await control.filesOf(vid, spaceId)).map(({ name }) => name);
    // The source lies outside the drive folder, so the upload has to reach the server although its
    // target folder was given up on the way.
    await vi.waitFor(async () => expect(await names()).toContain(basename(path)));
  },
);

test("files copied into the drive folder replace nothing, and are looked at without a wait", async () => {
  const source = join(outside, "note.txt");
  // The same name comes twice with different text. The second copy has to take a free name,
  // `note(1).txt`, and leave the first as it was.
  for (const text of ["one", "two"]) {
    writeFileSync(source, text);
    await member.FileManager.moveFileByFilePaths(source, spaceId);
  }
  // `compared` is matched whole, so it must hold nothing but these two paths by now.
  expect(member.compared.map((path) => [basename(path), readFileSync(path, "utf8")])).toEqual([
    ["note.txt", "one"],
    ["note(1).txt", "two"],
  ]);
});

test("Halyx is asked to forward files by a link of its own; each gets an entry", async () => {
  const ids = [await put("a"), await put("b")];
  await list();
  await member.FileManager.shareFileItemsToHalyx(ids);
  // The last thing opened has to be the link; its code is made by the server, so only its form is
  // checked.
  expect(member.opened.at(-1)).toMatch(/^halyx:\/\/hyclouddisk\/sendfiles\?code=[\w-]+$/);
  expect((await member.FileManager.getHxStoreId(ids)).hxStoreId).toHaveLength(2);
  expect((await member.FileManager.getHxStoreId(ids, true)).fileForwardInfos).toHaveLength(2);
});

test("the key of a content reaches pages with the files that are forwarded, and in no other answer", async () => {
  const ids = [await put("z"), await put("y")];
  const listed = await list();
  const infos = await member.FileManager.getFileInfoByFileIds(ids);
  // The files were asked for as z, y, so this order shows that the answer follows the ids and not
  // the alphabet.
  expect(infos.map(({ name }) => name)).toEqual(["z", "y"]);
  const key = infos[0]?.encry_key ?? "";
  // Every text contains the empty string, so with an empty key the check that the key is contained
  // would prove nothing.
  expect(key).not.toBe("");
  const others = [listed, await member.FileManager.getFileInfoByFileId(ids[0]!)];
  // Serialized as on the way to pages: a key that a row holds but leaves out of its JSON doesn't
  // count as given away.
  expect(JSON.stringify(infos)).toContain(key);
  expect(JSON.stringify(others)).not.toContain(key);
});

test("the path of a folder that was never listed is asked for", async () => {
  const { control, vid, tables } = member;
  const space = await control.addSpace(vid, "大");
  const top = await control.addFile(vid, space, "top", { kind });
  const deep = await control.addFile(vid, space, "deep", { kind, folderId: top });
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await member.FileListFetcher.updateFileInfoFromServer(deep);
  // Only the folder itself has been asked for, so its path is still empty; the call below has to
  // find the parents and store the path.
  expect((await row(deep)).relativePath).toBe("");
  const segments = await member.FileManager.getAllParentSegments(deep);
  expect(segments.map(({ name }) => name)).toEqual(["大", "top", "deep"]);
  expect((await tables.files.getFileItemByRemoteFileId(deep))?.relativePath).toBe(join("top", "deep"));

  // This folder has no row here at all, which goes one step further than `deep`, whose row merely
  // lacked its path.
  const unknown = await control.addFile(vid, space, "unknown", { kind, folderId: deep });
  const way = await member.FileManager.getAllParentSegments(unknown);
  expect(way.map(({ name }) => name)).toEqual(["大", "top", "deep", "unknown"]);
});

test("an upload has 2000 entries at most, those in folders included", async () => {
  const top = join(outside, "many");
  mkdirSync(join(top, "in", "side"), { recursive: true });
  // `in`, `side` and 1997 files make 1999 entries below `top`. One more chosen file makes 2000,
  // which is still allowed, and a second makes 2001, which is over.
  for (let n = 0; n < 1997; n++) writeFileSync(join(top, "in", "side", String(n)), "");
  const isOver = (...paths: string[]) => member.FileManager.checkUploadFilesIsOverlimit(paths);
  expect(await isOver(top)).toBe(false);
  expect(await isOver(top, join(outside, "missing"))).toBe(false);
  expect(await isOver(top, join(top, "in", "side", "1"))).toBe(false);
  expect(await isOver(top, join(top, "in", "side", "1"), join(top, "in", "side", "2"))).toBe(true);
});

test("a file that is too large is told by its size alone, without reading it", async () => {
  const [small, large] = [join(outside, "small"), join(outside, "large")];
  for (const path of [small, large]) writeFileSync(path, "");
  // `truncateSync` sets the length without any content being written. 10,737,418,240 bytes are 10
  // GiB, the largest size allowed; one byte more is too large.
  truncateSync(small, 10_737_418_240);
  truncateSync(large, 10_737_418_241);
  // The folder and the missing path must neither be reported nor make the call fail.
  expect(await member.FileManager.getTooLargePaths([small, outside, join(outside, "missing")])).toEqual([large]);
});

test("namesakes are those of the folder that is asked for, whatever the case of their letters", async () => {
  const { control, vid, FileManager: manager } = member;
  await put("Plan É.txt");
  await put("plan");
  await control.putFile(vid, spaceId, "plan é.txt", Buffer.from("top"));
  await list();
  // The name asked for has an e followed by a combining accent, the stored one a single É. They
  // match only if case and Unicode form are both evened out.
  expect((await manager.getNamesakes(folder, ["PLAN e\u0301.TXT", "other"])).map(({ name }) => name)).toEqual(["Plan É.txt"]);
  // `getNamesakes` looks at stored rows only, so the top of the space has to be listed before its
  // file can be found.
  await member.FileListFetcher.listFileInDirByOrderType(spaceId, spaceId, false);
  expect((await manager.getNamesakes(spaceId, ["Plan É.txt"])).map(({ name }) => name)).toEqual(["plan é.txt"]);
});

test("a pasted address becomes a shortcut, and nothing else in it", async () => {
  // The line break has to go: otherwise `IconFile` would become an entry of its own in the
  // shortcut. Without the break it is just the tail of the URL.
  const path = await member.FileManager.writeFileByContent("https://a.example/\r\nIconFile=\\\\b\\c");
  expect(readFileSync(path, "utf8")).toBe("[InternetShortcut]\r\nURL=https://a.example/IconFile=\\\\b\\c");
  expect(statSync(path).mode & 0o077).toBe(0); // an address may open the door to what it leads to
  rmSync(path);
});

test("pinned files come in the member's order, without those that are gone", async () => {
  const { TopFileManager: pins, control } = member;
  const [a, b, gone] = [await put("pin a"), await put("pin b"), await put("pin gone")];
  expect(await pins.getTopFileList()).toEqual([]);
  const own = { id: "own", topId: "self", isPersonalSpace: true };
  // The order b, gone, a is neither that of creation nor of the alphabet, so the result shows that
  // the member's order is kept.
  await pins.setTopFileList([...[b, gone, a].map((id) => ({ id, topId: spaceId })), own]);
  await control.removeFile(member.vid, gone);
  expect(await pins.getTopFileList()).toMatchObject([{ name: "pin b" }, { name: "pin a" }, own]);
  // Counted after the first call, so that only the requests of the second one are looked at below.
  const infoRequests = (await control.requests({ peer: "drive", name: "disk/newfilemgr" })).length;
  await pins.getTopFileList();
  const asked = (await control.requests({ peer: "drive", name: "disk/newfilemgr" })).slice(infoRequests);
  expect(asked).toHaveLength(1); // the one that is gone
  // This file was never listed, so it has no row here, and the single request for it is refused.
  // The pin then comes back as it was set and is not taken for gone.
  const unread = { id: await put("pin unread"), topId: spaceId };
  await pins.setTopFileList([unread]);
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", times: 1, misdeed: { kind: "ret", ret: -1 } });
  expect(await pins.getTopFileList()).toEqual([unread]);
});

test("a server that can't be reached calls no file suspect, one that fails leaves it open", async () => {
  const id = await put("here.txt");
  const fault = { peer: "drive", name: "disk/download", times: 1 } as const;
  // `times: 1` lets each failure hit one request only. A cut connection counts as unreachable and
  // gives `clean`; an answer with an error code is passed on to the caller.
  await member.control.misbehave({ ...fault, misdeed: { kind: "cut" } });
  expect(await member.FileManager.getFileCheckVirus([id])).toBe(VirusFlag.clean);
  await member.control.misbehave({ ...fault, misdeed: { kind: "ret", ret: -1 } });
  await expect(member.FileManager.getFileCheckVirus([id])).rejects.toMatchObject({ ret: -1 });
});
