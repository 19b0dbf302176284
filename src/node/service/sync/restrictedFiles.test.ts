/*
 * Closes, limits, deletes or renames files in a colleague's name while the member edits them, and
 * checks where each text ends up. An edit may go up, stay in its place, or move to a folder that
 * lies on this machine alone. The tests therefore look at three things: what `keptHere` finds in
 * that folder, what `seenBy` shows to a third member without rights to the limited files, and what
 * the message boxes say. A usual run settles the files, changes the rights through `control`, lets
 * the client hear of it, and settles again.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { MSG_FILE, TransformSubState } from "@/common/constants/fileItem";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { openMemberAt, openTestMember } from "@/node/service/member.fixture";
import { settle, shortTimes } from "@/node/service/sync/drive.fixture";

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;
let third: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  const { control, colleague, vid } = member;
  // Neither the member nor the colleague who changes the rights, so limits that name at most the
  // member leave this one out.
  third = (await control.members()).find((other) => ![vid, colleague].includes(other.vid))!.vid;
  spaceId = await control.addSpace(colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
});
afterEach(() => member.close());

const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const read = (path: string): string => readFileSync(join(folder, path), "utf8");
/**
 * Asked in the colleague's name, because files that are closed to the member still have to be
 * found, as when `d.txt` is opened again.
 */
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.colleague, spaceId)).find((entry) => entry.name === name)!.id;
const hear = (): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
/**
 * Bare names of files and folders at any depth, sorted, so `gone/inner.txt` shows up as `gone` and
 * `inner.txt`.
 */
const seenBy = async (vid: string): Promise<readonly string[]> =>
  (await member.control.filesOf(vid, spaceId)).map(({ name }) => name).toSorted();

/** What lies on this machine alone, with its text. */
const keptHere = (): Readonly<Record<string, string>> => {
  // The folder need not exist before something is kept, and then the result is empty. Keys begin
  // with the space's name, as in `资料/d.txt`.
  const top = `${member.folder}（仅本机）`;
  const entries = existsSync(top) ? readdirSync(top, { recursive: true, withFileTypes: true }) : [];
  const files = entries.filter((entry) => entry.isFile() && entry.name !== ".Nimbra");
  return Object.fromEntries(
    files.map(({ parentPath, name }) => [relative(top, join(parentPath, name)), readFileSync(join(parentPath, name), "utf8")]),
  );
};
const told = (): string => JSON.stringify(member.boxes);

test.each(["as a whole", "folder by folder"])(
  "what the member has put into what is closed to them stays here, in a space that is listed %s",
  async (how) => {
    const { control, colleague, tables } = member;
    for (const name of ["d.txt", "held.txt", "Gehälter/liste.txt", "Gehälter/rest.txt", "deleted.txt", "gone/inner.txt"])
      write(name, "old");
    await settle(member);
    if (how === "folder by folder") await tables.rooms.staticSetPageRequest(spaceId);
    await hear();
    // A program that still has the file open: what it writes later follows the file, wherever the
    // client has moved it by then.
    const held = openSync(join(folder, "held.txt"), "r+");
    onTestFinished(() => closeSync(held));
    // The storage fails before the edits are made, so `mine` cannot go up before the files are
    // closed.
    await control.misbehave({ peer: "storage", misdeed: { kind: "status", status: 503 } });
    for (const name of ["d.txt", "Gehälter/liste.txt", "Gehälter/new.txt", "deleted.txt", "gone/inner.txt"]) write(name, "mine");
    // An empty set of rights closes a file to the member, whereas `null`, further down, lifts the
    // limit.
    for (const name of ["d.txt", "held.txt", "Gehälter"]) await control.limitFile(colleague, await idOf(name), {});
    for (const name of ["deleted.txt", "gone"]) await control.removeFile(colleague, await idOf(name));
    await hear();
    await control.behave();
    await settle(member);
    // `held.txt` and `Gehälter/rest.txt` are missing because nobody has edited them: the server
    // has their text, so no copy is kept.
    const kept = { "资料/d.txt": "mine", "资料/Gehälter/liste.txt": "mine", "资料/Gehälter/new.txt": "mine" };
    expect(keptHere()).toEqual(kept);
    for (const name of ["d.txt", "Gehälter"]) expect(told()).toContain(join("Acme（仅本机）", "资料", name));
    // A deletion is no secret, so the edited files that were merely deleted go up again for all,
    // while nothing of the closed ones shows.
    expect(await seenBy(third)).toEqual(["deleted.txt", "gone", "inner.txt"]);

    // The text goes into the file that was opened at the start, from its first byte, and replaces
    // `old` completely.
    writeSync(held, "later");
    write("d.txt", "made anew");
    write("Gehälter/liste.txt", "made anew");
    await member.drive.stop();
    await member.drive.start();
    await expect.poll(keptHere).toMatchObject({ "资料/held.txt": "later" });
    await settle(member);
    // Six texts from four places: what was kept before is not overwritten when something new is
    // saved under the same name. Only the texts are compared, as the later ones need other names.
    expect(Object.values(keptHere()).toSorted()).toEqual(["later", "made anew", "made anew", "mine", "mine", "mine"]);
    expect(await seenBy(third)).toEqual(["deleted.txt", "gone", "inner.txt"]);

    await control.limitFile(colleague, await idOf("d.txt"), null);
    await hear();
    // With the limit lifted, the same path is an ordinary one again and goes up.
    write("d.txt", "open again");
    await settle(member);
    expect(await seenBy(third)).toEqual(["d.txt", "deleted.txt", "gone", "inner.txt"]);
  },
);

