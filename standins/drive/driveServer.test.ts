import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stringify } from "lossless-json";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { Vldiskfilecomm_EntryType as EntryType, Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { Vorlix_FileAuthFunc } from "@/common/wire/fileServices";
import { DriveResult } from "@/common/wire/results";
import { SpaceType, Vldiskfilecomm_AuthType as AuthType, Vorlix_SpaceMgrFunc as SpaceFunc } from "@/common/wire/spaces";
import { DriveClient, formOf, LinkClient } from "../clients.fixture";
import type { Control } from "../control";
import { startStandins, type Standins } from "../index";

type FileInfo = { file_id: string; father_id: string; space_id: string; name: string; file_type: number; file_status: number };
type Page = { seq: number; files: FileInfo[]; self_files?: FileInfo[] };
type Colleague = { readonly vid: string; readonly drive: DriveClient };

let folder: string;
let standins: Standins;
let control: Control;
let owner: Colleague;
let guest: Colleague;
let spaceId: string;

async function signIn(profile: string): Promise<Colleague> {
  const seat = profile === "one" ? standins : await standins.join(join(folder, profile));
  const link = await LinkClient.open(seat.file);
  const drive = await DriveClient.signIn(link);
  link.close();
  return { vid: drive.cookies["nimbra_uin"] ?? "", drive };
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-drive-"));
  standins = await startStandins({ profile: join(folder, "one") });
  control = standins.control;
  // The sign-ins run one after the other, and both need `standins` and `folder` from the lines
  // above.
  [owner, guest] = [await signIn("one"), await signIn("two")];
});
afterAll(async () => {
  await standins.close();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  // Several tests let `guest` use this space without sharing it first, so they rely on a new space
  // being open to both colleagues.
  spaceId = await control.addSpace(owner.vid, "共享");
});

/**
 * `Body` is what the caller expects; nothing checks the reply against it.
 */
const mgr = <Body extends object>({ drive }: Colleague, fields: object): Promise<Body> => drive.ask("disk/newfilemgr", fields);
const dir = { kind: EntryType.kEntryDir };

/** Follows a space as the client does: from the counter it has reached, a few entries a page. */
class SpaceMirror {
  readonly files = new Map<string, FileInfo>();
  /**
   * Outlives each call of `sync`, so the next call asks for what came after it; 0 starts from the
   * beginning.
   */
  private seq = 0;

  constructor(private readonly member: Colleague) {}

  async sync(): Promise<void> {
    for (;;) {
      // The small limit forces paging: the ten entries of the first test cannot come in one page
      // of three.
      const asked = { func: Func.kGetFileListWithSpace, space_id: spaceId, father_id: spaceId, seq: this.seq, limit: 3 };
      const page = await mgr<Page>(this.member, asked);
      take(this.files, page.files);
      // Has to be worked out before the counter is overwritten, or the two would always be equal
      // and the loop would stop after one page. An empty page ends the loop even if its counter
      // moved on.
      const isLast = page.files.length === 0 || page.seq === this.seq;
      this.seq = page.seq;
      if (isLast) return;
    }
  }
}

/** Follows it folder by folder, naming the children it knows. */
class FolderMirror {
  readonly files = new Map<string, FileInfo>();
  /**
   * One counter for each folder, by its id; a folder that has not been asked for yet starts at 0.
   */
  private readonly seqs = new Map<string, number>();

  constructor(private readonly member: Colleague) {}

