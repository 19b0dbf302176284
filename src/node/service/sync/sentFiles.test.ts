import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { disk } from "@/node/model/logic_model/disk";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";
import { NewEntries } from "@/node/service/sync/NewEntries";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { startStandins, type Standins } from "../../../../standins";

const { kNewCreateFile, kNewUploadResult } = Vorlix_FileCreateFunc;
const patience = { timeout: 50_000 };

/**
 * One profile serves every member opened here, so one that is opened again finds what the last one
 * had stored.
 */
const profile = mkdtempSync(join(tmpdir(), "nb-sent-"));
let standins: Standins;
/**
 * Replaced by openAgain. Helpers read it when they are called, whereas names a test has taken out
 * of it still belong to the earlier member.
 */
let member: TestMember;
beforeAll(async () => {
  standins = await startStandins({ profile });
  member = await openMemberAt(profile, standins, shortTimes);
});
afterEach(() => {
  vi.restoreAllMocks(); // a store that fails for good would hold up all tests that follow
});
afterAll(async () => {
  await member.close();
  await standins.close();
});

/**
 * Has the member fetch the space's list, which is how these tests let it learn at a chosen moment
 * what the colleague did.
 */
const hear = (spaceId: string): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);

function takeDriveAway(forMs: number): void {
  const root = dirname(member.folder);
  renameSync(root, `${root}-away`);
  // The function returns while the folder is still away, so the answer to the upload arrives in
  // that time.
  setTimeout(() => {
    // The path must be free before the real folder can return. The rename puts the other folder in
    // the place of the empty one that mkdtempSync has just made.
    if (existsSync(root)) renameSync(root, mkdtempSync(`${root}-between-`)); // the program has begun another one
    renameSync(`${root}-away`, root);
  }, forMs);
}

/** Each comes when the server has made the file, and before anybody here knows. */
const mishaps: ReadonlyArray<{
  readonly name: string;
  /**
   * The test then waits 2500 ms instead of 1000 before it looks.
   */
  readonly isLong?: boolean;
  /**
   * The test then waits for the sign-out, closes the member and opens it again from the same
   * profile.
   */
  readonly endsProgram?: boolean;
  readonly happen: (spaceId: string) => Promise<void>;
}> = [
  {
    name: "the program ends",
    endsProgram: true,
    async happen(spaceId) {
      await hear(spaceId);
      await delay(500);
      // Not awaited, so that the answer fails while the member is still leaving.
      void member.signIn.leave();
      throw new Error("nobody hears the answer any more");
    },
  },
  {
    name: "the disk is full",
    async happen(spaceId) {
      // Fails on every call until it is restored after 700 ms. The list asked for after 100 ms
      // therefore falls into the time in which nothing can be noted, as does the answer itself.
      const noting = vi.spyOn(member.tables.files, "fastUpdateFileInfo").mockRejectedValue(new Error("no room"));
      setTimeout(() => void hear(spaceId), 100);
      setTimeout(() => noting.mockRestore(), 700);
    },
  },
  { name: "the drive folder is away for a moment", happen: async () => takeDriveAway(300) },
  {
    name: "another drive folder takes the place of this one for a while",
    isLong: true,
    // Grows with watchCheckMs, while the wait in the test is fixed at 2500 ms; whoever raises the
    // one should look at the other.
    happen: async () => takeDriveAway(4 * shortTimes.watchCheckMs),
  },
];

let spaceCount = 0;

/** A folder that the member keeps on this machine, in a space of its own, also when a test is tried again. */
async function keepFolder(purpose: string, first?: string) {
  const { control, colleague } = member;
  const name = `${purpose} ${++spaceCount}`;
  const spaceId = await control.addSpace(colleague, name);
  const folderId = await control.addFile(colleague, spaceId, "docs", { kind: 1 });
  // Gives back the id of the file, by which a test can later add a version to it, rename it or
  // move it.
  const put = (text: string) => control.putFile(colleague, spaceId, "plan.txt", Buffer.from(text), { folderId });
  const earlierId = first === undefined ? "" : await put(first);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await hear(spaceId);
  await member.drive.start();
  // The folder's row, and with it the local_id, is there only once the list has been heard, hence
  // the order of these steps.
  await member.MissionManager.downloadDir((await member.tables.files.getFileItemByRemoteFileId(folderId))!.local_id!);
  await settle(member);
  const folder = join(member.folder, name, "docs");
  mkdirSync(folder, { recursive: true });
  return { spaceId, folder, put, earlierId };
}

