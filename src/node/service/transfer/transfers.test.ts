/*
 * Runs uploads, downloads, saved copies and whole-folder downloads through the mission manager
 * against controllable test servers, then compares the bytes, rows and names left on both sides.
 * One member, one colleague and one space serve all the tests, so file names must keep apart what
 * each test counts. Typically a test puts a file on the server or a placeholder row in the tables,
 * makes a server misbehave, expects the transfer to fail, and starts the same mission again.
 * Listeners are set before a mission starts, since an event fired earlier would be missed. Sync
 * type 1 sends a file up, 0 brings one down.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";
import type { Misdeed } from "../../../../standins/faults";

const folder = mkdtempSync(join(tmpdir(), "nb-transfers-"));
let member: TestMember;
let spaceId: string;

// The space belongs to the colleague, who can thus change files behind the member's back. The room
// list is asked for here because newUpload looks the space up in the local rooms table before it
// can build a row.
beforeAll(async () => {
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.colleague, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(() => member.close());

// Misdeeds set without a times count last until behave is called, so a test that fails halfway
// must not leave them to the next one. A beforeAnswer hook is not reset here; the tests that set
// one put it back themselves.
afterEach(() => member.control.behave());

/**
 * Lists the space first, so that a file just put on the server has a local row, and then looks
 * that row up by its remote id. Some tests call it for the listing alone and drop the result.
 */
const rowOf = async (fileId: string): Promise<FileItem> => {
  await member.lists.request.fetch(spaceId, spaceId);
  return (await member.tables.files.getFileItemByRemoteFileId(fileId))!;
};

/** Completes when the missions have ended, and fails with the first that fails. */
function ended(ids: readonly number[]): Promise<void> {
  // The set removes duplicate ids, and completions may come in several batches and in any order.
  // An error is not matched against the set: a failure of some other mission also rejects, so
  // nothing else should be failing while a test waits here.
  const left = new Set(ids);
  return new Promise((done, fail) => {
    // Both listeners call end, which is assigned just below them. That works because the events
    // come later than the subscription.
    const undos = [
      member.MissionManager.on(MSG_MISSION.COMPLETE, (missions) => {
        for (const { fileItemId } of missions) left.delete(fileItemId);
        if (left.size === 0) end(done);
      }),
      member.MissionManager.on(MSG_MISSION.ERROR, (_mission, error) => end(() => fail(error))),
    ];
    // Unsubscribes before it settles the promise, so that missions of later tests no longer reach
    // these listeners.
    const end = (act: () => void): void => {
      for (const undo of undos) undo();
      act();
    };
  });
}

/**
 * Adds, listens, starts and waits, in that order. Rejects with the mission's own error, which lets
 * callers match its errorCode or cgiErrorCode. Called again for the same id after a failure, it
 * goes through add once more, whereas a bare start takes up the mission that is already there.
 */
async function transfer(
  ids: readonly number[],
  syncType: number,
  then: { readonly openAfterDownload?: true; readonly quickLookAfterDownload?: true } = {},
): Promise<void> {
  const added = await member.MissionManager.add(ids, { syncType, ...then }, "Client");
  // Not awaited yet: a small file could be finished before start returns, and its event would then
  // have no listener.
  const end = ended(added);
  await member.MissionManager.start(added, "Client");
  await end;
}

/** The placeholder of a local file with these bytes. */
async function newUpload(name: string, plain: Uint8Array | string, parent?: FileItem): Promise<number> {
  const { tables, signIn } = member;
  // A directory of its own for each source lets two uploads bear the same name without overwriting
  // each other.
  const path = join(mkdtempSync(join(folder, "from-")), name);
  writeFileSync(path, plain);
  const room = await tables.rooms.getRoomByRoomId(spaceId);
  const row = await new FileItemBuilder(signIn, tables).createUploadFileItem(path, room!, parent);
  // The row needs to be in the table before a mission can be added for it, as missions are
  // addressed by local id.
  await tables.files.save(row, "test");
  return row.local_id!;
}

const readRow = async (id: number): Promise<FileItem> => (await member.tables.files.getFileItemById(id))!;
const pathOf = (row: FileItem): string => member.local.disk.copyPath(row);
const namesOnServer = async (): Promise<string[]> => (await member.control.filesOf(member.vid, spaceId)).map(({ name }) => name);

