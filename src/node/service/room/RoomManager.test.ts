/*
 * Runs the room service against a test drive server, a real folder and real tables, and compares
 * what the three hold after each change. All tests share one member, so spaces left by one test
 * are still there in the next; expectations therefore look for particular ids or compare lists
 * with each other. Folder work goes on after a call has returned, which is why `settled` is
 * awaited before the disk is looked at. The hook and the misbehaviour that a test sets up are
 * undone after each one.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { SpaceInfo } from "@/common/contract/roomManager";
import { DriveResult } from "@/common/wire/results";
import { OperationCodes, Vldiskfilecomm_AuthType as AuthType, Vorlix_SpaceMgrFunc as Func } from "@/common/wire/spaces";
import { RecentFileItem } from "@/node/model/db_model/user_domain_model/RecentFileItem";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

let member: TestMember;
let rooms: TestMember["RoomManager"];

beforeAll(async () => {
  member = await openTestMember();
  rooms = member.RoomManager;
});
afterAll(() => member.close());
afterEach(async () => {
  member.beforeAnswer = async () => {};
  await member.control.behave();
});

/**
 * The 0 and the empty `vid` make the service fall back to the signed-in account. With `isLocal`
 * the answer comes from the stored rows alone, without a request.
 */
const list = (isLocal = false): Promise<readonly SpaceInfo[]> =>
  rooms.getRoomListExceptTrashRoomForAuthResult({ corpid: 0, vid: "" }, isLocal);
const at = (...names: string[]): string => join(member.folder, ...names);
/**
 * Matches by beginning, so "共享" also finds "共享(1)" and a folder renamed on leaving.
 */
const folders = (name: string): string[] =>
  readdirSync(member.folder)
    .filter((folder) => folder.startsWith(name))
    .sort();
/** Folders are made and renamed after the answer. */
const settled = (): Promise<void> => rooms.ensureDirOfAllRoom();
/**
 * Yields ids in display order, each with whether it is in quick access. A `top_pos` of 2 ranks as
 * 2 and a `pos` of 1 as 1000001, so quick access comes first; spaces with neither are left out.
 * The numbers themselves are not returned, so gaps in the stored places don't matter. `false` or
 * `undefined` gives an empty list.
 */
const orderOf = (spaces: readonly SpaceInfo[] | false | undefined): string[] => {
  const shared = (spaces || []).filter(({ pos, top_pos }) => pos + top_pos > 0);
  const rank = ({ pos, top_pos }: SpaceInfo): number => (top_pos || 1e6) + pos;
  return shared.sort((one, other) => rank(one) - rank(other)).map(({ space_id, top_pos }) => `${space_id} ${top_pos > 0}`);
};

test("a colleague's space comes with its rights, follows its name, and goes when it is taken away", async () => {
  const { control, colleague, tables, vid } = member;
  // Two spaces of one name, so that one of the folders needs an index.
  const [id, twin] = [await control.addSpace(colleague, "共享"), await control.addSpace(colleague, "共享")];
  const found = (await list()).find(({ space_id }) => space_id === id);
  expect(found?.role_info?.allow_operations).toContain(OperationCodes.kOperation_SpaceUploadObj);
  expect(found?.role_info?.allow_operations).not.toContain(OperationCodes.kOperation_SpaceDelete);
  expect(found?.auth_list?.info.map((entry) => entry.id)).toContain(colleague);
  await settled();
  expect(folders("共享")).toEqual(["共享", "共享(1)"]);

  // A file row and a recent entry inside the space, to see both go once the space is taken away.
  const file = fileItem("a.txt", { space_id: id, father_id: id });
  await tables.files.save(file, "test");
  await tables.recentFiles.addRecentFileItems([RecentFileItem.setup(member.corpId, file)]);
  // Which twin got the plain folder name is read from its row, not assumed.
  const folder = at((await tables.rooms.getRoomByRoomId(id))?.indexedDriveRoomName ?? "");
  writeFileSync(join(folder, "a.txt"), "a");
  // The slash can't stand in a folder name: the list must show it as given, while the folder and
  // the `drivePath` of the file have "_" in its place.
  await control.renameSpace(colleague, id, "改名/后");
  expect((await list()).map(({ name }) => name)).toContain("改名/后");
  await settled();
  expect(readFileSync(at("改名_后", "a.txt"), "utf8")).toBe("a");
  expect((await tables.files.getFileItemByRemoteFileId("a.txt"))?.drivePath).toBe("Acme/改名_后/a.txt");

  // Both twins are taken away, but only the first has a file on disk, so only its folder may
  // remain, under a new name.
  for (const space of [id, twin]) await control.shareSpace(colleague, space, vid, AuthType.kNoAuth);
  const left = (await list()).map(({ space_id }) => space_id);
  expect([left.includes(id), left.includes(twin)]).toEqual([false, false]);
  expect(await tables.files.listFileItemBySpaceId(id)).toEqual([]);
  expect(await tables.recentFiles.getRecentFileItemByCorpId(member.corpId)).toEqual([]);
  await settled();
  // What the member has put there is nowhere else.
  expect([...folders("共享"), ...folders("改名")]).toEqual(["改名_后（已退出）"]);
});