function textsIn(folder: string): Record<string, string> {
  // The marker is the program's own and would otherwise turn up in every comparison.
  const names = readdirSync(folder).filter((entry) => entry !== ".Nimbra");
  return Object.fromEntries(names.map((entry) => [entry, readFileSync(join(folder, entry), "utf8")]));
}

async function openAgain(): Promise<void> {
  // The earlier member must be closed by now, since both use the same profile.
  member = await openMemberAt(profile, standins, shortTimes);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await member.drive.start();
}

async function expectBothOnce(spaceId: string, folder: string): Promise<void> {
  await hear(spaceId);
  await settle(member);
  // Sizes tell whose file it is: "theirs" has 6 bytes and "mine" has 4. The colleague's keeps the
  // name, and a further copy under any name would fail the comparison.
  await expect.poll(() => servedIn(member, spaceId), patience).toEqual({ docs: -1, "docs/plan.txt": 6, "docs/plan (2).txt": 4 });
  await expect.poll(() => textsIn(folder), patience).toEqual({ "plan.txt": "theirs", "plan (2).txt": "mine" });
}

/**
 * Two kinds times four mishaps make eight cases.
 */
const sent = ["new file", "edit"].flatMap((kind) => mishaps.map((mishap) => ({ ...mishap, kind })));

test.each(sent)(
  "a colleague was quicker than a member's $kind, and both are there once when $name",
  async ({ kind, name, isLong, endsProgram, happen }) => {
    const { control, colleague } = member;
    const { spaceId, folder, put, earlierId } = await keepFolder(`${kind} ${name}`, kind === "edit" ? "first" : undefined);
    let wasAsked = false;
    // Resolves when the mishap begins, not when it is over.
    const happened = new Promise<void>((done) => {
      member.beforeAnswer = async ({ func, store_id: storeId }) => {
        if (func === kNewCreateFile) {
          // Only the first request lets the colleague in. Without this, a repeated one would add
          // "theirs" a second time.
          if (wasAsked) return;
          wasAsked = true;
          // For an edit the colleague adds a version to the file that both have; for a new file,
          // the lines below put another one of the same name on the server.
          if (earlierId !== "") return control.putVersion(colleague, earlierId, Buffer.from("theirs"));
          await put("theirs");
          await hear(spaceId);
          // While the member's file holds "plan.txt", the colleague's is brought down beside it
          // under this name.
          await vi.waitFor(() => readFileSync(join(folder, "plan(1).txt")), patience); // until the member's has its name
        }
        // A result without a store_id is let through and leaves the hook set for a later one.
        if (func !== kNewUploadResult || !storeId) return;
        // Taken off before the mishap, so that it strikes once and whatever is sent again
        // afterwards gets its answer undisturbed.
        member.beforeAnswer = async () => {};
        done();
        await happen(spaceId);
      };
    });
    writeFileSync(join(folder, "plan.txt"), "mine");
    await happened;
    // Leaves time for the timers of the mishap: the store works again after 700 ms and the folder
    // is back after 300, both within 1000.
    await delay(isLong ? 2500 : 1000);
    if (endsProgram) {
      // The rejection makes waitFor try again; it ends once the signal is aborted.
      await vi.waitFor(() => member.signIn.signal.aborted || Promise.reject(new Error("still signed in")), patience);
      await member.close();
      await openAgain();
    }
    await expectBothOnce(spaceId, folder);
  },
);

test("a colleague's file that comes in the moment in which a member's of that name is to go up does not go up in its stead", async () => {
  const { spaceId, folder, put } = await keepFolder("same moment");
  // Stands in for the first judgement only, and holds it up until the colleague's file is on the
  // disk. Returning true then lets the member's file go up.
  const filter = vi.spyOn(DriveFileFilter, "filter").mockImplementationOnce(async () => {
    await put("theirs");
    await hear(spaceId);
    // With the marker and the member's own "plan.txt" there, a third entry must be the
    // colleague's.
    await vi.waitFor(() => expect(readdirSync(folder).length).toBeGreaterThan(2), patience);
    return true;
  });
  writeFileSync(join(folder, "plan.txt"), "mine");
  await vi.waitFor(() => expect(filter).toHaveBeenCalled(), patience);
  await expectBothOnce(spaceId, folder);
});

