/*
 * Replaces the server's data by an earlier backup while a client remembers a later state, and
 * checks that the client sends again what the server has forgotten without touching what others
 * have added since. The shared `server` and `member` are opened by the helpers and closed after
 * each test, and a client needs a running server. Data are backed up and put back only while the
 * server is stopped. Each start gives a new `control`, so tests that keep their client across a
 * restart have to ask through the newer one.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_ObjectStatus, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { ReturnedServer } from "@/node/service/filelist/ReturnedServer";
import { HttpError } from "@/node/service/rest/HttpError";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { startStandins, type Standins } from "../../../../standins";

const patience = { timeout: 50_000 };
let profile: string;
let folder: string;
let server: Standins | undefined;
let member: TestMember | undefined;

beforeEach(() => {
  profile = mkdtempSync(join(tmpdir(), "nb-returned-"));
  // Written out by hand because the path is needed before any client is open.
  folder = join(profile, "drive", "Acme", "资料");
});
afterEach(async () => {
  // The client ends before its server, and the profile that both use is removed last.
  await endMember();
  await stopServer();
  rmSync(profile, { recursive: true });
});

const startServer = async (): Promise<Standins> => (server = await startStandins({ profile }));
const startMember = async (): Promise<TestMember> => (member = await openMemberAt(profile, server!, shortTimes));
async function stopServer(): Promise<void> {
  await server?.close();
  // Cleared so that the cleanup does not close a server again that the test has already stopped.
  server = undefined;
}
async function endMember(): Promise<void> {
  await member?.end();
  member = undefined;
}

const served = (): string => join(profile, "standins");
const backup = (): string => join(profile, "backup");
const backUp = (): void => cpSync(served(), backup(), { recursive: true });
/**
 * The backup is moved, not copied, so it can be put back once. The later state is removed first to
 * make room.
 */
function putBack(): void {
  rmSync(served(), { recursive: true });
  renameSync(backup(), served());
}

function write(path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}
const read = (path: string): string => readFileSync(join(folder, path), "utf8");
async function addSpace({ control, colleague, RoomManager, tables }: TestMember, isByFolder = false): Promise<string> {
  const spaceId = await control.addSpace(colleague, "资料");
  await RoomManager.getRoomListExceptTrashRoom({}, false);
  // Has to come before the first listing of the files, which it turns into one folder at a time.
  if (isByFolder) await tables.rooms.staticSetPageRequest(spaceId);
  await vi.waitFor(() => read(".Nimbra"), patience);
  return spaceId;
}
async function work(client: TestMember): Promise<void> {
  await client.drive.start();
  await settle(client);
}
/**
 * Many tests call this for its effect alone: the client takes over the server's current list, and
 * with it the latest count, before that state is lost.
 */
const namesIn = async ({ FileListFetcher, corpId, tables }: TestMember, spaceId: string): Promise<readonly string[]> => {
  await FileListFetcher.listFilesInDir(corpId, spaceId, spaceId);
  return (await tables.files.listFileByParentId(spaceId)).map(({ name }) => name).toSorted();
};
/** The server counts them, and gives them the ids that it had given to others. */
async function addTheirs(
  { control }: Pick<Standins, "control">,
  by: string,
  spaceId: string,
  length = 12,
): Promise<Record<string, number>> {
  const names = Array.from({ length }, (_, at) => `theirs ${at}`);
  for (const name of names) await control.putFile(by, spaceId, name, Buffer.from("theirs"));
  return Object.fromEntries(names.map((name) => [name, 6]));
}

/**
 * `isPast` stands for others who add files after the return until the server's count exceeds the
 * client's, so that a smaller number no longer gives the return away.
 */