  async sync(folderId = spaceId): Promise<void> {
    for (;;) {
      const seq = this.seqs.get(folderId) ?? 0;
      // Each known child becomes the byte 10, its length and its characters: the id "ab" gives 10,
      // 2, 97, 98. The length is counted in characters and put into a single byte, so this holds
      // for short ASCII ids.
      const known = this.childrenOf(folderId).map(({ file_id: id }) => [10, id.length, ...Buffer.from(id)]);
      const incremental = Buffer.from(known.flat()).toString("base64");
      const asked = { func: Func.kGetFileListWithDir, space_id: spaceId, father_id: folderId, seq, limit: 3, incremental };
      const page = await mgr<Page>(this.member, asked);
      take(this.files, [...page.files, ...(page.self_files ?? [])]);
      this.seqs.set(folderId, page.seq);
      // Stricter than the other mirror: a page without files whose counter has moved on is
      // followed by one more request, and the loop ends once nothing at all has changed.
      if (page.files.length === 0 && page.seq === seq) break;
    }
    // Runs after the folder itself is up to date, so a subfolder that has just appeared is
    // followed in the same sync and one that has gone is no longer asked for. `childrenOf` gives a
    // new array, so the nested calls can change `files` during the loop.
    for (const child of this.childrenOf(folderId)) if (child.file_type === EntryType.kEntryDir) await this.sync(child.file_id);
  }

  private childrenOf = (id: string): FileInfo[] => [...this.files.values()].filter(({ father_id }) => father_id === id);
}

/**
 * Status 1 adds the entry or replaces the one with the same id, which covers renaming and moving.
 * Any other status drops the entry and the children known directly below it; what lies deeper goes
 * when its own parent is reported. A Map can lose entries during the iteration without skipping
 * others.
 */
function take(files: Map<string, FileInfo>, changed: readonly FileInfo[]): void {
  for (const file of changed) {
    if (file.file_status === 1) files.set(file.file_id, file);
    else for (const [id, known] of files) if (id === file.file_id || known.father_id === file.file_id) files.delete(id);
  }
}

/**
 * Sorted, because the mirrors and `control` may list the same files in a different order. The text
 * must have the same form as the one built in `check`.
 */
const listed = (files: Map<string, FileInfo>): string[] =>
  [...files.values()].map(({ file_id, father_id, name }) => `${father_id} ${file_id} ${name}`).sort();

test("whoever follows a space page by page sees each change of a colleague, whole or folder by folder", async () => {
  // The mirrors live through the whole test, so each check after the first exercises catching up
  // and not a fresh listing. Their order must match the list of members in `check`.
  const mirrors = [new SpaceMirror(guest), new FolderMirror(guest), new SpaceMirror(owner)];
  const check = async (what: string): Promise<void> => {
    // All mirrors sync before the first comparison; `what` tells in a failure which step went
    // wrong.
    for (const mirror of mirrors) await mirror.sync();
    for (const [at, { vid }] of [guest, guest, owner].entries()) {
      const there = (await control.filesOf(vid, spaceId)).map(({ id, parentId, name }) => `${parentId} ${id} ${name}`);
      expect(listed(mirrors[at]?.files ?? new Map()), what).toEqual(there.sort());
    }
  };
  const add = (name: string, more?: object): Promise<string> => control.addFile(owner.vid, spaceId, name, more);

  await check("empty");
  const outer = await add("外", dir);
  const inner = await add("里", { ...dir, folderId: outer });
  const files = [];
  // Odd numbers go into the outer folder and even ones into the inner: 1, 3, 5, 7 and 0, 2, 4, 6.
  for (let at = 0; at < 8; at++) files.push(await add(`${at}.txt`, { folderId: at % 2 ? outer : inner }));
  await check("added");
  await control.renameFile(owner.vid, inner, "改名");
  await control.moveFile(owner.vid, files[0] ?? "", spaceId);
  // The inner folder leaves the outer one with 2, 4 and 6 in it, so the next move to another space
  // takes along just the outer folder with 1, 3, 5 and 7.
  await control.moveFile(owner.vid, inner, spaceId);
  await check("renamed and moved");
  const elsewhere = await control.addSpace(owner.vid, "别处");
  const away = await control.moveFile(owner.vid, outer, elsewhere);
  await check("gone to another space");
  // The folder comes back under a new id, so a mirror has to have forgotten the old one and must
  // learn the folder and its files afresh.
  expect(await control.moveFile(owner.vid, away, spaceId)).not.toBe(outer);
  await check("back from it");
  await control.removeFile(owner.vid, inner);
  await check("deleted with what lies in it");
  // The colleague restores what the owner deleted. The id stays the same, and the steps below go
  // on using it.
  await mgr(guest, { func: Func.kFileRestore, file_id: inner });
  await check("restored");
  await setAccess(owner, inner, { limits: [{ id: guest.vid, type: 1, auth: AuthType.kNoAuth }] });
  // Makes sure that the limit took hold; otherwise the next check could pass although nothing had
  // changed for the guest.
  expect((await control.filesOf(guest.vid, spaceId)).map(({ id }) => id)).not.toContain(inner);
  await check("closed to one of them");
  // Without `limits` the folder inherits again, which undoes the closing.
  await setAccess(owner, inner, {});
  await check("open again");
});