test("a file goes up and comes down byte for byte", async () => {
  const plain = randomBytes(3_000_000);
  const id = await newUpload("报告.pdf", plain);
  // The source path is read before the transfer, because the test later checks that the member's
  // original is still there with its bytes, beside the copy kept at pathOf.
  const { uploadFilePath } = await readRow(id);
  await transfer([id], 1);
  const row = await readRow(id);
  expect(row).toMatchObject({ name: "报告.pdf", versionState: VersionState.Synced_UpToDate, baseStoreId: row.store_id });
  expect(await member.control.contentOf(row.file_id)).toMatchObject({ sizeBytes: plain.length });
  expect(readFileSync(uploadFilePath).equals(plain)).toBe(true);
  expect(readFileSync(pathOf(row)).equals(plain)).toBe(true);

  const theirs = randomBytes(2_000_000);
  const down = await rowOf(await member.control.putFile(member.colleague, spaceId, "theirs.bin", theirs));
  await transfer([down.local_id!], 0, { openAfterDownload: true });
  const path = pathOf(await readRow(down.local_id!));
  expect(readFileSync(path).equals(theirs)).toBe(true);
  const picture = await rowOf(await member.control.putFile(member.colleague, spaceId, "theirs.png", theirs));
  await transfer([picture.local_id!], 0, { quickLookAfterDownload: true }); // which is the page's to show
  // Two downloads have ended by now, yet just the first path is listed: the quick look must not
  // open the picture in a program.
  expect(member.opened).toEqual([path]);
});

// The numbers: 12,000,000 bytes in blocks of 1,048,560 make 12 blocks. Four are acknowledged,
// which is 4,194,240 bytes, and the fifth gets no answer. After the pause, blocks 5 to 12 are
// sent, so exactly 8 more storage requests may appear; a start from zero would show 12.
test("a transfer that was paused goes on where it stood", async () => {
  const { control, MissionManager: missions } = member;
  const plain = randomBytes(12_000_000);
  const id = await newUpload("paused.bin", plain);
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 5, misdeed: { kind: "silence" } });
  await missions.start(await missions.add(id, { syncType: 1 }));
  await vi.waitFor(async () => expect((await missions.getMissions()).at(-1)?.syncByteCount).toBe(4 * 1_048_560));
  // On a busy machine the block that gets no answer may be long on its way.
  await vi.waitFor(async () => expect((await control.requests({ peer: "storage" })).at(-1)?.answer).toBe("silence"));
  await missions.stop(id);
  await control.behave();
  // Counted after the stop and before the new start, so the silent fifth request is in this figure
  // and its repetition is among the 8.
  const before = (await control.requests({ peer: "storage" })).length;
  const end = ended([id]);
  await missions.start(id);
  await end;
  expect((await control.requests({ peer: "storage" })).length - before).toBe(8);
  const { file_id } = await readRow(id);
  expect(await control.contentOf(file_id)).toMatchObject({ sizeBytes: plain.length });
});

test("a download that several ask for again at any moment comes in the end", async () => {
  const { control, colleague, MissionManager: missions } = member;
  const plain = randomBytes(5_000);
  const names = ["wanted 1", "wanted 2"];
  const ids: number[] = [];
  for (const name of names) ids.push((await rowOf(await control.putFile(colleague, spaceId, name, plain))).local_id!);
  const ask = async (): Promise<void> => missions.start(await missions.add(ids));
  // Fifteen rounds, with 0, 4, 8 and so on up to 56 turns of the event loop between the first
  // request and the two that follow. The shifting gap lets the later ones meet the download at
  // different stages: being added, under way, being put in place or done.
  for (let turns = 0; turns < 60; turns += 4) {
    const asked = [ask()];
    for (let turn = 0; turn < turns; turn++) await nextTurn();
    asked.push(ask(), ask());
    await Promise.all(asked);
  }
  // Both conditions matter: a mission may report success while a competing start has removed or
  // rewritten the file, and a complete file may sit beside a mission stuck in another state.
  const isHere = async (id: number): Promise<void> => {
    const mission = (await missions.getMissions()).find(({ fileItemId }) => fileItemId === id);
    expect(mission?.transformSubState).toBe(TransformSubState.DownloadSuccess);
    expect(readFileSync(pathOf(await readRow(id))).equals(plain)).toBe(true);
  };
  for (const id of ids) await vi.waitFor(() => isHere(id));
});