test("a folder that is closed or deleted goes after all that is in it, also when a copy there has to wait", async () => {
  const { control, colleague, local } = member;
  const names = ["closed/one.txt", "closed/two.txt", "deleted/one.txt", "deleted/two.txt"];
  for (const name of names) write(name, "old");
  await settle(member);
  // Bound before the spy takes its place, as the replacement would otherwise call itself.
  const withdraw = local.copies.withdraw.bind(local.copies);
  const failing = new Set(["closed/two.txt", "deleted/two.txt"]);
  vi.spyOn(local.copies, "withdraw").mockImplementation(async (row) => {
    // `delete` is true just once for each path, so each of the two copies fails the first time and
    // succeeds when it is tried again.
    if (failing.delete(row.diskPath)) throw new Error("the disk does not answer");
    return withdraw(row);
  });
  await control.limitFile(colleague, await idOf("closed"), {});
  await control.removeFile(colleague, await idOf("deleted"));
  await hear();
  // Both folders have to go in the end, although at first each still held a file that could not be
  // taken away.
  await expect.poll(() => readdirSync(folder)).toEqual([".Nimbra"]);
  await settle(member);
  // A size of 0 proves that both failures took place. Nothing is kept, since nobody had edited
  // these files.
  expect([failing.size, keptHere(), await seenBy(colleague)]).toEqual([0, {}, ["closed", "one.txt", "two.txt"]]);
});

test("an edit stays here when only its refusal tells that the file is closed, and one that was renamed while the program was ended", async () => {
  const { control, colleague, drive } = member;
  for (const name of ["closed.txt", "deleted.txt", "renamed.txt"]) write(name, "old");
  await settle(member);
  await control.limitFile(colleague, await idOf("closed.txt"), {});
  await control.removeFile(colleague, await idOf("deleted.txt"));
  // There is no `hear` before these edits: the client tries to send them and has to conclude from
  // the refusal whether the file is closed or gone.
  for (const name of ["closed.txt", "deleted.txt"]) write(name, "mine");
  await settle(member);
  // The two refusals end differently: the closed file stays here, and the deleted one goes up
  // again for everybody.
  expect([keptHere(), await seenBy(third)]).toEqual([{ "资料/closed.txt": "mine" }, ["deleted.txt", "renamed.txt"]]);

  await drive.stop();
  await control.limitFile(colleague, await idOf("renamed.txt"), {});
  write("renamed.txt", "mine");
  renameSync(join(folder, "renamed.txt"), join(folder, "other.txt"));
  await drive.start();
  await settle(member);
  // The renamed edit must not pass for a new file under its new name. The third member sees
  // neither `renamed.txt` nor `other.txt`.
  expect([Object.values(keptHere()), await seenBy(third)]).toEqual([["mine", "mine"], ["deleted.txt"]]);
});