test("a new right in a space ends what was stored of the files there, and of no others", async () => {
  const { control, colleague, tables, vid } = member;
  const ids = [await control.addSpace(colleague, "given"), await control.addSpace(colleague, "as before")];
  // Stores the rights as they are now; the second list can only notice a change against these.
  await list();
  const role_info_raw_json = '{"allow_operations":[]}';
  await tables.files.save(ids.map((id) => fileItem(`in ${id}`, { space_id: id, father_id: id, role_info_raw_json })), "test"); // prettier-ignore
  await control.shareSpace(colleague, ids[0]!, vid, AuthType.kPreviewOnly);
  await list();
  const rows = await tables.files.getFilesInOrder(ids.map((id) => `in ${id}`));
  // An empty text means that the stored rights were dropped. The second space kept its right, so
  // its row must be untouched.
  expect(rows.map((row) => row.role_info_raw_json)).toEqual(["", role_info_raw_json]);
});

test("an answer without spaces costs no space, no row and no folder", async () => {
  const before = await list();
  const text = '{"head":{"ret":0,"msg":""},"body":{}}';
  // Once only: the next list gets this answer, and the one after it reads just the store, which
  // shows that no row was lost either.
  await member.control.misbehave({ peer: "drive", name: "disk/spacemgr", times: 1, misdeed: { kind: "text", text } });
  expect(await list()).toEqual(before);
  expect(await list(true)).toEqual(before);
});

test("a list that was on its way while a space was created does not take it away again", async () => {
  let isHeld = true;
  // Holds back only answers to list requests; the creation below has to get through meanwhile.
  member.beforeAnswer = async ({ func }) => {
    if (func === Func.kGetSpaceList) await vi.waitUntil(() => !isHeld);
  };
  // Deliberately not awaited: it stays pending until `isHeld` is cleared, after the space has been
  // created.
  const late = list();
  const members = [JSON.stringify({ id: member.colleague, type: 1, auth: AuthType.kEdit, circleId: "0" })];
  const created = await rooms.createRoomForAuthResult(member.corpId, member.vid, "新的", 2, members);
  expect(created).toMatchObject({
    ret: 0,
    name: "新的",
    pos: 1,
    top_pos: 0,
    operatorAuth: AuthType.kManage,
    isNoticeAddMember: true,
  });
  isHeld = false;
  const listed = await late;
  expect(listed.map(({ space_id }) => space_id)).toContain(created.space_id);
  // The late list must also leave the places as a new request reports them, not merely keep the
  // new space.
  expect(orderOf(listed)).toEqual(orderOf(await list()));
  expect((await member.control.spacesOf(member.colleague)).map(({ id }) => id)).toContain(created.space_id);
});