/** Ways in which storage may fail one file for good. Where it says nothing, only its client's patience ends it. */
const misdeeds: readonly Misdeed[] = [
  { kind: "ret", ret: -89_110 },
  { kind: "status", status: 500 },
  { kind: "text", text: "<html>" },
  { kind: "cut" },
  { kind: "lost" },
  { kind: "half" },
  { kind: "runOut" },
  { kind: "page" },
  { kind: "next", offset: 0 },
  { kind: "silence" },
];
// Each of the ten misdeeds is tried in both directions, except for two pairs that make no sense,
// which gives 18 bad files. A good file goes along for each of the 20 pairs, so that bad and good
// ones alternate in the queue and compete for the same slots.
test("transfers that fail keep no others from their end, and come at a retry", async () => {
  const { control, colleague, MissionManager: missions } = member;
  const files: Array<{ readonly id: number; readonly plain: Buffer; readonly syncType: number; readonly misdeed?: Misdeed }> = [];
  const add = async (syncType: number, misdeed?: Misdeed): Promise<void> => {
    // Random content gives each file a hash of its own. The misdeed is bound to that hash, so it
    // hits this file at storage and leaves its neighbours alone.
    const plain = randomBytes(1_500_000);
    // The running count keeps names apart, since there are many good files for each direction.
    const name = `${syncType} ${misdeed?.kind ?? "good"} ${files.length}`;
    const down = async () => (await rowOf(await control.putFile(colleague, spaceId, name, plain))).local_id!;
    files.push({ id: syncType === 1 ? await newUpload(name, plain) : await down(), plain, syncType, misdeed });
    const sha = createHash("sha1").update(plain).digest("hex");
    if (misdeed) await control.misbehave({ peer: "storage", sha, misdeed });
  };
  for (const misdeed of misdeeds) {
    for (const syncType of [0, 1]) {
      // Storage has such pages only where it gives something, and such offsets only where it takes something.
      if (misdeed.kind !== (syncType === 0 ? "next" : "page")) await add(syncType, misdeed);
      await add(syncType);
    }
  }
  // Yields direction, misdeed and state together, so that a failed comparison shows which kind of
  // fault led to the wrong state.
  const statesOf = async (chosen: typeof files) => {
    const all = new Map((await missions.getMissions()).map((mission) => [mission.fileItemId, mission.transformSubState]));
    return chosen.map(({ id, syncType, misdeed }) => [syncType, misdeed?.kind, all.get(id)]);
  };
  const expected = (chosen: typeof files, down: number, up: number) =>
    chosen.map(({ syncType, misdeed }) => [syncType, misdeed?.kind, syncType === 0 ? down : up]);
  const { DownloadSuccess, DownloadFail, UploadSuccess, UploadFail } = TransformSubState;
  for (const syncType of [0, 1]) {
    const ids = files.filter((file) => file.syncType === syncType).map(({ id }) => id);
    await missions.start(await missions.add(ids, { syncType }, "Client"), "Client");
  }
  // Silent files are not part of the long wait below, as they end just when the client gives up.
  // They still hold their places while the good ones must come through.
  const silent = files.filter(({ misdeed }) => misdeed?.kind === "silence");
  const failing = files.filter((file) => file.misdeed && !silent.includes(file));
  const good = files.filter(({ misdeed }) => !misdeed);
  await vi.waitFor(async () => {
    expect(await statesOf(good)).toEqual(expected(good, DownloadSuccess, UploadSuccess));
    expect(await statesOf(failing)).toEqual(expected(failing, DownloadFail, UploadFail));
  }, 200_000);

  await control.behave();
  // The silent missions may still be waiting for an answer, so they are stopped before they are
  // started again with the failed ones.
  await missions.stop(silent.map(({ id }) => id));
  const retried = [...failing, ...silent].map(({ id }) => id);
  const end = ended(retried);
  await missions.start(retried, "Client");
  await end;
  // Goes over the good files too, which shows that the retries of the others did them no harm.
  // Local bytes and the hash on the server are both compared.
  for (const { id, plain } of files) {
    const row = await readRow(id);
    expect(readFileSync(pathOf(row)).equals(plain)).toBe(true);
    expect(await control.contentOf(row.file_id)).toMatchObject({ sha: createHash("sha1").update(plain).digest("hex") });
  }
});

