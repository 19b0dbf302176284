/*
 * Runs the party manager against a rig that is opened on a fresh temporary folder for each test.
 * Rows get into the store in two ways: storeMembers writes them directly, and rig.sync brings in
 * the server's. Tests that edit then compare the stored rows with the server's, so a local change
 * that differs from what a sync brings would show up.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DriveResult } from "@/common/wire/results";
import type { MemberNode } from "@/node/model/db_model/contact_domain_model/patch";
import { idOf, openDirectoryRig, type DirectoryRig } from "@/node/service/party/directory.fixture";

let folder: string;
let rig: DirectoryRig;
let manager: DirectoryRig["manager"];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "nb-party-"));
  rig = await openDirectoryRig(folder);
  ({ manager } = rig);
});
afterEach(async () => {
  // Closed before its folder is deleted, since the rig was opened on it.
  await rig.close();
  rmSync(folder, { recursive: true });
});

/**
 * The manager hands out ids as text, so they are turned into strings once here for the
 * comparisons.
 */
const [root, research, testing] = [idOf(1), idOf(2), idOf(3)].map(String) as [string, string, string];
const [admin, lei, mei] = [idOf(10), idOf(11), idOf(12)].map(String) as [string, string, string];

/** Stores them without the server, each once for each department. */
const storeMembers = (...members: readonly MemberNode[]): Promise<void> =>
  rig.stored.store({ members: members.map((member) => ({ member: { corpid: rig.session.corpId, ...member } })) });

const names = (rows: ReadonlyArray<{ readonly name: string }> | undefined): string[] => (rows ?? []).map(({ name }) => name);

test("a department shows its members by their order as a number, then by name", async () => {
  await storeMembers(
    { vid: 1, partyid: 5, name: "丙", english_name: "bob" },
    { vid: 2, partyid: 5, name: "乙", partymember_order: 3 },
    { vid: 3, partyid: 5, name: "甲", partymember_order: 10 },
    { vid: 4, partyid: 5, name: "丁", english_name: "Ann" },
    { vid: 5, partyid: 5, name: "戊", disp_order: 7 },
    { vid: 6, partyid: 5, name: "己", english_name: "Cid" },
  );
  // As text, "3" would sort above "10"; as numbers 10 comes first. The disp_order of 7 doesn't
  // lift 戊 over the 3 of 乙. Case is ignored too: by character code "Cid" would stand before "bob".
  expect(names(await manager.getUsers(["5"]))).toEqual(["甲", "乙", "戊", "Ann(丁)", "bob(丙)", "Cid(己)"]);
  await storeMembers({ vid: 7, partyid: 6, name: "庚" }, { vid: 8, partyid: 7, name: "辛", english_name: "Émile" });
  const { userUinCount, memberInfoList } = await manager.getUsersCountAndUserInfoList(["6", "5"], { needLastPersonCount: 3 });
  // One member of 6 and six of 5 make 7. The list is cut to three and follows the order in which
  // the departments were asked for, so 庚 leads although 甲 has the higher order number.
  expect([userUinCount, names(memberInfoList)]).toEqual([7, ["庚", "甲", "乙"]]);
  // No department rows are stored in this test, so the search learns from this map alone that 7
  // lies below 5. The key runs across the bracket of the displayed name and differs in case even
  // in its accented letter.
  const below = { parentIdToPartyId: { "5": ["6", "7"] } };
  expect(names(await manager.searchUserDepartmentByPartyId("5", "éMILE(辛", below))).toEqual(["Émile(辛)"]);
});

test("the tree of departments and the places of members in it", async () => {
  await rig.sync();
  expect(await manager.getDepartments(0)).toEqual([{ name: "Acme", departmentId: root }]);
  const map = await manager.getPartyIdParentIdList();
  expect(map.parentIdToPartyId).toEqual({ "0": [root], [root]: [research], [research]: [testing] });
  expect(map.partyIdToParentId[testing]).toEqual({ partyid: research, partyname: "测试", selfPartyid: testing, level: 2 });
  // An unknown member gets an empty list here, whereas getUserDetail rejects for the same id.
  expect(await manager.getPartyIdMapByUinList([lei, "404"])).toEqual({ [lei]: [research, testing], "404": [] });
  // 李雷 is in both departments and so comes twice. Each row carries the key it was asked under as
  // rootPartyId, not the department the member was found in.
  expect(await manager.getUsersMap({ [research]: [research, testing] })).toEqual([
    expect.objectContaining({ userId: lei, rootPartyId: research }),
    expect.objectContaining({ userId: lei, rootPartyId: research }),
    expect.objectContaining({ userId: mei, rootPartyId: research }),
  ]);
  expect(await manager.getUserDetail(lei, testing)).toMatchObject({ name: "李雷", partyid: testing });
  expect(await manager.getUserDetail(lei)).toMatchObject({ name: "李雷", partyid: research });
  expect(await manager.getCurrentLoginUserDetail()).toMatchObject({ uin: admin, partyid: root });
  await expect(manager.getUserDetail("404")).rejects.toThrow("404");
  expect(names(await manager.searchUserDepartmentByPartyId(research, "测", map))).toEqual(["测试"]);
  expect(names(await manager.searchUserDepartmentByPartyId(testing, "李", map))).toEqual(["李雷"]);
});