type ShareAuth = { mtime: number };
type Saved = { share_auth: ShareAuth; conflict_auth_list: { items: object[] } };
type Listed = { readonly id: string; readonly auth: number; readonly type?: number };

const readAccess = ({ drive }: Colleague, fileId: string): Promise<{ share_auth: ShareAuth }> =>
  drive.ask("disk/fileauth", { func: Vorlix_FileAuthFunc.kGetFileAuthSetting, file_id: fileId });

/** Saves what the permission dialog would: `limits` for those who come from above, `people` given access beside them. */
async function setAccess(
  by: Colleague,
  fileId: string,
  { limits, people = [] }: { readonly limits?: readonly Listed[]; readonly people?: readonly Listed[] },
  from?: ShareAuth,
): Promise<Saved> {
  // `from` lets a test save on top of an older reading; otherwise the setting is read right before
  // it is saved.
  const before = from ?? (await readAccess(by, fileId)).share_auth;
  // The spread comes first so that the two lists replace those that were read. Leaving out
  // `limits` means inheriting, while an empty list is truthy in JavaScript and so ends the
  // inheritance without naming anybody.
  const setting = {
    ...before,
    extra_auth_list: { vid_list: people, party_list: [] },
    father_auth_info: { inherit: !limits, co_auth_list: { items: limits ?? [] } },
  };
  const sent = { func: Vorlix_FileAuthFunc.kSetFileAuth, file_id: fileId, mtime: before.mtime };
  // Ids come back as bigint, which the built-in `JSON.stringify` throws on, hence the one from
  // lossless-json.
  return by.drive.ask("disk/fileauth", { ...sent, setting: stringify(setting) });
}

const { notAllowed, noSuchFile, noSuchSpace } = DriveResult;
const { kPreviewOnly, kDownload, kEdit, kNoAuth } = AuthType;

type Ids = { readonly file_id: string; readonly space_id: string };
/**
 * Each row gives the guest the right `right`, sends one request beyond it and names the expected
 * code. With `kNoAuth` the answer is that the file or space does not exist, not that something is
 * forbidden.
 */
