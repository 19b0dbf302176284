/*
 * Lets a member's saves collide with a colleague's versions, refused uploads, moves and a lost
 * store, and checks that both texts survive, on the disk and often on the service too. All tests
 * share one member, one space and one drive that is started once, so what a test writes stays
 * there for the next ones. Each therefore uses file names of its own and filters the listings by
 * them. A colleague's change is made through control and reaches the member when hear lists the
 * folder; settle then waits for the drive before the texts are compared.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { findTransfers, servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openMemberAt, openTestMember } from "@/node/service/member.fixture";
import { isGoingUp } from "@/node/service/transfer/TransferState";

const patience = { timeout: 50_000 };

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeAll(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  folder = join(member.folder, "资料");
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
});
// Takes back what a test made the service do wrong, even if the test failed halfway; otherwise the
// next test's uploads would be refused too.
afterEach(() => member.control.behave());
afterAll(() => member.close());

const at = (...names: string[]): string => join(folder, ...names);
const write = (path: string, text: string): void => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), text);
};
/** The texts of what lies in a folder, by the names but for those of conflict copies. */
const textsIn = (path: string): readonly (readonly [string, string])[] =>
  readdirSync(path, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== ".Nimbra")
    .map(({ name }) => [name.replace(/\s*\(.* 冲突版本 .+\)/, "(own)"), readFileSync(join(path, name), "utf8")] as const)
    .toSorted(([one], [other]) => (one < other ? -1 : 1));
/**
 * Takes the folder first and its space second. For the top of a space both ids are the same, so
 * one argument will do; a folder further down needs both, as in hear(folderId, spaceId).
 */
const hear = (id = spaceId, of = id): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, of, id, false, true, 0, 0, false);
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;
/** Somebody has to make room, or buy some. */
const refuseUploads = (ret: number): Promise<void> =>
  member.control.misbehave({
    peer: "drive",
    name: "disk/filecreate",
    func: Vorlix_FileCreateFunc.kNewCreateFile,
    misdeed: { kind: "ret", ret },
  });

/**
 * Asks the service for the id and then the member's own table for the row, so the file has to be
 * known to both: settle after writing it.
 */
const rowOf = async (name: string) => (await member.tables.files.getFileItemByRemoteFileId(await idOf(name)))!;
const hasFailed = (name: string): Promise<void> =>
  vi.waitFor(async () => expect((await rowOf(name)).transformSubState).toBe(TransformSubState.UploadFail), patience);

test("a folder that is downloaded brings no old version to the place of an edit that could not go up", async () => {
  const { control, colleague, tables, MissionManager: missions } = member;
  write("plans/kept.txt", "old");
  await settle(member);
  const plans = await rowOf("plans");
  // Rows missing from the table must then be fetched while the folder is downloaded, which is why
  // "never opened" is added below without being listed itself.
  await tables.rooms.staticSetPageRequest(spaceId); // as in a space of more than 500 files
  await refuseUploads(-9003);
  write("plans/kept.txt", "my edit");
  await hasFailed("kept.txt");
  const inner = await control.addFile(colleague, spaceId, "never opened", { kind: 1, folderId: plans.file_id });
  await control.putFile(colleague, spaceId, "theirs.txt", Buffer.from("theirs"), { folderId: inner });
  await hear();
  await missions.downloadDir(plans.local_id!, {}, "Client");
  // The download has got to the innermost file by now, so it had its chance to write over
  // kept.txt.
  await vi.waitFor(() => readFileSync(at("plans/never opened/theirs.txt")), patience);
  // Only files directly in the folder are listed, so "never opened" doesn't appear. A conflict
  // copy would, as "kept(own).txt".
  expect(textsIn(at("plans"))).toEqual([["kept.txt", "my edit"]]);
});