const returns = [
  { what: "", isByFolder: false, isPast: false },
  { what: ", in a space listed folder by folder", isByFolder: true, isPast: false },
  { what: " and has counted beyond the last list", isByFolder: false, isPast: true },
  { what: " and has counted beyond the last list, in a space listed folder by folder", isByFolder: true, isPast: true },
];
test.each(returns)(
  "when the server comes back from its own backup$what, all that was sent since goes up again, and nothing here is lost",
  async ({ isByFolder, isPast }) => {
    await startServer();
    let client = await startMember();
    const spaceId = await addSpace(client, isByFolder);
    await work(client);
    for (const path of ["same", "edited", "renamed", "removed", "plans/inner"]) write(path, "old");
    await settle(client);
    await endMember();
    await stopServer();
    backUp();

    await startServer();
    client = await startMember();
    await work(client);
    write("edited", "newer");
    write("new", "new file");
    write("reports/today", "new, too");
    renameSync(join(folder, "renamed"), join(folder, "reports/renamed"));
    await settle(client);
    // The client must have seen the later list, or it would not know of anything that the server
    // then forgets.
    await namesIn(client, spaceId);
    await endMember();
    await stopServer();
    putBack();

    await startServer();
    client = await startMember();
    const { control, colleague } = client;
    const theirs = isPast ? await addTheirs(client, colleague, spaceId) : {};
    const removed = (await control.filesOf(colleague, spaceId)).find(({ name }) => name === "removed")!;
    // Deleted on the returned server, so this is a real deletion, to be told apart from files that
    // are missing because they were forgotten. It must not go up again.
    await control.removeFile(colleague, removed.id);
    // The replacement is used up by the time it calls `follow` itself, so the inner call reaches
    // the real method.
    vi.spyOn(ReturnedServer.prototype, "follow").mockImplementationOnce(async function (this: ReturnedServer, ...space) {
      await this.follow(...space);
      await delay(1_000); // the drive folder is compared before the list comes
    });
    await work(client);
    // Files made or changed since the backup are back with their sizes, such as 5 for `newer`. The
    // move of `renamed` into `reports` is not repeated: the file is expected where the backup has
    // it, here as well as on the server.
    const ours = { same: 3, edited: 5, renamed: 3, new: 8, plans: -1, "plans/inner": 3, reports: -1, "reports/today": 8 };
    expect(await servedIn(client, spaceId)).toEqual({ ...theirs, ...ours });
    const here = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((path) => basename(path) !== ".Nimbra");
    // Their files are not expected here, as nobody has opened them on this machine.
    expect(new Set(here)).toEqual(new Set(Object.keys(ours)));
    expect(read("edited")).toBe("newer");
    const atTop = Object.keys({ ...theirs, ...ours }).filter((path) => !path.includes("/"));
    expect(await namesIn(client, spaceId)).toEqual(atTop.toSorted());
  },
);

test("when it comes back while the program runs, edits made meanwhile go up, and what few may read stays here", async () => {
  const { kDownload } = Vldiskfilecomm_AuthType;
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  const { colleague, events, vid } = client;
  await stopServer();
  // The space exists in this backup but none of its files, so everything made below is forgotten.
  backUp();

  let { control } = await startServer();
  await work(client);
  for (const path of ["plan", "reports/today", "secrets/salary", "secrets/deep/inner"]) write(path, "old");
  await settle(client);
  const secrets = (await control.filesOf(vid, spaceId)).find(({ name }) => name === "secrets")!;
  await control.limitFile(colleague, secrets.id, { [vid]: kDownload });
  await namesIn(client, spaceId);
  await stopServer();
  // Saved while no server answers, so these changes wait here when the older state comes back.
  write("plan", "edited");
  write("reports/late", "late");
  putBack();

  ({ control } = await startServer());
  // The client has been running all along, and this event is what makes it look at the server
  // again.
  events.emit("NOTICES_MISSED");
  const ours = { plan: 6, reports: -1, "reports/today": 3, "reports/late": 4 };
  // `servedIn` asks through `control`, and the one in `client` belongs to a server that has been
  // closed.
  const now = { ...client, control };
  await vi.waitFor(async () => expect(await servedIn(now, spaceId)).toEqual(ours), patience);
  await settle(client);
  // Checked again after settling, so that a late second upload does not go unnoticed.
  expect(await servedIn(now, spaceId)).toEqual(ours);
  const own = "Acme（仅本机）/资料/secrets";
  // The server has forgotten the limit together with the folder. If the files went up again, they
  // would be open to the whole space, so they move to this machine's own folder.
  for (const name of ["salary", "deep/inner"]) expect(readFileSync(join(profile, "drive", own, name), "utf8")).toBe("old");
  // One box for the top folder, not one for each file in it.
  expect(client.boxes.map(({ values }) => values)).toEqual([{ x: own }]);
  expect(existsSync(join(folder, "secrets"))).toBe(false);
});

test("a client that had nothing to ask while it came back sends all anew when the notices resume", async () => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  await stopServer();
  backUp();

  await startServer();
  await work(client);
  for (const path of ["a", "plans/b"]) write(path, "old");
  await settle(client);
  await namesIn(client, spaceId);
  await stopServer();
  putBack();

  const { control } = await startServer();
  // Their files take up the numbers first, so the count no longer shows that the server has gone
  // back when the client asks.
  const theirs = await addTheirs({ control }, client.colleague, spaceId);
  client.events.emit("NOTICES_MISSED");
  const all = { ...theirs, a: 3, plans: -1, "plans/b": 3 };
  await vi.waitFor(async () => expect(await servedIn({ ...client, control }, spaceId)).toEqual(all), patience);
  expect([read("a"), read("plans/b")]).toEqual(["old", "old"]);
});