const refusals: ReadonlyArray<{ what: string; right: number; cgi: string; send: (ids: Ids) => object; ret: number }> = [
  {
    what: "previewing, download",
    right: kPreviewOnly,
    cgi: "disk/download",
    send: ({ file_id }) => ({ func: 2, file_id }),
    ret: notAllowed,
  },
  {
    what: "downloading, rename",
    right: kDownload,
    cgi: "disk/newfilemgr",
    send: ({ file_id }) => ({ func: Func.kFileRename, file_id, new_name: "b" }),
    ret: notAllowed,
  },
  {
    what: "downloading, delete",
    right: kDownload,
    cgi: "disk/newfilemgr",
    send: ({ file_id }) => ({ func: Func.kFileDelete, file_ids: [file_id] }),
    ret: notAllowed,
  },
  {
    what: "downloading, add",
    right: kDownload,
    cgi: "disk/filecreate",
    // The space's own id as the parent stands for its top level.
    send: ({ space_id }) => ({ func: Vorlix_FileCreateFunc.kNewCreateDir, space_id, father_id: space_id, name: "b" }),
    ret: notAllowed,
  },
  {
    what: "downloading, rename the space",
    right: kDownload,
    cgi: "disk/spacemgr",
    send: ({ space_id }) => ({ func: SpaceFunc.kRenameSpace, space_id, name: "b" }),
    ret: notAllowed,
  },
  {
    what: "editing, disband it",
    right: kEdit,
    cgi: "disk/spacemgr",
    send: ({ space_id }) => ({ func: SpaceFunc.kDeleteSpace, space_id }),
    ret: notAllowed,
  },
  {
    what: "no member, see the file",
    right: kNoAuth,
    cgi: "disk/newfilemgr",
    send: ({ file_id }) => ({ func: Func.kGetFileInfo, file_id }),
    ret: noSuchFile,
  },
  {
    what: "no member, list the space",
    right: kNoAuth,
    cgi: "disk/newfilemgr",
    send: ({ space_id }) => ({ func: Func.kGetFileListWithSpace, space_id, seq: 0 }),
    ret: noSuchSpace,
  },
];
test.each(refusals)("a colleague may not, $what; nothing changes", async ({ right, cgi, send, ret }) => {
  const fileId = await control.addFile(owner.vid, spaceId, "a");
  await control.shareSpace(owner.vid, spaceId, guest.vid, right);
  // The client puts the result code into the message of its error, and `toThrow` looks for it as a
  // part of that text.
  await expect(guest.drive.ask(cgi, send({ file_id: fileId, space_id: spaceId }))).rejects.toThrow(String(ret));
  // Read as the owner: a rename would show "b", a deletion an empty list and an added folder a
  // second name.
  expect((await control.filesOf(owner.vid, spaceId)).map(({ name }) => name)).toEqual(["a"]);
});