test.each(["while it fails", "later"])(
  "an edit that could not go up lies beside a colleague's version that comes %s",
  async (when) => {
    const { control, colleague } = member;
    const name = `${when}.txt`;
    write(name, "old");
    await settle(member);
    const row = await rowOf(name);
    await refuseUploads(-9021);
    write(name, "mine");
    if (when === "later") await hasFailed(name);
    else await vi.waitFor(() => expect(isGoingUp(member.MissionManager.stateOf(row))).toBe(true), { ...patience, interval: 5 });
    await control.putVersion(colleague, row.file_id, Buffer.from("theirs"));
    await hear();
    // The copy comes first because textsIn sorts by character code, and "(" comes before ".".
    const both = [
      [`${when}(own).txt`, "mine"],
      [name, "theirs"],
    ];
    await vi.waitFor(() => expect(textsIn(folder).filter(([of]) => of.startsWith(when))).toEqual(both), patience);
    await control.behave();
    await settle(member);
    const served = Object.entries(await servedIn(member, spaceId)).filter(([path]) => path.includes(when));
    // "mine" has 4 bytes and "theirs" 6: once uploads are accepted again, both versions must be on
    // the service.
    expect(served.map(([, size]) => size)).toEqual(expect.arrayContaining([4, 6]));
  },
);

test("a member who saves while a colleague's version comes hears of the conflict", async () => {
  const { control, colleague, local, MissionManager: missions } = member;
  write("busy.txt", "old");
  await settle(member);
  const told = vi.fn();
  onTestFinished(missions.on(MSG_MISSION.CONFLICT, told));
  // Bound before the spy is put on, so that it still calls the real method.
  const place = local.copies.place.bind(local.copies);
  // Saves at the very moment the downloaded version is to be put in its place, which timing alone
  // would rarely hit. It happens once; later calls go straight to the real method.
  vi.spyOn(local.copies, "place").mockImplementationOnce((...args) => {
    write("busy.txt", "mine");
    return place(...args);
  });
  await control.putVersion(colleague, await idOf("busy.txt"), Buffer.from("theirs"));
  await hear();
  await settle(member);
  // One call in all, with the file first and the conflict copy second. A second notice for the
  // same save would fail here.
  expect(told.mock.calls).toEqual([
    [expect.objectContaining({ name: "busy.txt" }), expect.objectContaining({ name: expect.stringContaining("冲突版本") })],
  ]);
  expect(textsIn(folder).filter(([name]) => name.startsWith("busy"))).toEqual([
    ["busy(own).txt", "mine"],
    ["busy.txt", "theirs"],
  ]);
});

test("a member who saves where they may only read hears where their version lies", async () => {
  const { control, colleague, drive, local, FileAuthManager: rights, MissionManager: missions } = member;
  write("closed/rules.txt", "old");
  await settle(member);
  await drive.stop(); // it would have put the edit aside before
  // The later tests rely on the shared drive, so it has to run again even if this one fails.
  onTestFinished(() => drive.start());
  const told = vi.fn();
  onTestFinished(missions.on(MSG_MISSION.CONFLICT, told));
  // Stands for a folder the member may only read, without changing any rights on the service.
  const mayUpload = vi.spyOn(rights, "isUploadableFolder").mockResolvedValue(false);
  onTestFinished(() => mayUpload.mockRestore());
  const place = local.copies.place.bind(local.copies);
  vi.spyOn(local.copies, "place").mockImplementationOnce((...args) => {
    write("closed/rules.txt", "mine");
    return place(...args);
  });
  const { file_id: fileId, father_id: folderId } = await rowOf("rules.txt");
  await control.putVersion(colleague, fileId, Buffer.from("theirs"));
  await hear(folderId, spaceId);
  // The stopped drive doesn't fetch the colleague's version, so the test asks for the download
  // itself.
  await missions.download([await rowOf("rules.txt")], "Client");
  // Waits for either kind of notice, so that a conflict message, which would be the wrong one
  // here, also ends the wait and fails in the next check.
  await vi.waitFor(() => expect(told.mock.calls.length + member.boxes.length).toBeGreaterThan(0), patience);
  expect(told).not.toHaveBeenCalled();
  expect(JSON.stringify(member.boxes.at(-1))).toContain("冲突版本");
});