test("what waited to go up when it comes back takes the place of no file that it has forgotten", async () => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  await stopServer();
  backUp();

  await startServer();
  await work(client);
  const sent = ["a", "b", "c", "d"];
  for (const path of sent) {
    write(path, path);
    // Settling after each file sends them one by one, so every file has a place of its own in the
    // server's count.
    await settle(client);
  }
  await stopServer();
  const waiting = ["new 1", "new 2", "new 3", "new 4"];
  for (const path of [...waiting, "b"]) write(path, "later");
  // `new 4` is the last of the new files, so by the time it is listed the others have been
  // noticed, too.
  const hasFailed = async () => (await client.MissionManager.getMissions()).some(({ name }) => name === "new 4");
  await vi.waitUntil(hasFailed, patience);
  putBack();

  const { control } = await startServer();
  client.events.emit("SERVER_BACK");
  // The later pair wins, so `b` counts 5 bytes for `later` and not the 1 byte that was sent at
  // first.
  const all = Object.fromEntries([...sent.map((path) => [path, 1]), ...waiting.map((path) => [path, 5]), ["b", 5]]);
  const now = { ...client, control };
  await vi.waitFor(async () => expect(await servedIn(now, spaceId)).toEqual(all), patience);
  await settle(client);
  expect(await servedIn(now, spaceId)).toEqual(all);
  // The same sizes must lie on disk: a new file that got the id of a forgotten one could otherwise
  // have overwritten it here.
  expect(Object.fromEntries(Object.keys(all).map((path) => [path, read(path).length]))).toEqual(all);
  const isUnfinished = ({ transformSubState }: { readonly transformSubState: number }): boolean =>
    transformSubState === TransformSubState.UploadFail;
  expect((await client.MissionManager.getMissions()).filter(isUnfinished)).toEqual([]);
});

/**
 * An empty text marks the case in which a file is downloaded instead of written.
 */
const uses = [
  { what: "saved again", path: "plans/kept", text: "newer" },
  { what: "put beside others", path: "plans/new", text: "new" },
  { what: "opened", path: "far", text: "" },
];
test.each(uses)("where nobody has noticed it, all goes up again once a file is $what", async ({ path, text }) => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  const { colleague, events, tables } = client;
  await stopServer();
  backUp();

  let { control } = await startServer();
  const far = await control.addFile(colleague, spaceId, "far");
  await work(client);
  for (const own of ["plans/kept", "other"]) write(own, "old");
  await settle(client);
  await namesIn(client, spaceId);
  await stopServer();
  putBack();

  ({ control } = await startServer());
  const theirs = await addTheirs({ control }, colleague, spaceId, 20);
  const follow = vi.spyOn(ReturnedServer.prototype, "follow").mockResolvedValue(); // as in earlier versions
  // Takes over the returned server's list while `follow` does nothing, so the client's count is in
  // step again and the missing files go unmentioned.
  await namesIn(client, spaceId);
  follow.mockRestore();
  events.emit("NOTICES_MISSED");
  await settle(client);
  const now = { ...client, control };
  // Even the missed notices change nothing now: a list that looks up to date gives no sign that
  // files were lost.
  expect(await servedIn(now, spaceId)).toEqual(theirs);

  if (text !== "") write(path, text);
  else await client.MissionManager.download([(await tables.files.getFileItemByRemoteFileId(far))!], "test");
  // `far` is not expected back, since its content never came to this machine. In the first case
  // the spread replaces 3 by the 5 bytes of `newer`, and in the last it adds nothing.
  const all = { ...theirs, plans: -1, "plans/kept": 3, other: 3, ...(text !== "" && { [path]: text.length }) };
  await vi.waitFor(async () => expect(await servedIn(now, spaceId)).toEqual(all), patience);
  await settle(client);
  expect([await servedIn(now, spaceId), client.boxes]).toEqual([all, []]);
});