test("whoever stops a download waits for no server", async () => {
  const { control, colleague, MissionManager: missions } = member;
  const id = (await rowOf(await control.putFile(colleague, spaceId, "silent", Buffer.from("1")))).local_id!;
  const asked = new Promise<void>((heard) => {
    // Tells the test that the request has arrived and then returns a promise that never settles,
    // so the server stays mute for as long as the hook is in place.
    member.beforeAnswer = () => {
      heard();
      return new Promise(() => {});
    };
  });
  await missions.start(await missions.add(id));
  await asked;
  // Comes while the first request still hangs. If adding waited for that answer, this line would
  // never return and the test would time out.
  expect(await missions.add(id)).toEqual([id]);
  member.beforeAnswer = async () => {};
});

// The order of the cases matters. Files are found by the start of their name, and the first name
// is also the start of the third: run after it, the first case would count two files.
test.each([
  { name: "the answer is lost", isLost: true, isAway: false },
  { name: "a listing is quicker", isLost: false, isAway: false },
  { name: "the answer is lost, and the server out of reach until a retry", isLost: true, isAway: true },
])("an upload makes one file and one row when $name", async ({ name, isLost, isAway }) => {
  const { control, MissionManager: missions, tables } = member;
  const id = await newUpload(`${name}.txt`, name);
  const report = { peer: "drive", name: "disk/filecreate", func: 5, times: 1 } as const;
  if (isLost) await control.misbehave({ ...report, misdeed: { kind: "lost" } });
  const list = { peer: "drive", name: "disk/newfilemgr", func: 2, times: 2 } as const;
  if (isAway) await control.misbehave({ ...list, misdeed: { kind: "status", status: 503 } });
  // Has a listing fetched while the answer to the registration is held back. The listing thus
  // meets the new file before the upload knows its remote id, which is the moment when a second
  // row could arise.
  member.beforeAnswer = async ({ func, store_id }) => {
    if (func === 5 && store_id) await member.lists.request.fetch(spaceId, spaceId);
  };
  const result = transfer([id], 1);
  if (isAway) {
    // The bytes are at storage by then; what failed is learning whether the drive took the file.
    // The retry has to find the file that is there instead of registering another.
    await expect(result).rejects.toMatchObject({ errorCode: UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED });
    const end = ended([id]);
    await missions.start(id);
    await end;
  } else await result;
  member.beforeAnswer = async () => {};
  expect((await namesOnServer()).filter((found) => found.startsWith(name))).toEqual([`${name}.txt`]);
  await member.lists.request.fetch(spaceId, spaceId, true);
  const rows = (await tables.files.listFileByParentId(spaceId)).filter((row) => row.name.startsWith(name));
  // A single row with the placeholder's local id means that the listed file was joined to that
  // row. At the top of a space, relativeIds is the file's own id and relativePath its plain name.
  expect(rows).toMatchObject([{ local_id: id, relativeIds: rows[0]?.file_id, relativePath: `${name}.txt` }]);
});

test.each([
  { name: "retried", isCancelled: false },
  { name: "cancelled and begun anew", isCancelled: true },
])("an upload that the server has taken without an answer, edited and then $name, is one file", async ({ name, isCancelled }) => {
  const { control, MissionManager: missions } = member;
  const id = await newUpload(`edited, ${name}`, "old");
  // The server registers the file but its answer is lost, and the failing listings keep the client
  // from finding out. So the upload fails although the file exists.
  await control.misbehave({ peer: "drive", name: "disk/filecreate", func: 5, times: 1, misdeed: { kind: "lost" } });
  const list = { peer: "drive", name: "disk/newfilemgr", func: 2, times: 2 } as const;
  await control.misbehave({ ...list, misdeed: { kind: "status", status: 503 } });
  await expect(transfer([id], 1)).rejects.toThrow();
  await control.behave();
  const { uploadFilePath } = await readRow(id);
  writeFileSync(`${uploadFilePath}.part`, "newer");
  // The rename puts a different file at the same path instead of changing the old one, so whatever
  // the client remembers of the source has to be checked against the path anew.
  renameSync(`${uploadFilePath}.part`, uploadFilePath); // as most programs save
  if (isCancelled) await missions.cancel(id);
  await transfer([id], 1);
  expect((await namesOnServer()).filter((found) => found.startsWith("edited"))).toEqual([`edited, ${name}`]);
  const row = await readRow(id);
  // Five bytes are "newer"; the version registered first, "old", has three.
  expect(await control.contentOf(row.file_id)).toMatchObject({ sizeBytes: 5 });
  expect(readFileSync(pathOf(row), "utf8")).toBe("newer");
  // Both cases look for names that start with "edited", so the file of the first would be counted
  // by the second.
  await control.removeFile(member.vid, row.file_id);
});