test("a download that waits for a program to stop saving ends as soon as it is cancelled", async () => {
  const { control, colleague, local, MissionManager: missions } = member;
  write("endless.txt", "old");
  await settle(member);
  const { local_id: id = 0, file_id: fileId } = await rowOf("endless.txt");
  const place = local.copies.place.bind(local.copies);
  // Resolves once the download has reached the step of putting the file in place. From then on the
  // file changes every 20 ms, so the download finds no quiet moment to finish.
  const waits = new Promise<void>((resolve) => {
    vi.spyOn(local.copies, "place").mockImplementationOnce((...args) => {
      const save = (): void => write("endless.txt", String(Math.random()));
      save();
      const saving = setInterval(save, 20);
      onTestFinished(() => clearInterval(saving));
      resolve();
      return place(...args);
    });
  });
  await control.putVersion(colleague, fileId, Buffer.from("theirs"));
  await hear();
  await waits;
  // Gives the download time to be well into its waiting, so that the cancel meets it there and not
  // before.
  await delay(1_000);
  const startedAt = performance.now();
  await missions.cancel(id);
  expect(performance.now() - startedAt).toBeLessThan(10_000);
  expect(await findTransfers(missions)).toEqual([]);
});

test("a program that saves eighty times a second while a colleague saves makes one conflict copy", async () => {
  const { control, colleague } = member;
  write("quick.txt", "old");
  await settle(member);
  let count = 0;
  // A save every 12 ms makes about 83 a second. The count goes into the text, so the last save can
  // be told from the earlier ones.
  const saving = setInterval(() => write("quick.txt", `mine ${++count}`), 12);
  await delay(100);
  await control.putVersion(colleague, await idOf("quick.txt"), Buffer.from("theirs"));
  await hear();
  await delay(2_000);
  // From here the count stands still, and the one copy must hold exactly the last text, not that
  // of the moment the conflict was noticed.
  clearInterval(saving);
  await settle(member);
  expect(textsIn(folder).filter(([name]) => name.startsWith("quick"))).toEqual([
    ["quick(own).txt", `mine ${count}`],
    ["quick.txt", "theirs"],
  ]);
});

test("what was saved just before its folder is deleted goes up first, or the member hears that it can't", async () => {
  const { control, FileManager: manager } = member;
  write("leaving/x.txt", "old");
  await settle(member);
  const { local_id: id = 0 } = await rowOf("leaving");
  write("leaving/x.txt", "my edit");
  await vi.waitFor(async () => expect(await manager.sendEdits([id])).toBe(true), patience); // a busy machine may need longer
  // "my edit" has 7 bytes, "old" 3: true has to mean that the edit has really arrived.
  expect((await control.contentOf(await idOf("x.txt"))).sizeBytes).toBe(7);
  await refuseUploads(-9003);
  write("leaving/x.txt", "once more");
  // False tells the caller that something in the folder is not up, so deleting it now would lose
  // "once more".
  expect(await manager.sendEdits([id])).toBe(false);
  await control.behave();
  write("other.txt", "gets through"); // and the others follow
  await settle(member);
  // The refused edit has gone up as well by now, without another save of that file.
  expect(await manager.sendEdits([id])).toBe(true);
  await refuseUploads(-9003);
  write("leaving/new.txt", "new");
  // A file that never was on the service counts like an edit. The answer is polled because the new
  // file may not have been noticed yet.
  await expect.poll(() => manager.sendEdits([id]), patience).toBe(false);
});