test("with a new store what was closed meanwhile stays here, as do edits that not everybody may read, and what was deleted goes up", async () => {
  const { control, colleague, standins, vid } = member;
  for (const name of ["closed.txt", "limited.txt", "deleted.txt", "open.txt", "Gehälter/2027/liste.txt"]) write(name, "old");
  await settle(member);
  await member.end();
  for (const name of ["closed.txt", "Gehälter"]) await control.limitFile(colleague, await idOf(name), {});
  // The member may still edit this file, but nobody else is named, so its edit would reach too
  // many if it went up as a new file.
  await control.limitFile(colleague, await idOf("limited.txt"), { [vid]: AuthType.kEdit });
  await control.removeFile(colleague, await idOf("deleted.txt"));
  for (const name of ["closed.txt", "limited.txt", "Gehälter/new.txt"]) write(name, "mine");

  const profile = dirname(dirname(member.folder));
  // The prefix also covers the files that SQLite keeps beside its database, which must not outlive
  // it.
  for (const name of readdirSync(profile)) if (name.startsWith("member.sqlite")) rmSync(join(profile, name));
  const next = await openMemberAt(profile, standins, shortTimes);
  onTestFinished(() => next.close());
  await next.RoomManager.getRoomListExceptTrashRoom({}, false);
  await next.drive.start();
  await settle(next);
  // `liste.txt` is kept although it was never edited, unlike `rest.txt` in the first test: that
  // client still had its store, and this one starts without any record of the file.
  const kept = {
    "资料/closed.txt": "mine",
    "资料/limited.txt": "mine",
    "资料/Gehälter/2027/liste.txt": "old",
    "资料/Gehälter/new.txt": "mine",
  };
  // What was merely deleted goes up again even without a record, because its text was open to all.
  expect([keptHere(), await seenBy(third)]).toEqual([kept, ["deleted.txt", "open.txt"]]);
  for (const name of ["closed.txt", "limited.txt", "Gehälter"])
    expect(JSON.stringify(next.boxes)).toContain(join("Acme（仅本机）", "资料", name));
});

test.each([
  "that could not go up",
  "saved while theirs comes",
  "saved afterwards into the open file",
  "of which the server hears first",
])("nobody else sees the conflict copy of a restricted file: an edit %s", async (edit) => {
  const { control, colleague, local, vid } = member;
  write("k.txt", "old");
  await settle(member);
  const id = await idOf("k.txt");
  await control.limitFile(colleague, id, { [vid]: AuthType.kEdit });
  await hear();
  await settle(member);
  // Opened before the newer version comes, so that this handle still leads to the old file after
  // another one has taken its place.
  const open = openSync(join(folder, "k.txt"), "r+");
  onTestFinished(() => closeSync(open));
  if (edit === "that could not go up") {
    await control.misbehave({ peer: "storage", misdeed: { kind: "status", status: 503 } });
    write("k.txt", "mine");
    const isFailed = { transformSubState: TransformSubState.UploadFail };
    // The edit must have failed before the colleague's version arrives, or the two would not meet
    // as a conflict on this machine.
    await expect.poll(() => member.tables.files.getUploadsFrom(folder)).toMatchObject([isFailed]);
  }
  if (edit === "saved while theirs comes") {
    const place = local.copies.place.bind(local.copies);
    // The edit is saved at the last moment, just before the real `place` puts their version there.
    // It happens once, so later calls run as usual.
    vi.spyOn(local.copies, "place").mockImplementationOnce((...args) => {
      write("k.txt", "mine");
      return place(...args);
    });
  }
  await control.putVersion(colleague, id, Buffer.from("theirs"));
  // Without `hear`, the edit is sent in ignorance of their version, and it is the server that
  // finds the conflict.
  if (edit === "of which the server hears first") write("k.txt", "mine");
  else await hear();
  await control.behave();
  await settle(member);
  expect(readFileSync(join(folder, "k.txt"), "utf8")).toBe("theirs");
  if (edit === "saved afterwards into the open file") writeSync(open, "mine");
  const isServers = edit === "of which the server hears first";
  // In this one case the copy lies beside the file, as `k (2).txt`. The other three keep it on
  // this machine alone.
  if (isServers) expect(readFileSync(join(folder, "k (2).txt"), "utf8")).toBe("mine");
  else await expect.poll(keptHere).toEqual({ "资料/k.txt": "mine" });
  await settle(member);
  // No copy may reach the third member in any case, and the box about files kept here appears
  // exactly when one was kept.
  expect([await seenBy(third), told().includes("部分文件仅保存在本机")]).toEqual([[], !isServers]);
});