test("an edit becomes a new version; when a colleague was quicker, both files stay", async () => {
  const { control, colleague, tables } = member;
  const kept = await rowOf(await control.putFile(colleague, spaceId, "plan.txt", Buffer.from("one")));
  const id = kept.local_id!;
  await transfer([id], 0);
  const path = pathOf(await readRow(id));
  // Does by hand what noticing a local change takes: the new bytes, then the source noted for the
  // mission, then the state that marks the row as changed. All three precede the transfer, which
  // reads them.
  const edit = async (text: string): Promise<void> => {
    writeFileSync(path, text);
    await member.MissionManager.noteSources([{ fileItemId: id, filePath: path }]);
    await tables.files.updateColumns({ local_id: id, versionState: VersionState.Synced_LocalChanged }, ["versionState"]);
    await transfer([id], 1);
  };
  await edit("two");
  expect(await control.contentOf(kept.file_id)).toMatchObject({ sizeBytes: 3 });
  // The same remote id shows that the edit became a version of the file and not a file beside it.
  expect(await readRow(id)).toMatchObject({ versionState: VersionState.Synced_UpToDate, file_id: kept.file_id });

  // No listing follows, so the local row still builds on "two" when the next edit goes up, and the
  // conflict comes to light during the transfer.
  await control.putVersion(colleague, kept.file_id, Buffer.from("theirs"));
  await edit("mine!");
  const space = join(path, "..");
  await vi.waitFor(() => {
    const texts = readdirSync(space)
      .filter((name) => name.startsWith("plan"))
      .map((name) => readFileSync(join(space, name), "utf8"));
    expect(texts.toSorted((a, b) => a.localeCompare(b))).toEqual(["mine!", "theirs"]);
  }, 10_000);
  // The row that was there keeps the shared file and so ends with the colleague's text. The
  // member's text lives on under another name that also starts with "plan".
  expect(readFileSync(pathOf(await readRow(id)), "utf8")).toBe("theirs");
  expect((await namesOnServer()).filter((name) => name.startsWith("plan"))).toHaveLength(2);
});

test("an edit that could not end before a colleague's version came with another key goes up beside it", async () => {
  const { control, colleague, tables } = member;
  const kept = await rowOf(await control.putFile(colleague, spaceId, "key.txt", Buffer.from("one")));
  const id = kept.local_id!;
  await transfer([id], 0);
  const path = pathOf(await readRow(id));
  writeFileSync(path, "mine!");
  const edit = { local_id: id, uploadFilePath: path, versionState: VersionState.Synced_LocalChanged };
  await new TransferColumns(tables.files).updateColumns(edit, ["uploadFilePath", "versionState"]);
  // Without a times count, each registration is refused until behave is called, so the edit has no
  // chance to get through before the colleague's version.
  await control.misbehave({ peer: "drive", name: "disk/filecreate", func: 5, misdeed: { kind: "status", status: 503 } });
  await expect(transfer([id], 1)).rejects.toThrow();
  await control.behave();
  await control.putVersion(colleague, kept.file_id, Buffer.from("theirs"));
  // Called for its listing: the row learns of the colleague's version before the edit is tried
  // again. In the test before this one, the client had not heard of it.
  await rowOf(kept.file_id);
  await transfer([id], 1);
  expect((await namesOnServer()).filter((name) => name.startsWith("key"))).toEqual(["key.txt", "key (2).txt"]);
  // The edit now has its own file, so the old path is free for the colleague's text, which may
  // arrive after the upload has ended.
  await vi.waitFor(() => expect(readFileSync(path, "utf8")).toBe("theirs"));
});