test("what a folder holds out of a member's reach keeps the folder in its place, and out of copies", async () => {
  const folderId = await control.addFile(owner.vid, spaceId, "夹", dir);
  const hidden = await control.addFile(owner.vid, spaceId, "密", { ...dir, folderId });
  await control.addFile(owner.vid, spaceId, "公开.txt", { folderId });
  await setAccess(owner, hidden, { limits: [{ id: guest.vid, type: 1, auth: kNoAuth }] });
  // The guest's personal space, where they may write, so a refusal below comes from the folder's
  // contents and not from the target.
  const target = (await control.spacesOf(guest.vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";

  const asked = { file_ids: [folderId], space_id: target, father_id: target };
  // Both refusals leave the folder where it is, which the copy below depends on.
  await expect(mgr(guest, { func: Func.kFileDelete, file_ids: [folderId] })).rejects.toThrow(String(DriveResult.holdsForbidden));
  await expect(mgr(guest, { func: Func.kFileMove, ...asked })).rejects.toThrow(String(DriveResult.holdsForbidden));
  const { task_id } = await mgr<{ task_id: string }>(guest, { func: Func.kFileCopy, ...asked, async: true });
  // Asks again until the value is truthy: `false` while the task runs, then the task itself, for
  // up to ten seconds.
  const done = await vi.waitUntil(async () => {
    const task = await guest.drive.ask<{ finish: boolean; files: FileInfo[]; copy_fail_files: FileInfo[] }>(
      "disk/querytaskresult",
      { task_id },
    );
    return task.finish && task;
  }, 10_000);
  // The copy finishes all the same, and names what it had to leave out.
  expect(done.copy_fail_files.map(({ file_id }) => file_id)).toEqual([hidden]);
  // The copied folder has an id of its own, so its contents are found through the first file that
  // the task reports.
  const copied = (await control.filesOf(guest.vid, target)).filter(({ parentId }) => parentId === done.files[0]?.file_id);
  expect(copied.map(({ name }) => name)).toEqual(["公开.txt"]);
});

test("a file's own member list: a stale one is refused, members of the space are left out, who asks gets in", async () => {
  // A personal space has no other members, so the guest can reach the file through its own list
  // alone.
  const own = (await control.spacesOf(owner.vid)).find(({ type }) => type === SpaceType.spaceSelf)?.id ?? "";
  const fileId = await control.addFile(owner.vid, own, "我的.txt");
  // Read before the approval below changes the member list, which makes its `mtime` outdated.
  const stale = (await readAccess(owner, fileId)).share_auth;
  const taskId = await control.askForFile(guest.vid, fileId);
  await owner.drive.ask("disk/fileauth", { func: Vorlix_FileAuthFunc.kApproveFileAuth, task_id: taskId, auth: kDownload });
  expect(await mgr(guest, { func: Func.kGetFileInfo, file_id: fileId })).toMatchObject({ file: { name: "我的.txt" } });
  await expect(setAccess(owner, fileId, {}, stale)).rejects.toThrow(String(DriveResult.memberListChanged));
  // Saving with a fresh reading and no `people` empties the list, which takes the guest's access
  // away again.
  await setAccess(owner, fileId, {});
  await expect(mgr(guest, { func: Func.kGetFileInfo, file_id: fileId })).rejects.toThrow(String(noSuchFile));

  const shared = await control.addFile(owner.vid, spaceId, "大家的.txt");
  // The guest already has the file through the space, so the save succeeds but reports them as a
  // conflict.
  const saved = await setAccess(owner, shared, { people: [{ id: guest.vid, auth: kEdit }] });
  expect(saved.conflict_auth_list.items).toEqual([{ type: 1, id: BigInt(guest.vid) }]);
  // An empty `limits` would end the inheritance, and `kManage` would hand out more than the guest
  // has; each is refused by itself.
  for (const beyond of [{ limits: [] }, { people: [{ id: guest.vid, auth: AuthType.kManage }] }])
    await expect(setAccess(guest, shared, beyond)).rejects.toThrow(String(notAllowed));
});

test("the permission dialog finds all its lists again, and the role that each member has", async () => {
  const fileId = await control.addFile(owner.vid, spaceId, "a");
  const before = (await readAccess(owner, fileId)).share_auth;
  const names = ["vid_list", "party_list", "inner_vid_list", "room_list", "tk_list", "external_vid_list"];
  // Each list gets an id of its own, from 1 for the first to 6 for the last, so a mixed-up list
  // would be noticed. The ids are sent as text and come back as numbers.
  const extra_auth_list = Object.fromEntries(names.map((name, at) => [name, [{ id: String(at + 1), auth: kDownload }]]));
  const setting = stringify({ ...before, father_auth_info: { inherit: true, co_auth_list: { items: [] } }, extra_auth_list });
  const of = { func: Vorlix_FileAuthFunc.kSetFileAuth, file_id: fileId, mtime: before.mtime };
  await owner.drive.ask("disk/fileauth", { ...of, setting });
  const after = (await readAccess(owner, fileId)).share_auth as ShareAuth & Readonly<Record<string, object>>;
  expect(Object.keys(after["extra_auth_list"] ?? {}).sort()).toEqual([...names].sort());
  for (const [at, name] of names.entries())
    expect(after["extra_auth_list"]).toMatchObject({ [name]: [{ id: at + 1, auth: kDownload }] });

  const roleOf = async (who: Colleague): Promise<object> =>
    ((await readAccess(who, fileId)) as unknown as { role_info: { role: object } }).role_info.role;
  expect([await roleOf(owner), await roleOf(guest)]).toMatchObject([{ type: 7 }, { type: 2 }]);
});

test("who edits a space changes whom they have added, until the manager keeps that for themselves", async () => {
  await control.shareSpace(owner.vid, spaceId, guest.vid, kEdit);
  // Anybody but the two colleagues will do, as the space is the only thing changed.
  const third = (await control.members()).find(({ vid }) => vid !== owner.vid && vid !== guest.vid)?.vid ?? "";
  const ask = ({ drive }: Colleague, func: number, vid: string, auth: number): Promise<object> =>
    drive.ask("disk/spacemgr", { func, space_id: spaceId, auth_list: { info: [{ id: BigInt(vid), type: 1, auth }] } });
  await ask(guest, SpaceFunc.kSpaceAddMember, third, kEdit);
  await ask(guest, SpaceFunc.kSpaceBatchModifyAuth, third, kDownload);
  // The guest did not add the owner, so the change that worked for the third member is refused
  // here.
  await expect(ask(guest, SpaceFunc.kSpaceBatchModifyAuth, owner.vid, kDownload)).rejects.toThrow(String(notAllowed));
  const secure_setting = { add_member_only_admin: true };
  await owner.drive.ask("disk/spacemgr", {
    func: SpaceFunc.kModifySecureSetting,
    space_id: spaceId,
    auth_list: { secure_setting },
  });
  // The guest did add this member, so the refusal comes from the setting just saved.
  await expect(ask(guest, SpaceFunc.kSpaceBatchModifyAuth, third, kEdit)).rejects.toThrow(String(notAllowed));
});

test("people of another company are let in through the circle alone, and only to read", async () => {
  const [stranger] = await control.guests();
  const add = (more: object): Promise<{ new_auth_list: { info: object[] } }> =>
    owner.drive.ask("disk/spacemgr", {
      func: SpaceFunc.kSpaceAddMember,
      space_id: spaceId,
      auth_list: { info: [{ id: BigInt(stranger?.vid ?? 0), type: 1, ...more }] },
    });
  // The three attempts differ by one condition at a time: no circle, a circle with too high a
  // right, and a circle with the right to download.
  await expect(add({ auth: kDownload })).rejects.toThrow(String(DriveResult.noExternalContacts));
  await expect(add({ auth: kEdit, circle_id: 9n })).rejects.toThrow(String(notAllowed));
  const { new_auth_list: members } = await add({ auth: kDownload, circle_id: 9n });
  expect(members.info.at(-1)).toMatchObject({ auth: kDownload, corp_name: stranger?.companyName });
});

test("a space changes hands; who is removed or leaves no longer has it, though their department does", async () => {
  const spaceMgr = ({ drive }: Colleague, func: number, fields: object = {}): Promise<{ space: { auth: number } }> =>
    drive.ask("disk/spacemgr", { func, space_id: spaceId, ...fields });
  // The right of 0 is a default; where a right matters, the caller spreads this entry and sets
  // `auth` after it.
  const entry = (vid: string): object => ({ id: BigInt(vid), type: 1, auth: 0 });

  // A manager cannot leave before handing the space over.
  await expect(spaceMgr(owner, SpaceFunc.kExitSpace)).rejects.toThrow(String(notAllowed));
  await spaceMgr(owner, SpaceFunc.kSpaceManagerAbdicate, { user_info: entry(guest.vid) });
  // The former manager stays on as an editor until the new one removes them.
  expect((await spaceMgr(owner, SpaceFunc.kSpaceGetMyAuth)).space.auth).toBe(kEdit);
  await spaceMgr(guest, SpaceFunc.kSpaceDeleteMember, { auth_list: { info: [entry(owner.vid)] } });
  await expect(spaceMgr(owner, SpaceFunc.kGetSpaceInfo)).rejects.toThrow(String(noSuchSpace));
  // Added again with a lower right, so that leaving can be tried by somebody who is not the
  // manager.
  await spaceMgr(guest, SpaceFunc.kSpaceAddMember, { auth_list: { info: [{ ...entry(owner.vid), auth: kDownload }] } });
  await spaceMgr(owner, SpaceFunc.kExitSpace);
  expect((await control.spacesOf(owner.vid)).map(({ id }) => id)).not.toContain(spaceId);
});

/**
 * `why` is a fragment of the refusal that must name the path of the field at fault.
 */
const unsound = [
  { what: "a nested field that the record lacks", sent: { auth_list: { info: [{ id: 1n, authority: 3 }] } }, why: '"authority"' },
  { what: "a nested id as text", sent: { user_info: { id: "1" } }, why: '"user_info.id" is no id' },
  { what: "a record as a list", sent: { auth_list: { info: {} } }, why: '"auth_list.info" is no list' },
];
test.each(unsound)("refuses and records: $what", async ({ sent, why }) => {
  // Uses `post` to look at the result code itself, as `ask` rejects when a request is refused.
  expect((await owner.drive.post("disk/spacemgr", formOf({ func: SpaceFunc.kGetSpaceList, ...sent }))).ret).not.toBe(0);
  // The server records a request before it replies, so the last entry is the one just sent.
  expect((await control.requests()).at(-1)?.refusal).toContain(why);
});
