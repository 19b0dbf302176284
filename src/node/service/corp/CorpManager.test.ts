/*
 * Runs the company service of a signed-in member against a test server whose next answers the
 * tests can replace or cut off. One server serves the whole file, while the services are started
 * and signed in anew before each test and stopped after it. The tests queue a company list or a
 * statistic, let the service fetch it, and then look at what it answers and what it has kept in
 * the store.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { CorpManager } from "@/node/service/corp/CorpManager";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";

let rig: DriveServerRig;
let member: Member;
let runs: ServiceRuns;

beforeAll(async () => {
  rig = await DriveServerRig.start("companies");
  [member] = rig.world.company.members as [Member];
});
afterAll(() => rig.stop());
beforeEach(async () => {
  runs = new ServiceRuns(rig, new FakeShell(rig, member));
  await runs.start();
  await runs.signIn();
  // Waiting for the first list also keeps the sign-in's own request from using up an answer that a
  // test queues for itself.
  await vi.waitFor(async () => expect(await names(true)).not.toEqual([])); // the sign-in asks for them by itself
});
afterEach(() => {
  runs.stop();
  rig.world.faults.lift();
});

/** The server's next company list. */
function list(...companies: ReadonlyArray<{ readonly corpid: bigint; readonly name: string }>): void {
  // The ids are written into the text as bare digits from a bigint, so a large one reaches the
  // service without having been rounded.
  const corps = companies.map(({ corpid, name }) => `{"corpid":${corpid},"name":"${name}","vid":${member.vid}}`);
  const account = `{"uin":${member.vid},"nickname":"${member.name}","avatar":"","mobile":"${member.mobile}"}`;
  const text = `{"head":{"ret":0},"body":{"account":${account},"corp_list":[${corps.join()}]}}`;
  // The answer holds for one request, so each call of `list` belongs to the one `names(false)` or
  // `getCorpList(false)` that follows it.
  rig.world.faults.add({ peer: "drive", name: "disk/home", times: 1, misdeed: { kind: "text", text } });
}
const names = async (isLocal: boolean) =>
  (await runs.services.CorpManager.getCorpList(isLocal)).targetCorpList.map(({ corpInfo }) => corpInfo.name);

test("the companies of the last list are there without the server, also after a restart; a company that was left is not", async () => {
  // The company that the member is signed in to. A list has to contain it before the service takes
  // companies that are missing from it as left.
  const own = { corpid: rig.world.company.id, name: "云岭/科技" };
  list(own, { corpid: 7n, name: "旧公司" });
  expect(await names(false)).toEqual(["云岭/科技", "旧公司"]);
  await runs.services.CorpManager.updateCurFocusRoom("a-space");
  // 9007199254740993 is 2^53 + 1, which a double can't hold; rounded, it would end in 2. Company 7
  // is no longer in the list and so has to vanish from the store.
  list(own, { corpid: 9_007_199_254_740_993n, name: "新公司" });
  expect(await names(false)).toEqual(["云岭/科技", "新公司"]);

  // This fault has no `times`, unlike those of `list`, and stays until `lift` runs after the test.
  // The list that follows can come from nowhere but the store.
  rig.world.faults.add({ peer: "drive", misdeed: { kind: "cut" } });
  await runs.start();
  expect(await names(false)).toEqual(["云岭/科技", "新公司"]);
  expect((await runs.services.CorpManager.getCorpList(true)).targetCorpList[1]?.corpid).toBe("9007199254740993");
  expect(await runs.services.CorpManager.getLocalCorpInfoByCorpId()).toMatchObject({ focusRoomId: "a-space" });
  // Several fetches and a restart went by with the same account and company, and they have left
  // one entry.
  expect(await runs.preference.get("userInfoList")).toHaveLength(1);
});

test("a renamed company keeps its folder until somebody has renamed that too; another one of its name gets its own", async () => {
  // The flag's methods are not part of the type under which the services are handed out, hence the
  // cast to the class.
  const companies = runs.services.CorpManager as unknown as CorpManager;
  const { id: corpid, name } = rig.world.company;
  const own = { corpid, name };
  list(own, { corpid: 7n, name: "云岭/科技" });
  expect(await names(false)).toEqual([name, "云岭/科技"]);
  expect(companies.getCorpNameChangeFlag()).toBe(false);
  // Company 7 already has the folder "云岭_科技". The new name would give another one, so the flag
  // goes up while the folder stays.
  list(own, { corpid: 7n, name: "云岭集团" });
  expect(await names(false)).toEqual([name, "云岭集团"]);
  expect(companies.getCorpNameChangeFlag()).toBe(true);
  companies.setCorpNameChangeFlag();
  // Under its old name again, company 7 matches the folder it has kept, and the flag stays down.
  // Company 8 would need the same folder and gets "云岭_科技(1)".
  list(own, { corpid: 7n, name: "云岭/科技" }, { corpid: 8n, name: "云岭_科技" });
  const rows = (await companies.getCorpList(false)).targetCorpList.map(({ corpInfo }) => corpInfo as CorpItem);
  expect(rows.map(({ encodedCorpName }) => encodedCorpName)).toEqual([name, "云岭_科技", "云岭_科技(1)"]);
  expect(companies.getCorpNameChangeFlag()).toBe(false);
});

test("what the server leaves out of the statistics stays as it is known", async () => {
  const { CorpManager } = runs.services;
  await CorpManager.getCorpList(false);
  const known = await CorpManager.getCorpSetting(false);
  // Capacities are strings of digits, here 50 TiB in bytes; the expiry time is a number of
  // seconds, here 15 days.
  expect(known).toMatchObject({ isVip: true, corpMaxCapacity: String(50 * 1024 ** 4), filehubExpireTime: 15 * 86_400 });

  // The path comes as a number and must be ignored. The capacity is usable and too large for a
  // double, so its digits have to be kept as text.
  const text = '{"head":{"ret":0},"body":{"doc_default_path":5,"cur_corp_capacity":9007199254740993}}';
  rig.world.faults.add({ peer: "drive", name: "disk/getcorpstatistic", times: 1, misdeed: { kind: "text", text } });
  // The sync drive notes its folder's mark as soon as it begins.
  const changed = { ...known, corpCapacity: "9007199254740993", driveMark: expect.any(String) };
  expect(await CorpManager.getCorpSetting(false)).toEqual(changed);
  // The local answer is read from the store, which shows that the new capacity was written there
  // and not just returned.
  expect(await CorpManager.getCorpSetting(true)).toEqual(changed);
});