const losses = [
  { what: "goes here, too, though the server tells only of late deletions", isTold: true },
  { what: "does not come back when the server tells nothing of it any more", isTold: false },
];
test.each(losses)("a file that a colleague has deleted $what", async ({ isTold }) => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  const { control, colleague, events, tables } = client;
  await work(client);
  const other = await control.putFile(colleague, spaceId, "other", Buffer.from("other"));
  for (const path of ["early", "late"]) {
    write(path, path);
    await settle(client);
  }
  await namesIn(client, spaceId);
  // A refused download may have told so.
  const { local_id } = (await tables.files.getFileItemByRemoteFileId(other))!;
  // A wrong local mark on a file that the server still has: it must not lead to a deletion there.
  await tables.files.updateColumns({ local_id, file_status: Vldiskfilecomm_ObjectStatus.kObjectDeleted }, ["file_status"]);
  const { fetchSeq } = (await tables.rooms.getRoomByRoomId(spaceId))!;
  const { id } = (await control.filesOf(colleague, spaceId)).find(({ name }) => name === "late")!;
  await control.removeFile(colleague, id);
  // With its last change at 0, the deletion is in no list of later changes, so the client can
  // learn of it only from the file's absence.
  if (!isTold) server!.company.space(spaceId)!.entries.get(id)!.lastChange = 0;
  client.beforeAnswer = async ({ func, seq }) => {
    // With a `fetchSeq` of 9, questions from 1 to 8 are refused, while 0, and 9 or more, are
    // answered.
    const isEarlier = Number(func) === Func.kGetFileListWithSpace && Number(seq) > 0 && Number(seq) < fetchSeq;
    if (isTold && isEarlier) throw new HttpError("refused", { ret: -1, url: "disk/newfilemgr" });
  };
  events.emit("NOTICES_MISSED");
  await settle(client);
  await namesIn(client, spaceId);
  await settle(client);
  expect(await servedIn(client, spaceId)).toEqual({ other: 5, early: 5 });
  // When told, the client removes its copy. Otherwise the copy stays, but it does not go up again,
  // as the check before shows.
  expect(existsSync(join(folder, "late"))).toBe(!isTold);
});

test("nothing goes up a second time while the server's lists are behind", async () => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  await work(client);
  for (const path of ["a", "plans/b"]) write(path, "old");
  await settle(client);
  await namesIn(client, spaceId);
  const space = server!.company.space(spaceId)!;
  // The server seems to have counted no further than 1 and names no changes, which looks like a
  // return although nothing is lost.
  vi.spyOn(space, "changeCount", "get").mockReturnValue(1);
  const changes = vi.spyOn(space, "changedAfter").mockImplementation(function* () {});
  client.events.emit("NOTICES_MISSED");
  // Makes sure that the client has really asked while the lists are behind. The second that
  // follows leaves time for a mistaken upload.
  await vi.waitUntil(() => changes.mock.calls.length > 0, patience);
  await settle(client);
  await delay(1_000);
  vi.restoreAllMocks();
  client.events.emit("NOTICES_MISSED");
  await settle(client);
  // An exact match, so a second `a` under another name would show.
  expect(await servedIn(client, spaceId)).toEqual({ a: 3, plans: -1, "plans/b": 3 });
  expect(await namesIn(client, spaceId)).toEqual(["a", "plans"]);
});

test("the whole list is read once, however many files the server does not find", async () => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client);
  const { control, colleague, tables } = client;
  await addTheirs(client, colleague, spaceId);
  await namesIn(client, spaceId);
  const misdeed = { kind: "ret", ret: DriveResult.nothingToTransfer } as const;
  await control.misbehave({ peer: "drive", name: "disk/download", misdeed });
  const whole = vi.fn();
  // A list asked for from 1 on is the whole one. The hook counts these and lets every request
  // through.
  client.beforeAnswer = async ({ func, seq }) => {
    if (Number(func) === Func.kGetFileListWithSpace && Number(seq) === 1) whole();
  };
  // Twelve downloads fail for the same reason, and they have to share a single reading of the
  // list.
  await client.MissionManager.download(await tables.files.listFileByParentId(spaceId), "test");
  await settle(client);
  expect(whole).toHaveBeenCalledOnce();
});

test("a folder is listed on when the server has forgotten only what lay elsewhere", async () => {
  await startServer();
  const client = await startMember();
  const spaceId = await addSpace(client, true);
  const { colleague } = client;
  const far = await client.control.addFile(colleague, spaceId, "far", { kind: Vldiskfilecomm_EntryType.kEntryDir });
  expect(await namesIn(client, spaceId)).toEqual(["far"]);
  await stopServer();
  backUp();

  let { control } = await startServer();
  // These raise the server's count, but lie in a folder that the client does not list, so it never
  // has rows for them.
  for (const name of ["a", "b", "c"]) await control.addFile(colleague, spaceId, name, { folderId: far });
  await namesIn(client, spaceId);
  await stopServer();
  putBack();

  ({ control } = await startServer());
  await control.addFile(colleague, spaceId, "new");
  // `new` must appear although the count went back: with nothing lost in this folder, its listing
  // has to go on from the server's present state.
  expect(await namesIn(client, spaceId)).toEqual(["far", "new"]);
});