test("an edit that is not up stays when something else takes the place of its file or folder", async () => {
  const { control, corpId, tables, FileOperationManager: operations, MissionManager: missions } = member;
  write("swap/a.txt", "old a");
  write("swap/from/a.txt", "other a");
  write("swap/plans/b.txt", "old b");
  write("swap/plans/c.txt", "old c");
  await settle(member);
  // The storage doesn't answer, so the three uploads begin but can't end, and can be stopped while
  // the edits are still only here.
  await control.misbehave({ peer: "storage", misdeed: { kind: "silence" } });
  write("swap/a.txt", "my a");
  write("swap/plans/b.txt", "my b");
  write("swap/plans/new.txt", "my new");
  const running = await vi.waitFor(async () => {
    const found = await findTransfers(missions);
    // Three for a.txt, b.txt and new.txt; c.txt was not touched and has nothing to send.
    expect(found).toHaveLength(3);
    return found;
  }, patience);
  await missions.stop(running); // until the member saves again
  await control.behave();
  const swap = await rowOf("swap");
  // There are two files named a.txt in this test, so they are looked up by folder; rowOf would
  // take whichever comes first.
  const rowIn = async (name: string, folderId: string) =>
    (await tables.files.listFileByParentId(folderId)).find((row) => row.name === name)!;
  const [there, from, plans] = await Promise.all(["a.txt", "from", "plans"].map((name) => rowIn(name, swap.file_id)));
  const moved = await rowIn("a.txt", from!.file_id);
  // Moves from/a.txt over swap/a.txt. The last argument names the file in the way together with
  // its store_id.
  await operations.cutReplace([moved.file_id], corpId, swap.file_id, spaceId, { [there!.file_id]: there!.store_id });
  const dropped = mkdtempSync(join(tmpdir(), "dropped-"));
  onTestFinished(() => rmSync(dropped, { recursive: true }));
  mkdirSync(join(dropped, "plans"));
  writeFileSync(join(dropped, "plans/b.txt"), "new b");
  await delay(3_500); // or what is in the folder would seem to have changed meanwhile
  const asked = await operations.getMoment(spaceId, swap.file_id);
  await operations.replaceFolder(plans!.file_id, join(dropped, "plans"), spaceId, swap.file_id, "Client", asked);
  await expect.poll(() => readFileSync(at("swap/plans/b.txt"), "utf8"), patience).toBe("new b");
  await settle(member);
  const found = readdirSync(at("swap"), { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const texts = found.flatMap(({ parentPath, name }) => (name === ".Nimbra" ? [] : readFileSync(join(parentPath, name), "utf8")));
  // Three edits set aside and the two newcomers. "old c" is missing rightly: it was never edited,
  // and the folder that replaced its own has no c.txt.
  expect(texts.toSorted()).toEqual(["my a", "my b", "my new", "new b", "other a"]);
  expect(readFileSync(at("swap/a.txt"), "utf8")).toBe("other a");
  const sizes = Object.entries(await servedIn(member, spaceId)).flatMap(([path, size]) =>
    path.startsWith("swap/") && size > 0 ? size : [],
  );
  // In order "my a", "my b", "new b", "my new" and "other a": the edits that were set aside have
  // gone up too. Folders, at -1, are left out above.
  expect(sizes.toSorted((one, other) => one - other)).toEqual([4, 4, 5, 6, 7]);
});

// Has to stay the last test, since it ends the member that all the others share.
test("with a new store files that a member may only read are known again, and follow colleagues", async () => {
  const { control, colleague, vid, standins, tables, MissionManager: missions } = member;
  const closed = await control.addSpace(colleague, "只读");
  const plans = await control.addFile(colleague, closed, "plans", { kind: 1 });
  const ids = [
    await control.putFile(colleague, closed, "top.txt", Buffer.from("old")),
    await control.putFile(colleague, closed, "deep.txt", Buffer.from("old"), { folderId: plans }),
  ];
  await control.shareSpace(colleague, closed, vid, 1);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await hear(closed);
  await missions.download(await tables.files.getFileItemByRemoteFileIds(ids), "Client");
  await settle(member);
  // The store must be let go before its files are deleted and another member opens the same
  // profile.
  await member.end();

  const profile = dirname(dirname(member.folder));
  // Only the store goes, with any files SQLite keeps beside it under the same beginning; the
  // downloaded files stay, and the new member has to match them with the service's.
  for (const name of readdirSync(profile)) if (name.startsWith("member.sqlite")) rmSync(join(profile, name));
  const next = await openMemberAt(profile, standins, shortTimes);
  onTestFinished(() => next.close());
  await next.RoomManager.getRoomListExceptTrashRoom({}, false);
  await next.drive.start();
  await settle(next);
  for (const id of ids) await control.putVersion(colleague, id, Buffer.from("newer"));
  await next.FileListFetcher.listFilesInDir(next.corpId, closed, closed, false, true, 0, 0, false);
  await settle(next);
  const place = join(member.folder, "只读");
  // Files that were not recognised would be taken for the member's own and show up as "(own)"
  // copies, or would stay at "old".
  expect([textsIn(place), textsIn(join(place, "plans"))]).toEqual([[["top.txt", "newer"]], [["deep.txt", "newer"]]]);
  expect(next.boxes).toEqual([]);
});