test("a new file whose upload had not begun when the program ended goes up, though a colleague's has its name", async () => {
  const { spaceId, folder, put } = await keepFolder("not begun");
  // The upload gets as far as being asked for, but nothing is sent.
  const start = vi.spyOn(member.MissionManager, "start").mockImplementation(async () => {});
  await put("theirs");
  await hear(spaceId);
  writeFileSync(join(folder, "plan.txt"), "mine");
  await vi.waitFor(() => expect(start).toHaveBeenCalledWith(expect.anything(), "DriveIndexer"), patience);
  await member.drive.stop();
  // Restored while the drive is stopped, so that its next start finds the upload still waiting and
  // can really begin it.
  start.mockRestore();
  await member.drive.start();
  await expectBothOnce(spaceId, folder);
});

test("what was saved where the member may only read, just before the program was killed, is told of once by the next starts", async () => {
  const { control, colleague, vid, folder } = member;
  const spaceId = await control.addSpace(colleague, "read only");
  await control.shareSpace(colleague, spaceId, vid, 1);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await member.drive.start();
  await settle(member);
  const told: unknown[] = [];
  // The last round saves nothing and shows that a further start has nothing left to tell.
  for (const name of ["mine.txt", "other.txt", undefined]) {
    await member.close();
    // Written between close and openAgain, so only the next start can come upon it.
    if (name) writeFileSync(join(folder, "read only", name), "mine");
    await openAgain();
    await settle(member);
    // The boxes are those of the member just opened, so one entry holds what that start alone has
    // told.
    told.push(member.boxes.map(({ values }) => values));
  }
  expect(told).toEqual([[{ x: "read only/mine.txt" }], [{ x: "read only/other.txt" }], []]);
});

test("a file that takes the place of a new one before that goes up is not sent again", async () => {
  const { spaceId, folder } = await keepFolder("another in its place", "first");
  const [plan, next] = [join(folder, "plan.txt"), join(folder, "next.txt")];
  // During the first judgement "next.txt" becomes "new.txt", and the old "plan.txt" takes its
  // name. The path being judged now leads to a file that the server already has.
  const judging = vi.spyOn(NewEntries.prototype, "mayTry").mockImplementationOnce(async () => {
    renameSync(next, join(folder, "new.txt"));
    renameSync(plan, next);
    return true;
  });
  writeFileSync(next, "new");
  await vi.waitFor(() => expect(judging).toHaveBeenCalled(), patience);
  await settle(member);
  // "docs/next.txt" with 5 bytes is the old "first", merely moved, and "docs/new.txt" with 3 is
  // the new one. Had the path been trusted, "first" would be there twice.
  expect(await servedIn(member, spaceId)).toEqual({ docs: -1, "docs/next.txt": 5, "docs/new.txt": 3 });
});

/** When the store, which had no room, notes the upload's end after all. `note` lets it do so. */
const moments: ReadonlyArray<{
  readonly kind: string;
  readonly when: string;
  readonly wait: (note: () => void, spaceId: string, folder: string) => Promise<void>;
}> = [
  { kind: "new file", when: "after it", wait: async (note) => note() },
  { kind: "edit", when: "after it", wait: async (note) => note() },
  {
    kind: "new file",
    when: "while that gets its place",
    async wait(note, _spaceId, folder) {
      const { taken } = member.local.disk;
      // Taken before the spy replaces it, and bound because it is called below without its object.
      const give = taken.give.bind(taken);
      const giving = vi.spyOn(taken, "give").mockImplementationOnce(async (...files) => {
        // The store works again only now, in the middle of giving the place. The same upload is
        // started once more and has a second to run before the real call goes on.
        note();
        const [upload] = await member.tables.files.getUploadsFrom(folder);
        void member.MissionManager.start(upload!.local_id!);
        await delay(1000);
        return give(...files);
      });
      await vi.waitFor(() => expect(giving).toHaveBeenCalled(), patience);
    },
  },
  {
    kind: "new file",
    when: "while copies go where they belong",
    async wait(note, spaceId, folder) {
      const { copies, tree } = member.local;
      // Waits for the colleague's copy to lie beside the member's file, so that there is a copy to
      // be placed.
      await vi.waitFor(() => readFileSync(join(folder, "plan(1).txt")), patience);
      const place = copies.place.bind(copies);
      const placing = vi.spyOn(copies, "place").mockImplementationOnce(async (...file) => {
        // Lets the tree catch up with the space first, so the real call comes when things may
        // already have been moved.
        await tree.follow({ spaceId });
        return place(...file);
      });
      note();
      await vi.waitFor(() => expect(placing).toHaveBeenCalled(), patience);
    },
  },
];