test("nobody else sees what programs make beside a restricted file: a slow save, and the version before it", async () => {
  const { control, colleague, vid } = member;
  write("k.txt", "old");
  await settle(member);
  const id = await idOf("k.txt");
  await control.limitFile(colleague, id, { [vid]: AuthType.kEdit });
  await hear();
  // A half-written file whose name says nothing of `k.txt`: what it will replace shows only at the
  // end.
  const draft = openSync(join(folder, "draft"), "w");
  writeSync(draft, "mi");
  write("beside.txt", "own");
  // The other new file is up by now, so the client has been sending while the draft lay there, and
  // its absence is no matter of chance.
  await expect.poll(() => seenBy(third)).toContain("beside.txt");
  writeSync(draft, "ne");
  closeSync(draft);
  // The save by exchange that many programs use: the old version steps aside under a similar name,
  // and the draft takes over the path.
  renameSync(join(folder, "k.txt"), join(folder, "k.txt~"));
  renameSync(join(folder, "draft"), join(folder, "k.txt"));
  await settle(member);
  // The requests are searched too, as a draft that was announced and withdrawn again would not
  // show in the list.
  const sent = JSON.stringify(await control.requests({ peer: "drive", name: "disk/filecreate" }));
  expect([sent.includes("beside.txt"), sent.includes("draft")]).toEqual([true, false]);
  // The draft has become the next version of the same file: `mine` has 4 bytes under the old id.
  expect([await seenBy(third), (await control.contentOf(id)).sizeBytes]).toEqual([["beside.txt"], 4]);

  await control.limitFile(colleague, id, {});
  await hear();
  await settle(member);
  // Closing the file takes nothing from `k.txt~`, which stays beside it with the old text. Nothing
  // is kept apart, since the last edit had already gone up.
  expect([await seenBy(third), keptHere(), read("k.txt~")]).toEqual([["beside.txt"], {}, "old"]);
});

test.each(["renamed", "deleted"])(
  "what is saved where a restricted file was that a colleague has %s stays in its place",
  async (how) => {
    const { control, colleague, vid } = member;
    write("k.txt", "old");
    await settle(member);
    const id = await idOf("k.txt");
    await control.limitFile(colleague, id, { [vid]: AuthType.kEdit });
    await (how === "renamed" ? control.renameFile(colleague, id, "plan.txt") : control.removeFile(colleague, id));
    await hear();
    // The old file has to be gone before the next write, or that would be an edit of it and not a
    // new file in its place.
    await expect.poll(() => existsSync(join(folder, "k.txt"))).toBe(false);
    write("k.txt", "mine");
    await settle(member);
    // The new file is neither sent nor moved away: it may continue the restricted one, so it stays
    // where it was saved and a box tells the member.
    expect([keptHere(), await seenBy(third), read("k.txt")]).toEqual([{}, [], "mine"]);
    expect(told()).toContain("部分文件可能包含受限内容");
  },
);

test("nobody else sees the last versions of restricted files, whatever programs call them and wherever the files are by now", async () => {
  const { control, colleague, vid } = member;
  // Three habits of naming: another ending in place of the old one, a digit added to it, and a
  // second ending after it.
  const lastNames = { "k.dwg": "k.bak", "k.blend": "k.blend1", "k.txt": "k.txt.bak" };
  for (const name of Object.keys(lastNames)) write(name, "old");
  await settle(member);
  for (const name of Object.keys(lastNames)) await control.limitFile(colleague, await idOf(name), { [vid]: AuthType.kEdit });
  await hear();
  for (const [name, lastName] of Object.entries(lastNames)) {
    // This copy is written as a new file, so it can be told by its name and text but not by being
    // the same file on disk.
    if (name === "k.txt") write(lastName, "old");
    else renameSync(join(folder, name), join(folder, lastName));
    write(name, "newer");
  }
  // It ends in `.bak`, too, but belongs to no restricted file and must go up, so the ending alone
  // decides nothing.
  write("own.bak", "own");
  await settle(member);
  expect(await seenBy(third)).toEqual(["own.bak"]);
  renameSync(join(folder, "k.dwg"), join(folder, "plan.dwg"));
  await settle(member);
  // `k.bak` has lost the file that it was named after, and still even the member's own list on the
  // server does not show it.
  expect([await seenBy(third), await seenBy(vid)]).toEqual([["own.bak"], ["k.blend", "k.txt", "own.bak", "plan.dwg"]]);

  await control.removeFile(colleague, await idOf("plan.dwg"));
  await hear();
  await settle(member);
  expect([await seenBy(third), keptHere(), read("k.bak")]).toEqual([["own.bak"], {}, "old"]);
});