test("a search gives recent contacts first and nobody twice", async () => {
  await rig.sync();
  // The main_partyid of 0 names no department, and the search below answers with the department of
  // the row instead.
  await storeMembers({ vid: 5, partyid: testing, name: "李四", main_partyid: 0 }, { vid: 6, partyid: 8, name: "50%" });
  // 李雷 has a row in research and another in testing, yet is found once.
  expect(await manager.searchUsers("李")).toEqual([
    { userId: lei, name: "李雷", iconurl: expect.any(String) },
    { userId: "5", name: "李四", iconurl: "", leaf: true, departmentId: testing, main_partyid: testing },
  ]);
  // The percent sign has to be taken literally; as a wildcard it would match every stored name.
  expect(names(await manager.searchUsers("%"))).toEqual(["50%"]);
  const found = await manager.searchUserDepartment("测");
  expect(found).toMatchObject([{ partyid: testing, parentid: research, party_name: "测试" }]);
});

test("what a manager edits shows at once, and is the server's after a sync", async () => {
  await rig.sync();
  const { id } = await manager.insertGroup({ party_name: "设计", parent_party_id: root });
  await manager.updateGroup({ party_name: "创意", partyid: id });
  const mobile = "13800000000";
  const added = await manager.insertUser({ name: "新人", mobile, partyids: [id, testing] });
  const vid = added[0]!.userId;
  // One row comes back for each department, its id made of the department first and then the
  // member.
  expect(added.map((row) => row.id)).toEqual([`${id}_${vid}`, `${testing}_${vid}`]);
  // The member leaves testing, stays in the new group and joins the root.
  await manager.updateUser({ updateUserId: vid, name: "旧人", mobile, partyids: [root, id], delPartyIdList: [testing] });
  expect(await manager.getPartyListByUin(vid)).toMatchObject([{ name: "创意" }, { name: "Acme" }]);
  await manager.deleteUser({ vids: [lei, mei], partyids: [testing] });
  // Compared before any sync, so the edits themselves must have left the same member rows that the
  // server holds.
  expect((await rig.storedRows()).members).toEqual(rig.serverRows().members);
  // 李雷 keeps a place in research, while 韩梅梅's id yields nothing once testing is gone from it.
  expect(names(await manager.getMemberInfoList({ type: 1, memberList: [lei, mei, vid] }))).toEqual(["李雷", "旧人"]);

  // The edit above kept the mobile number with 旧人, so a second member can't take it.
  await expect(manager.insertUser({ name: "另一", mobile, partyids: [id] })).rejects.toMatchObject({
    ret: DriveResult.mobileTaken,
  });
  // The member was in this group and in the root, so only the root is left.
  await manager.deleteGroup({ partyids: [id] });
  expect(await manager.getPartyIdListByUin(vid)).toEqual([root]);
  await rig.sync();
  expect(await rig.storedRows()).toEqual(rig.serverRows());
});

test("what a form says of a member comes back, and who is taken out of all departments is gone", async () => {
  await rig.sync();
  const form = { name: "新人", english_name: "New", userid: "new", gender: 1, mobile: "61234567", internation_code: "852" };
  const more = { tel: "0571-1", addr: "江陵路", position: "P7", alias: "new@acme.example", partyids: [research, testing] };
  const [added] = await manager.insertUser({ ...form, ...more });
  const vid = added!.userId;
  await rig.sync();
  // Several fields come back under other names: userid as acctid, tel as phone, addr as address
  // and alias as emailaddr. The gender goes in as the number 1 and is read as text.
  expect(await manager.getUserDetail(vid, testing)).toMatchObject({
    name: "新人",
    english_name: "New",
    acctid: "new",
    gender: "1",
    mobile: "61234567",
    internation_code: "852",
    phone: "0571-1",
    address: "江陵路",
    position: "P7",
    emailaddr: "new@acme.example",
    partyid: testing,
  });
  // Only the alias collides here, as the name is new and no mobile number is given.
  const taken = manager.insertUser({ name: "另一", alias: more.alias, partyids: [research] });
  await expect(taken).rejects.toMatchObject({ ret: DriveResult.emailTaken });
  await manager.deleteUser({ vids: [vid], partyids: [research, testing] });
  // With both places gone the member's own row goes too, and the profile is undefined rather than
  // an error.
  expect(await manager.getUserProfile(vid)).toBeUndefined();
  await rig.sync();
  expect(await rig.storedRows()).toEqual(rig.serverRows());
});

test("friends are listed and searched; without the server there are none, and no rights", async () => {
  const friends = await manager.getTkFriend();
  expect(names(await manager.searchTkFriend("mia"))).toEqual(["Mia Fontaine"]);
  await manager.inviteTkFriend(friends.map(({ userId }) => userId));
  expect((await manager.inviteScanCode()).invite_url).not.toBe("");
  expect(await manager.checkManagerAuth({ vid: admin })).toMatchObject({ is_manager: 1, is_diskcorp: true });
  // From here on requests fail, so whatever needs an answer from the server has to come before
  // this.
  rig.onRequest = () => {
    throw new Error("offline");
  };
  expect(await manager.getTkFriend()).toEqual([]);
  // Without an answer both rights are the number 0, even for the admin who had them above.
  expect(await manager.checkManagerAuth({ vid: admin })).toEqual({ is_manager: 0, is_diskcorp: 0 });
  // Unlike the list, an invitation passes the failure on, so the caller doesn't take it for sent.
  await expect(manager.inviteTkFriend(["friend-1"])).rejects.toThrow("offline");
});