test("an edit of a file without a key whose end nobody has heard of is no second file after a restart", async () => {
  const { control, colleague, tables } = member;
  const kept = await rowOf(await control.putFile(colleague, spaceId, "clear.txt", Buffer.from("one"), { cipher: "none" }));
  const id = kept.local_id!;
  await transfer([id], 0);
  const uploadFilePath = pathOf(await readRow(id));
  writeFileSync(uploadFilePath, "mine!");
  const edit = { local_id: id, uploadFilePath, versionState: VersionState.Synced_LocalChanged };
  await new TransferColumns(tables.files).updateColumns(edit, ["uploadFilePath", "versionState"]);
  // The edit does arrive as a version, but the lost answer and two refused listings hide this. At
  // the next attempt the server's version differs from the one the row builds on, and the client
  // must recognise it as its own instead of making a "(2)" file.
  await control.misbehave({ peer: "drive", name: "disk/filecreate", func: 5, times: 1, misdeed: { kind: "lost" } });
  const list = { peer: "drive", name: "disk/newfilemgr", func: 2, times: 2 } as const;
  await control.misbehave({ ...list, misdeed: { kind: "status", status: 503 } });
  await expect(transfer([id], 1)).rejects.toThrow();
  await control.behave();
  await transfer([id], 1); // by its row, as the next run of the program does
  expect((await namesOnServer()).filter((name) => name.startsWith("clear"))).toEqual(["clear.txt"]);
  expect(readFileSync(uploadFilePath, "utf8")).toBe("mine!");
});

test("an upload that is edited while it is paused is noted as what was sent, though its first registration is answered last", async () => {
  const { MissionManager: missions } = member;
  const id = await newUpload("paused and edited", "old content");
  const { uploadFilePath } = await readRow(id);
  // Does nothing until the first func 4 request is held back; from then on it releases that
  // request's answer.
  let answerFirst = (): void => {};
  const asked = new Promise<void>((heard) => {
    let isFirst = true;
    // The first func 4 request waits until a func 5 request comes. As the mission is stopped and
    // restarted in between, the second run has had its own func 4 answer by then, and the stale
    // one arrives last. The row must keep what belongs to "new content".
    member.beforeAnswer = async ({ func }) => {
      if (func === 5) answerFirst();
      if (func !== 4 || !isFirst) return undefined;
      isFirst = false;
      heard();
      return new Promise((done) => (answerFirst = done));
    };
  });
  await missions.start(await missions.add(id, { syncType: 1 }));
  // Makes sure that the old content has been announced before the mission is stopped and the
  // source rewritten.
  await asked;
  await missions.stop(id);
  writeFileSync(uploadFilePath, "new content");
  const end = ended([id]);
  await missions.start(id);
  await end;
  member.beforeAnswer = async () => {};
  const row = await readRow(id);
  expect(row.baseMD5).toBe(createHash("md5").update("new content").digest("hex"));
  expect(row.store_id).toBe((await member.control.contentOf(row.file_id)).storeId);
});

test("a download that comes too late for its version fails, and brings the newer one at a retry", async () => {
  const { control, colleague, MissionManager: missions } = member;
  const { local_id: id = 0, file_id } = await rowOf(await control.putFile(colleague, spaceId, "twice.txt", Buffer.from("first")));
  // Put after the row was read, so the download is asked for with what the row knows of "first".
  // The single refusal then fails the mission, and the retry must go by the newer version.
  await control.putVersion(colleague, file_id, Buffer.from("newer"));
  await control.misbehave({ peer: "drive", name: "disk/download", times: 1, misdeed: { kind: "ret", ret: -9046 } });
  await expect(transfer([id], 0)).rejects.toMatchObject({ cgiErrorCode: -9046 });
  const end = ended([id]);
  await missions.start(id);
  await end;
  expect(readFileSync(pathOf(await readRow(id)), "utf8")).toBe("newer");
});

test("a file that is not kept here is replaced by another one, and by none that was on its way before", async () => {
  const { control, colleague, FileManager: files } = member;
  const theirs = await rowOf(await control.putFile(colleague, spaceId, "offer.pdf", Buffer.from("theirs")));
  const fileItemId = theirs.local_id!;
  const replaceBy = async (size: number): Promise<void> => {
    const filePath = join(mkdtempSync(join(folder, "from-")), "Offer.pdf");
    writeFileSync(filePath, randomBytes(size));
    // Read anew for each replacement, so that it names the version the server's file has at that
    // time and not one remembered from earlier.
    const { store_id: replacedStoreId } = await readRow(fileItemId);
    await files.updateUploadMission([{ fileItemId, filePath, replacedStoreId }]);
  };
  await replaceBy(12_000_000);
  // The first replacement is sent but never registered, and so remains as unfinished work when the
  // second is chosen. The final size of 5,000,000 shows which one won.
  await control.misbehave({ peer: "drive", name: "disk/filecreate", func: 5, misdeed: { kind: "status", status: 503 } });
  await expect(transfer([fileItemId], 1)).rejects.toThrow();
  await control.behave();
  await replaceBy(5_000_000);
  await transfer([fileItemId], 1);
  expect(await control.contentOf(theirs.file_id)).toMatchObject({ sizeBytes: 5_000_000 });
  // The pattern ignores case because the local file is "Offer.pdf". The file on the server keeps
  // its own name, and no second one in either spelling may appear.
  expect((await namesOnServer()).filter((name) => /^offer/i.test(name))).toEqual(["offer.pdf"]);
});