test("places are the server's after each change: quick access, out of it again, sorted", async () => {
  const normal = (await list()).filter(({ pos }) => pos > 0).map(({ space_id }) => space_id);
  // Each change starts from what the one before it left. At the sort, `second` is still in quick
  // access, so it is missing from the normal order given there.
  const [first = "", second = "", third = "", ...others] = normal;
  for (const change of [
    () => rooms.stickRoomByRoomId(first, true),
    () => rooms.stickRoomByRoomId(second, true),
    () => rooms.stickRoomByRoomId(first, false),
    () => rooms.sortRoomByRoomIds({ normal: [third, first, ...others] }),
  ]) {
    const changed = orderOf(await change());
    // The store is compared first, because the plain `list()` on the next line fetches and would
    // cover up a wrong local order.
    expect(changed).toEqual(orderOf(await list(true)));
    expect(changed).toEqual(orderOf(await list()));
  }
  // Nothing to sort gives `undefined`, unlike the `false` of a refused change below.
  expect(await rooms.sortRoomByRoomIds({})).toBeUndefined();
  const before = await list(true);
  await member.control.misbehave({ peer: "drive", misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
  expect(await rooms.stickRoomByRoomId(third, true)).toBe(false);
  expect(await list(true)).toEqual(before);
});

test("an own space: renamed, muted, its members changed, and left without a trace", async () => {
  const { corpId, vid, colleague } = member;
  const { space_id: id } = await rooms.createRoomForAuthResult(corpId, vid, "一", 0, []);
  expect((await rooms.shieldRoomByRoomId(id, true)).shield).toBe(true);
  const change = { corpid: "", room_id: id, vid: "", func: Func.kSpaceAddMember, auth_type: "" as const };
  const added = await rooms.updateAuthList({ ...change, auth_list: [{ id: colleague, type: 1, auth: AuthType.kManage }] });
  expect(added.auth_list?.info).toContainEqual(expect.objectContaining({ id: colleague, auth: AuthType.kManage }));

  // Takes the name that the space is about to get, so its folder can't be renamed yet.
  mkdirSync(at("二")); // somebody else's folder
  writeFileSync(at("二", "b.txt"), "b");
  await settled();
  expect(await rooms.renameRoom(corpId, id, "二")).toBe(true);
  await settled();
  // The server has the new name already, but the row must go on pointing at the folder that really
  // exists, and the other folder must keep its file.
  expect((await member.tables.rooms.getRoomByRoomId(id))?.drivePath).toBe("Acme/一");
  expect(readFileSync(at("二", "b.txt"), "utf8")).toBe("b");
  // With the name free again, the next round has to catch up on the rename.
  rmSync(at("二"), { recursive: true });
  await list();
  await settled();
  expect([existsSync(at("一")), existsSync(at("二"))]).toEqual([false, true]);

  expect((await list(true)).find(({ space_id }) => space_id === id)).toMatchObject({ name: "二", shield: true });
  expect(await rooms.deleteRoom("disband", id)).toBe(true);
  await settled();
  // The row is gone by now, so this check has to ask the server before it can call the space
  // invalid.
  expect([existsSync(at("二")), await rooms.checkRoomIdIsValid(id)]).toEqual([
    false,
    { isValid: false, message: "该空间已解散或你已退出该空间", showMessage: true },
  ]);
});

test("what only the member has in the folder of a space stays when they leave that", async () => {
  const { control, vid, colleague } = member;
  // Joins a colleague's space, puts in a file if one is named, and leaves. The pair tells whether
  // the old folder is still there and whether the renamed one is, with that file in it.
  const leave = async (name: string, unsent?: string) => {
    const id = await control.addSpace(colleague, name);
    await control.shareSpace(colleague, id, vid, AuthType.kDownload);
    await list();
    await settled();
    if (unsent !== undefined) writeFileSync(at(name, unsent), "notes");
    await rooms.deleteRoom("exit", id);
    await settled();
    return [existsSync(at(name)), existsSync(at(`${name}（已退出）`, unsent ?? ""))];
  };
  // With a file that was never sent the folder is kept under its new name; an empty one goes
  // without a trace.
  expect([await leave("有", "a.txt"), await leave("无")]).toEqual([
    [false, true],
    [false, false],
  ]);
});

test("a refusal inside a successful answer fails with its code, and nothing is stored", async () => {
  // The head reports success and the body even carries a space, so code that looked only at the
  // head would store "x".
  const text = '{"head":{"ret":0,"msg":""},"body":{"err_code":-70002,"space":{"auth":3,"cinfo":{"space_id":"x","name":"x"}}}}';
  await member.control.misbehave({ peer: "drive", name: "disk/spacemgr", misdeed: { kind: "text", text } });
  await expect(rooms.createRoomForAuthResult(member.corpId, member.vid, "x", 0, [])).rejects.toMatchObject({ ret: -70002 });
  expect(await member.tables.rooms.getRoomByRoomId("x")).toBeNull();
});

test("a space whose folder is not known is left without touching the company's folder", async () => {
  const { space_id: id } = await rooms.createRoomForAuthResult(member.corpId, member.vid, "无", 0, []);
  await settled();
  // With an empty name the path of the space's folder would be that of the company's folder, as
  // `at("")` shows; removing it would take every other space along.
  await member.tables.rooms.updateIndexedDriveRoomName(id, "");
  await rooms.deleteRoom("disband", id);
  await settled();
  expect(existsSync(at("无"))).toBe(true);
});