test.each(moments)(
  "a colleague's version of a member's $kind comes, and nothing beside it, when the upload's end could be noted only $when",
  async ({ kind, when, wait }) => {
    const { control, colleague, tables } = member;
    const { spaceId, folder } = await keepFolder(`${kind} noted ${when}`, kind === "edit" ? "first" : undefined);
    const noting = vi.spyOn(tables.files, "fastUpdateFileInfo").mockRejectedValue(new Error("no room"));
    writeFileSync(join(folder, "plan.txt"), "mine");
    // The first failed call shows that the upload has come as far as being noted, so the server
    // has the file.
    await vi.waitFor(() => expect(noting).toHaveBeenCalled(), patience);
    const { id } = (await control.filesOf(colleague, spaceId)).find((entry) => entry.name === "plan.txt")!;
    await control.putVersion(colleague, id, Buffer.from("theirs"));
    await hear(spaceId);
    // The store is still failing when the list has been heard; the moment under test decides when
    // that stops.
    await wait(() => noting.mockRestore(), spaceId, folder);
    await settle(member);
    expect(readFileSync(join(folder, "plan.txt"), "utf8")).toBe("theirs");
    // One file of 6 bytes: the member's text has become the earlier version, not a file beside it.
    expect(await servedIn(member, spaceId)).toEqual({ docs: -1, "docs/plan.txt": 6 });
  },
);

test.each([
  { kind: "new file", first: undefined, act: "name", texts: { "other.txt": "mine" } },
  { kind: "edit", first: "first", act: "version", texts: { "plan.txt": "theirs" } },
  { kind: "edit", first: "first", act: "name and version", texts: { "other.txt": "theirs" } },
  { kind: "edit that comes too late", first: "first", act: "name", texts: { "other.txt": "newer", "plan (2).txt": "mine" } },
])("a list tells of a colleague's $act before the answer to a member's $kind is there, and is believed", async (race) => {
  const { control, colleague } = member;
  const { spaceId, folder, earlierId } = await keepFolder(`${race.act} before the answer`, race.first);
  member.beforeAnswer = async ({ func }) => {
    // Put in before the request is answered, so the member's edit is based on a version that is no
    // longer the latest.
    if (func === kNewCreateFile && race.kind.endsWith("late"))
      await control.putVersion(colleague, earlierId, Buffer.from("newer"));
    if (func !== kNewUploadResult) return;
    member.beforeAnswer = async () => {};
    const { id } = (await control.filesOf(colleague, spaceId)).find((entry) => entry.name === "plan.txt")!;
    if (race.act.includes("name")) await control.renameFile(colleague, id, "other.txt");
    if (race.act.includes("version")) await control.putVersion(colleague, id, Buffer.from("theirs"));
    // Heard within the hook, so the list reaches the member while the answer is still held back.
    await hear(spaceId);
  };
  writeFileSync(join(folder, "plan.txt"), "mine");
  await settle(member);
  expect(textsIn(folder)).toEqual(race.texts);
});

test("an edit stays here when the server's answer to it gives the change no number", async () => {
  const { spaceId, folder } = await keepFolder("no number", "first");
  // Kept from before the spy, which would otherwise call itself.
  const { filecreate } = disk;
  vi.spyOn(disk, "filecreate").mockImplementation(async (...asked) => {
    const reply = await filecreate(...asked);
    // A reply without new_file_2 passes unchanged, as Object.assign skips undefined.
    return Object.assign(reply, reply.new_file_2 && { new_file_2: Object.assign(reply.new_file_2, { seq_id: "0" }) });
  });
  writeFileSync(join(folder, "plan.txt"), "mine");
  await settle(member);
  expect(textsIn(folder)).toEqual({ "plan.txt": "mine" });
  expect(await servedIn(member, spaceId)).toEqual({ docs: -1, "docs/plan.txt": 4 });
});

