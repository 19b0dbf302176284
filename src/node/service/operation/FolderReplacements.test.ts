import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { MSG_OPERATION, OPERATION_STATUS } from "@/common/constants/transfers";
import type { Moment, OperationRecord } from "@/common/contract/fileOperationManager";
import type { MessageBox } from "@/common/contract/mainService";
import { Vldiskfilecomm_EntryType, Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { startStandins, type Standins } from "../../../../standins";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
const { SUCCESS, FAIL } = OPERATION_STATUS;
const patience = { interval: 50 };
const profile = mkdtempSync(join(tmpdir(), "nb-replacing-"));
const source = join(profile, "资料");
let standins: Standins;
let member: TestMember;

beforeAll(async () => {
  standins = await startStandins({ profile });
  member = await openMemberAt(profile, standins);
  mkdirSync(join(source, "深"), { recursive: true });
  // Both spellings of a.txt need a disk that tells letter case apart. The server numbers one of
  // them, hence `a (2).txt` in `contentOf`; Thumbs.db is missing there because the walk leaves it
  // out.
  for (const name of ["a.txt", "A.txt", "深/b.txt", "Thumbs.db"]) writeFileSync(join(source, name), `new ${name}`);
});
afterEach(async () => {
  await member.control.behave();
  // The source is shared, and a leftover late.txt would break the exact lists that later tests
  // expect.
  rmSync(join(source, "late.txt"), { force: true });
});
afterAll(async () => {
  await member.close();
  await standins.close();
});

/** A space with a folder "资料" that is to be replaced. */
async function openSpace() {
  const spaceId = await member.control.addSpace(member.vid, "共享");
  const oldId = await member.control.addFile(member.vid, spaceId, "资料", { kind });
  await member.control.putFile(member.vid, spaceId, "old.txt", Buffer.from("old"), { folderId: oldId });
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await member.lists.request.fetch(spaceId, spaceId);
  // Drops what was told during the set-up, so that `card` finds only records of this test.
  member.signIn.told.splice(0);
  const ask = (): Promise<Moment> => member.FileOperationManager.getMoment(spaceId, spaceId);
  return {
    ask,
    /** All that was made above is older. */
    begin: async (asked?: Moment) => {
      // A moment one minute ahead keeps the set-up from counting as a colleague's work. If 200 ms
      // pass before `begin` reckons, it gets ceil(-59.8) = -59 and so compares with `ctime` + 58,
      // later than any file made above.
      const moment = asked ?? { ...(await ask()), atMs: Date.now() + 60_000 };
      await member.FileOperationManager.replaceFolder(oldId, source, spaceId, spaceId, "Client", moment);
    },
    /** "folder/file" in small letters, but for folders that hold something. */
    paths: async (): Promise<readonly string[]> => {
      const entries = await member.control.filesOf(member.vid, spaceId);
      const byId = new Map(entries.map((entry) => [entry.id, entry]));
      // Climbs until the parent is not among the entries, which is the top of the space.
      const pathOf = (id: string): string => {
        const { name, parentId } = byId.get(id)!;
        return byId.has(parentId) ? join(pathOf(parentId), name) : name;
      };
      // An empty folder is nobody's parent, so it is listed as a path itself and a stray one would
      // fail the exact comparisons.
      const holding = new Set(entries.map(({ parentId }) => parentId));
      return entries.flatMap(({ id }) => (holding.has(id) ? [] : pathOf(id).toLowerCase())).sort();
    },
    /** A colleague's. */
    putLater: () => member.control.putFile(member.vid, spaceId, "later.txt", Buffer.from("later"), { folderId: oldId }),
    /** A folder with a file, as old as all else. Answers how a colleague moves it into the old one. */
    prepareMove: async () => {
      const id = await member.control.addFile(member.vid, spaceId, "别处", { kind });
      await member.control.putFile(member.vid, spaceId, "moved.txt", Buffer.from("moved"), { folderId: id });
      // The member must know these entries before `ask` is called, so that only the move has a
      // higher change number.
      await member.lists.request.fetch(spaceId, spaceId);
      return () => member.control.moveFile(member.vid, id, spaceId, oldId);
    },
  };
}
/**
 * Already in the order that `paths` sorts into, as a space comes before a dot.
 */
const contentOf = (folder: string): readonly string[] => [`${folder}/a (2).txt`, `${folder}/a.txt`, `${folder}/深/b.txt`];
const card = (): OperationRecord | undefined =>
  member.signIn.told.flatMap((one) => (one.type === MSG_OPERATION.UPDATE ? [one.data as OperationRecord] : [])).at(-1);
/**
 * Looks at the latest record only. While there is none, `card()` is undefined, the expectation
 * throws and `waitFor` tries again.
 */
const ended = (status: number) => vi.waitFor(() => expect(card()).toMatchObject({ fileStatus: status }), patience);
/**
 * Takes the boxes out as it reads them: a second call gives an empty list, and no box is left for
 * the next test.
 */
const boxNames = () => (member.boxes as MessageBox[]).splice(0).map(({ values }) => (values as { readonly x: string }).x);

/** The folder within the new one can't be made at first. */
const holdUp = (): Promise<void> =>
  member.control.misbehave({
    peer: "drive",
    name: "disk/filecreate",
    func: Vorlix_FileCreateFunc.kNewCreateDir,
    nth: 2,
    times: 1,
    misdeed: { kind: "ret", ret: -9003 },
  });
const manage = { peer: "drive", name: "disk/newfilemgr" } as const;

test("the old folder stays as it is until all of the new one is there, also when that takes a second try", async () => {
  const { begin, paths } = await openSpace();
  await holdUp();
  await begin();
  await ended(FAIL);
  expect(await paths()).toContain("资料/old.txt");
  await member.FileOperationManager.retry(card()!.id);
  await ended(SUCCESS);
  await expect.poll(paths, patience).toEqual(contentOf("资料"));
  expect(boxNames()).toEqual([]);
});

// The three cases stop the exchange at different steps. A refused deletion throws and ends in the
// catch of `inTurn`, a colleague's file is found by `hasChangedSince`, and late.txt makes
// `isAllThere` answer false before anything is marked whole.
test.each([
  {
    name: "the server does not let the old one go",
    spoil: () => member.control.misbehave({ ...manage, func: Func.kFileDelete, misdeed: { kind: "ret", ret: -28010 } }),
  },
  {
    name: "a colleague has worked in the old one since",
    // Times are whole seconds and must be strictly later: with a folder made at 100, a file of the
    // same second has 100 > 100 and is not seen. After 1.1 seconds it has at least 101.
    spoil: async ({ putLater }: { readonly putLater: () => Promise<unknown> }) => (await delay(1_100), await putLater()),
  },
  { name: "something new has come to the folder here since", spoil: () => writeFileSync(join(source, "late.txt"), "late") },
])("both folders stay, and the member hears of it, when $name", async ({ spoil }) => {
  const space = await openSpace();
  await holdUp();
  await space.begin();
  await ended(FAIL);
  await spoil(space);
  await member.FileOperationManager.retry(card()!.id);
  await expect.poll(boxNames, patience).toEqual(["资料 (2)"]);
  expect(await space.paths()).toEqual(expect.arrayContaining(["资料/old.txt", ...contentOf("资料 (2)")]));
});

test("what a colleague adds while the member is asked keeps the old folder", async () => {
  const { ask, begin, paths, putLater } = await openSpace();
  await putLater();
  // Asked a second ago: with 1,050 ms gone, ceil(1.05) = 2 and one more is taken off, so all since
  // `ctime` - 3 counts as new, later.txt included.
  await begin({ ...(await ask()), atMs: Date.now() - 1_000 });
  // No polling is needed, as `begin` checks for changes and shows the box before the upload goes
  // on.
  expect(boxNames()).toEqual(["资料 (2)"]);
  await expect.poll(paths, patience).toEqual(["资料/later.txt", "资料/old.txt", ...contentOf("资料 (2)")].sort());
});

test.each(["while the member is asked", "during the upload"])(
  "what a colleague moves into the old folder %s keeps it",
  async (when) => {
    const { ask, begin, paths, prepareMove } = await openSpace();
    const move = await prepareMove();
    // Taken before the move, so its `change` is lower than the number the move gets. The time lies
    // ahead, which leaves that number as the only sign of the move when `begin` checks.
    const asked = { ...(await ask()), atMs: Date.now() + 60_000 };
    if (when === "during the upload") {
      await holdUp();
      // The check in `begin` finds nothing yet; the one in `exchange` must find the move, with the
      // `knownChange` kept in the store.
      await begin(asked);
      await ended(FAIL);
      await move();
      await member.FileOperationManager.retry(card()!.id);
    } else {
      await move();
      await begin(asked);
    }
    await expect.poll(boxNames, patience).toEqual(["资料 (2)"]);
    expect(await paths()).toContain("资料/别处/moved.txt");
  },
);

test("who closes the card of a failed replacement learns where the new content is", async () => {
  const { begin, paths } = await openSpace();
  await holdUp();
  await begin();
  await ended(FAIL);
  // The record must end in `keepBoth`, which shows the box, and not in `giveUp`, which drops it
  // silently.
  await member.FileOperationManager.remove(card()!.id);
  await expect.poll(boxNames, patience).toEqual(["资料 (2)"]);
  expect(await paths()).toContain("资料/old.txt");
});

/**
 * The same profile carries the store over. Misdeeds are lifted before the new member opens, and
 * missions are set up before the cards that follow them are restored. Helpers from `openSpace`
 * read `member` when called, so they work with the new one too.
 */
async function startAgain(): Promise<void> {
  await member.end();
  await member.control.behave();
  member = await openMemberAt(profile, standins);
  await member.MissionManager.setupMissions();
  await member.FileOperationManager.restore();
}

test("when the program ends before all is there, the old folder stays until a retry has brought the rest", async () => {
  const { begin, paths } = await openSpace();
  // Uploads get no answer, so the program ends with the replacement begun but not whole.
  await member.control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "silence" } });
  await begin();
  await startAgain();
  expect(await paths()).toContain("资料/old.txt");
  const [task] = await member.FileOperationManager.getTasks();
  await member.FileOperationManager.retry(task!.id);
  await expect.poll(paths, patience).toEqual(contentOf("资料"));
  expect(boxNames()).toEqual([]);
});

test("when the program ends before the new folder has its name, the next start gives it", async () => {
  const { begin, paths } = await openSpace();
  await member.control.misbehave({ ...manage, func: Func.kFileRename, misdeed: { kind: "silence" } });
  await begin();
  // Only the new content is left, under its numbered name: the old folder was deleted before the
  // rename that gets no answer.
  await expect.poll(paths, patience).toEqual(contentOf("资料 (2)"));
  await startAgain();
  // The record is marked whole, so `exchange` runs again. It finds no old folder in that place,
  // skips the deletion and only renames.
  expect(await paths()).toEqual(contentOf("资料"));
  expect(boxNames()).toEqual([]);
});