test("on a full disk a complete file stays, and a retry puts it in its place without sending it again", async () => {
  const { control, colleague, local, MissionManager: missions } = member;
  const full = Object.assign(new Error("no space left"), { code: "ENOSPC" });
  const down = await rowOf(await control.putFile(colleague, spaceId, "large down", Buffer.from("down")));
  // The position in this list doubles as the sync type: the download is at 0 and the upload at 1,
  // and codes below follows the same order.
  const ids = [down.local_id!, await newUpload("large up", "up")];
  const place = vi.spyOn(local.copies, "place").mockRejectedValue(full);
  const codes = [DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL, UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY];
  for (const [syncType, id] of ids.entries())
    await expect(transfer([id], syncType)).rejects.toMatchObject({ errorCode: codes[syncType] });
  place.mockRestore();
  // Counts requests to storage rather than bytes. An unchanged count after the retry means that no
  // block was fetched or sent again.
  const bytesSent = async (): Promise<number> => (await control.requests({ peer: "storage" })).length;
  const before = await bytesSent();
  const end = ended(ids);
  await missions.start(ids);
  await end;
  expect(await bytesSent()).toBe(before);
  const texts = await Promise.all(ids.map(async (id) => readFileSync(pathOf(await readRow(id)), "utf8")));
  expect(texts).toEqual(["down", "up"]);
  expect((await namesOnServer()).filter((name) => name.startsWith("large"))).toHaveLength(2);
});

test("an upload whose copy never got to its place gets one at a retry", async () => {
  const { local, MissionManager: missions } = member;
  const id = await newUpload("late copy", "late");
  // Fails once and then falls back to the real method, so the retry can succeed without restoring
  // anything.
  vi.spyOn(local.disk.taken, "give").mockRejectedValueOnce(new Error("the program ends"));
  await expect(transfer([id], 1)).rejects.toMatchObject({ errorCode: UploadError.COPY_FILE_AFTER_UPLOAD });
  const end = ended([id]);
  await missions.start(id);
  await end;
  expect(readFileSync(pathOf(await readRow(id)), "utf8")).toBe("late");
});

test("nothing is left of a download whose file somebody deletes before it is in its place", async () => {
  const { control, colleague, local, MissionManager: missions, tables } = member;
  const row = await rowOf(await control.putFile(colleague, spaceId, "deleted", Buffer.from("1")));
  await missions.add(row.local_id!);
  // Deleted between add and start: the mission exists, but the row it would write to is gone by
  // the time it runs.
  await tables.files.deleteFileItem(row);
  await missions.start(row.local_id!);
  await vi.waitFor(async () => {
    expect((await missions.getMissions()).filter(({ fileItemId }) => fileItemId === row.local_id)).toEqual([]);
    // Names of unfinished parts carry the local id between hyphens, so that id 1 does not match
    // the parts of id 11.
    const parts = readdirSync(local.disk.getDownloadTempdDir()).filter((name) => name.includes(`-${row.local_id}-`));
    expect(parts).toEqual([]);
  }, 10_000);
});

test("a new file whose folder is gone fails, and keeps its place for a retry", async () => {
  const { control, colleague } = member;
  const place = await rowOf(await control.addFile(colleague, spaceId, "away", { kind: 1 }));
  const id = await newUpload("late.txt", "late", place);
  // Removed on the server after the local row was built with this folder as its parent, so the
  // client finds out when it registers the file.
  await control.removeFile(colleague, place.file_id);
  await expect(transfer([id], 1)).rejects.toMatchObject({ errorCode: UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED });
  expect(await readRow(id)).toMatchObject({ name: "late.txt" });
});