test("a restricted file that was saved by way of another one and renamed before it could go up stays the same", async () => {
  const { control, colleague, tables, vid } = member;
  write("k.txt", "old");
  await settle(member);
  const id = await idOf("k.txt");
  await control.limitFile(colleague, id, { [vid]: AuthType.kEdit });
  await hear();
  await settle(member);
  await control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
  write("draft", "mine");
  // The draft replaces the file on disk, so neither its place on disk nor, after the next rename,
  // its path links it to `k.txt`.
  renameSync(join(folder, "draft"), join(folder, "k.txt"));
  await expect
    .poll(() => tables.files.getUploadsFrom(folder))
    .toMatchObject([{ transformSubState: TransformSubState.UploadFail }]);
  renameSync(join(folder, "k.txt"), join(folder, "plan.txt"));
  await control.behave();
  await settle(member);
  expect([await seenBy(third), await seenBy(vid), keptHere()]).toEqual([[], ["plan.txt"], {}]);
  // The 4 bytes of `mine` are under the id from before, so the edit has gone up as a version and
  // not as a new file.
  expect((await control.contentOf(id)).sizeBytes).toBe(4);
});

// `copy` is the text that must lie at the path afterwards: with the right to download the served
// version returns, while with preview alone nothing may be fetched and the path stays empty.
test.each([
  { right: AuthType.kDownload, copy: "old", isToldEarly: false },
  { right: AuthType.kDownload, copy: "old", isToldEarly: true },
  { right: AuthType.kPreviewOnly, copy: undefined, isToldEarly: false },
])(
  "an edit of a file that the member may no longer change stays here, and they hear of it (right $right, refused early: $isToldEarly)",
  async (one) => {
    const { control, colleague, signIn, tables, vid } = member;
    write("k.txt", "old");
    await settle(member);
    const id = await idOf("k.txt");
    await control.limitFile(colleague, id, { [vid]: one.right });
    const registration = { peer: "drive", name: "disk/filecreate", func: Vorlix_FileCreateFunc.kNewCreateFile } as const;
    // Refuses the file as soon as it is registered. Without this, the client gets as far as the
    // server's own rules let it.
    if (one.isToldEarly) await control.misbehave({ ...registration, misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
    write("k.txt", "mine");
    await settle(member);
    await control.behave();
    await settle(member);
    expect(keptHere()).toEqual({ "资料/k.txt": "mine" });
    expect(told()).toContain("当前权限无法修改该文件");
    // The server still has the 3 bytes of `old`, under a single name, so the refused edit has left
    // no second file behind.
    expect([await seenBy(colleague), (await control.contentOf(id)).sizeBytes]).toEqual([["k.txt"], 3]);
    const path = join(folder, "k.txt");
    expect(existsSync(path) ? readFileSync(path, "utf8") : undefined).toBe(one.copy);
    const { local_id, versionState } = (await tables.files.getFileItemByRemoteFileId(id))!;
    const data = [expect.objectContaining({ local_id, versionState })];
    // The last update sent to pages must agree with the stored row, or they would go on showing
    // the state of the edit.
    expect(signIn.told.findLast(({ type }) => type === MSG_FILE.FILE_UPDATE)).toEqual({ type: MSG_FILE.FILE_UPDATE, data });
  },
);

test.each(["the file", "the whole space"])(
  "of who may only preview %s no newer version is fetched, and pages hear why it does not come",
  async (what) => {
    const { control, colleague, signIn, tables, vid } = member;
    write("k.txt", "old");
    await settle(member);
    const id = await idOf("k.txt");
    // The limit can come from the file or from the space as a whole, and has to work alike.
    if (what === "the file") await control.limitFile(colleague, id, { [vid]: AuthType.kPreviewOnly });
    else await control.shareSpace(colleague, spaceId, vid, AuthType.kPreviewOnly);
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    await control.putVersion(colleague, id, Buffer.from("theirs"));
    await hear();
    await settle(member);
    // Not even an attempt is made: the client knows the right beforehand and sends no request for
    // the download.
    expect((await control.requests({ peer: "drive", name: "disk/download" })).length).toBe(0);
    const row = (await tables.files.getFileItemByRemoteFileId(id))!;
    expect(row.canDownload()).toBe(false);
    const update = signIn.told.findLast(({ type }) => type === MSG_FILE.FILE_UPDATE);
    // The round trip through JSON turns rows into plain data, as it would reach a page.
    expect(JSON.parse(JSON.stringify(update))).toMatchObject({
      data: [{ file_id: id, role_info_raw_json: row.role_info_raw_json }],
    });
    expect(readFileSync(join(folder, "k.txt"), "utf8")).toBe("old");
  },
);