test("a colleague's file that has left the folder is not taken for the member's, whose edit became a file while the answer was lost", async () => {
  const { control, colleague } = member;
  const { spaceId, folder, earlierId } = await keepFolder("left the folder", "first");
  member.beforeAnswer = async ({ func }) => {
    if (func === kNewCreateFile) await control.putVersion(colleague, earlierId, Buffer.from("theirs"));
    if (func !== kNewUploadResult) return;
    member.beforeAnswer = async () => {};
    // Out of "docs" and up into the space itself, so that the folder holds only the file made from
    // the member's edit.
    await control.moveFile(colleague, earlierId, spaceId);
    throw new Error("the answer is lost");
  };
  writeFileSync(join(folder, "plan.txt"), "mine");
  await settle(member);
  // Only this list can tell the member of the move, since the answer was lost; the second settle
  // lets it take effect.
  await hear(spaceId);
  await settle(member);
  expect(textsIn(folder)).toEqual({ "plan (2).txt": "mine" });
  expect(readFileSync(join(dirname(folder), "plan.txt"), "utf8")).toBe("theirs");
});

test("a colleague's version of a member's new file comes, though that was moved before the upload's end was noted", async () => {
  const { control, colleague, drive, local } = member;
  const { spaceId, folder } = await keepFolder("moved at once");
  // Fails until restored, so the server has the file while the steps here remain unfinished.
  const placing = vi.spyOn(local.copies, "place").mockRejectedValue(new Error("the program ends"));
  writeFileSync(join(folder, "plan.txt"), "mine");
  await vi.waitFor(() => expect(placing).toHaveBeenCalled(), patience);
  await drive.stop();
  placing.mockRestore();
  // Renamed while the drive is stopped, so that the next start finds the uploaded file's name
  // empty and an unknown name beside it.
  renameSync(join(folder, "plan.txt"), join(folder, "moved.txt"));
  const { id } = (await control.filesOf(colleague, spaceId)).find((entry) => entry.name === "plan.txt")!;
  await control.putVersion(colleague, id, Buffer.from("theirs"));
  await drive.start();
  await settle(member);
  expect(readFileSync(join(folder, "plan.txt"), "utf8")).toBe("theirs");
  // The colleague's version comes down under the old name, and the moved text goes up as a file of
  // its own.
  expect(await servedIn(member, spaceId)).toEqual({ docs: -1, "docs/plan.txt": 6, "docs/moved.txt": 4 });
});

test("a file that a colleague has saved under another name while the member's edit went up gets that name here", async () => {
  const { control, colleague } = member;
  const { spaceId, folder, earlierId } = await keepFolder("conflict renamed", "first");
  member.beforeAnswer = async ({ func }) => {
    if (func !== kNewCreateFile) return;
    member.beforeAnswer = async () => {};
    // The version makes the member's edit a conflict, and the rename then frees "plan.txt" for it.
    await control.putVersion(colleague, earlierId, Buffer.from("theirs"));
    await control.renameFile(colleague, earlierId, "other.txt");
  };
  writeFileSync(join(folder, "plan.txt"), "mine");
  await settle(member);
  await hear(spaceId);
  await settle(member);
  // The member's text keeps the name under which it was saved, as the colleague's file no longer
  // claims it.
  expect(["plan.txt", "other.txt"].map((name) => readFileSync(join(folder, name), "utf8"))).toEqual(["mine", "theirs"]);
});

test("an edit that became a file beside a colleague's version is there once, though it was moved before that was noted", async () => {
  const { control, colleague } = member;
  const { spaceId, folder, earlierId } = await keepFolder("conflict moved at once", "first");
  member.beforeAnswer = async ({ func }) => {
    if (func !== kNewCreateFile) return;
    member.beforeAnswer = async () => {};
    await control.putVersion(colleague, earlierId, Buffer.from("theirs"));
  };
  // Signs the member out at the very step that would note the new file, leaving that undone for
  // the next start.
  const placing = vi.spyOn(member.local.copies, "place").mockImplementation(async () => {
    void member.signIn.leave();
    throw new Error("the program ends");
  });
  writeFileSync(join(folder, "plan.txt"), "mine");
  await vi.waitFor(() => expect(placing).toHaveBeenCalled(), patience);
  await member.close();
  // Only after close, so that the earlier member does not see the rename.
  renameSync(join(folder, "plan.txt"), join(folder, "moved.txt"));
  await openAgain();
  await settle(member);
  await hear(spaceId);
  await settle(member);
  expect(readFileSync(join(folder, "plan.txt"), "utf8")).toBe("theirs");
  // The edit is there once, under its new name; a "docs/plan (2).txt" left over from the conflict
  // would fail this.
  expect(await servedIn(member, spaceId)).toEqual({ docs: -1, "docs/plan.txt": 6, "docs/moved.txt": 4 });
});