test("copies for the member replace nothing and stay in the folder that was chosen", async () => {
  const { control, colleague, MissionManager: missions } = member;
  const target = mkdtempSync(join(folder, "copies-"));
  const away = await control.addFile(colleague, spaceId, "a", { kind: 1 });
  const inner = await control.addFile(colleague, spaceId, "b", { kind: 1, folderId: away });
  const first = await rowOf(await control.putFile(colleague, spaceId, "report.pdf", Buffer.from("1"), { folderId: away }));
  await rowOf(await control.putFile(colleague, spaceId, "report.pdf", Buffer.from("2"), { folderId: inner }));
  const hostile = await rowOf(await control.putFile(colleague, spaceId, "../../evil", Buffer.from("3")));
  // Leaves "report.pdf" of folder a on this machine, so the copies draw on both sources: a local
  // file and downloads.
  await transfer([first.local_id!], 0); // one is here already, the other comes from the server
  // Occupies two of the wanted names with a file and a folder. The copies must step aside to
  // "report(1).pdf" and "a(1)".
  writeFileSync(join(target, "report.pdf"), "the member's");
  mkdirSync(join(target, "a"));
  const copies = [first.file_id, hostile.file_id, away].map((id) => missions.saveAs(id, target));
  await Promise.all(copies);
  const read = (...names: string[]): string => readFileSync(join(target, ...names), "utf8");
  await vi.waitFor(() => {
    expect(read("report(1).pdf")).toBe("1");
    expect(read("a(1)", "report.pdf")).toBe("1");
    expect(read("a(1)", "b", "report.pdf")).toBe("2");
    // The five are the two that were there, the two numbered copies and the file whose name
    // contains path steps. That last one must thus become an entry of the chosen folder itself.
    expect(readdirSync(target)).toHaveLength(5);
  }, 10_000);
  expect(read("report.pdf")).toBe("the member's");
  expect(readdirSync(folder)).not.toContain("evil");
});

test("a folder counts as kept while its lists still come, and nothing more comes once the member no longer keeps it", async () => {
  const { control, colleague, MissionManager: missions, tables } = member;
  const top = await control.addFile(colleague, spaceId, "slow", { kind: 1 });
  const below = await control.addFile(colleague, spaceId, "er", { kind: 1, folderId: top });
  const file = await control.putFile(colleague, spaceId, "late.txt", Buffer.from("late"), { folderId: below });
  await tables.rooms.staticSetPageRequest(spaceId);
  const { local_id: id = 0 } = await rowOf(top);
  const flags: number[] = [];
  // Steps in at the moment the inner folder is being listed: notes the flag of the outer folder,
  // then ends its keeping before the answer arrives. The file in that answer must not become a
  // mission.
  member.beforeAnswer = async ({ father_id: asked }) => {
    if (asked !== below) return;
    flags.push((await readRow(id)).syncFlag);
    await member.FileManager.stopSyncFileItem(id);
  };
  await missions.downloadDir(id, {}, "Client");
  member.beforeAnswer = async () => {};
  // If the inner folder were never asked for, this would be undefined and fail, so it also proves
  // that the hook ran.
  expect(flags[0]).toBe(SyncFlag.Sync);
  expect((await readRow(id)).syncFlag).toBe(SyncFlag.NotSync);
  expect((await missions.getMissions()).map(({ fileItemRemoteId }) => fileItemRemoteId)).not.toContain(file);
});

test("a folder that was never listed comes down whole", async () => {
  const { control, colleague, MissionManager: missions, tables } = member;
  const top = await control.addFile(colleague, spaceId, "deep", { kind: 1 });
  const below = await control.addFile(colleague, spaceId, "er", { kind: 1, folderId: top });
  for (const folderId of [top, below])
    for (const name of ["1.txt", "2.txt"]) await control.putFile(colleague, spaceId, name, Buffer.from(name), { folderId });
  await tables.rooms.staticSetPageRequest(spaceId);
  const row = await rowOf(top);
  await missions.downloadDir(row.local_id!, {}, "Client");
  const path = member.local.disk.localPath(await readRow(row.local_id!));
  // The deepest and last file is a sign that the lists of both levels were followed. The folder's
  // own row is checked after it, as it counts as up to date once its contents have come.
  await vi.waitFor(() => expect(readFileSync(join(path, "er", "2.txt"), "utf8")).toBe("2.txt"));
  await vi.waitFor(async () =>
    expect(await readRow(row.local_id!)).toMatchObject({ versionState: VersionState.Synced_UpToDate }),
  );
});
