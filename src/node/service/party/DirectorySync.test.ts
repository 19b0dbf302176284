/*
 * Checks that the local store ends up equal to the server's directory, whatever happens on the
 * way: changes, broken downloads, expired sessions, odd replies. Most tests change rig.server,
 * sync through expectInStep and compare the rows of both sides. Events in the middle of a download
 * are brought in through rig.onRequest, often by way of onList. Each test has its own folder and
 * rig, so nothing carries over; the last one also starts whole services against a drive server.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { Hxcorplogic_ArchNodeType as NodeType, Vorlix_PartyFunc as PartyFunc } from "@/common/wire/directory";
import { outOfSession } from "@/common/wire/session";
import { idOf, openDirectoryRig, type DirectoryRig } from "@/node/service/party/directory.fixture";
import { sortPatches } from "@/node/service/party/sortPatches";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import { memberFacts } from "../../../../standins/company/directoryChanges";

let folder: string;
/**
 * Assigned anew before each test, and once within a test that opens a second rig on the same
 * folder. afterEach closes whichever is current.
 */
let rig: DirectoryRig;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "nb-party-"));
  rig = await openDirectoryRig(folder);
});
afterEach(async () => {
  // The rig works on the folder, so it is closed before the folder is removed.
  await rig.close();
  rmSync(folder, { recursive: true });
});

/**
 * Compares all rows and not just the changed ones, so it suits any change and also notices rows
 * that should have gone. Success alone is not enough: a sync may report it and still leave
 * different rows.
 */
async function expectInStep(): Promise<void> {
  expect(await rig.sync()).toBe("GETPARTY_SUCCESS");
  expect(await rig.storedRows()).toEqual(rig.serverRows());
}

/** Happens when data of the nth list of nodes is asked for. */
function onList(nth: number, happen: () => unknown): void {
  // Counting starts with the call to onList and begins at 1; other kinds of request do not count.
  // Setting onRequest replaces an earlier handler, so one event can wait at a time.
  let lists = 0;
  rig.onRequest = async (_path, { func }) => {
    if (func === PartyFunc.kGetArchNodeData && ++lists === nth) await happen();
  };
}

const addMembers = (count: number, more?: { address: string }): void => {
  for (let n = 0; n < count; n += 1) rig.server.addMember(memberFacts(`成员 ${n}`, [idOf(2)], more));
};

test("the store follows every change of the server's directory", async () => {
  const { server, manager } = rig;
  // An empty version means that nothing has been stored yet.
  expect(await manager.getCliVersion()).toBe("");
  await expectInStep();
  expect(await manager.getCliVersion()).not.toBe("");
  // Kept as functions so that each change is made and synced before the next one. The order
  // matters: department 3 gets a child, a new name and a new parent before it is removed, and
  // member 11 is renamed and moved before being removed.
  const changes: Array<() => unknown> = [
    () => server.addMember(memberFacts("新人", [idOf(1), idOf(2), idOf(3)])),
    () => server.changeMember(idOf(11), { name: "李磊" }),
    () => server.changeMember(idOf(11), { departmentIds: [idOf(1)] }),
    () => server.changeMember(idOf(12), { departmentIds: [idOf(3), idOf(2)] }),
    () => server.addDepartment("设计", idOf(3)),
    () => server.changeDepartment(idOf(3), { name: "质量", parentId: idOf(1) }),
    () => server.removeDepartment(idOf(3)),
    () => server.removeMember(idOf(11)),
  ];
  for (const change of changes) {
    change();
    await expectInStep();
  }
});

test("long lists come in parts of more than 2 MiB, and each node keeps its own version", async () => {
  // The character takes 3 bytes in UTF-8, so one address has 3,000 bytes and 1,100 of them have
  // 3,300,000, which is above the 2,097,152 of 2 MiB.
  addMembers(1_100, { address: "长".repeat(1_000) });
  await expectInStep();
  // Looks at the last member of the company, so a download that stops early or cuts an address
  // short is noticed.
  const stored = await rig.stored.users.getUserByUinList(rig.session.corpId, [String(rig.company.members.at(-1)!.vid)]);
  expect(stored[0]!.address).toHaveLength(1_000);
});

test("while everything comes anew, and when that breaks off, the old directory answers", async () => {
  const { manager, directoryStores, session, stored, company } = rig;
  await expectInStep();
  // Taken before the members are added: these are the rows and the version that must go on
  // answering during the download and after its failure.
  const [old, version] = [rig.serverRows(), await manager.getCliVersion()];
  // More than fit in one list, so there is a second one for the event below to wait for.
  addMembers(1_100);
  let meanwhile: unknown;
  onList(2, async () => {
    // Reads the directory half-way through the download, and then takes the ticket away so that
    // the rest fails.
    meanwhile = await rig.storedRows();
    await directoryStores.forgetContactTicket();
  });
  await expect(manager.forceInitDownloadAddressBookV3()).rejects.toThrow();
  directoryStores.setContactTicket("ticket", session.vlUin);
  expect(meanwhile).toEqual(old);
  expect([await rig.storedRows(), await manager.getCliVersion()]).toEqual([old, version]);
  // The table does hold members of the unfinished download, although storedRows above still gives
  // the old directory. This shows that new rows are written beside the old ones and not yet shown.
  expect((await stored.users.getAll()).length).toBeGreaterThan(900); // what has come by then
  await expectInStep();
  // An exact count: neither the old rows nor those of the broken download may be left over.
  expect(await stored.users.getAll()).toHaveLength(company.members.length);
});

test("a store that is damaged is filled anew by itself", async () => {
  await expectInStep();
  const { directoryStores, manager, session } = rig;
  await directoryStores.forgetContactTicket();
  // The ticket is swapped for a different one, after which the store is expected to count as
  // damaged.
  directoryStores.setContactTicket("another ticket", session.vlUin);
  // Asked for before the version is read. No sync is started by hand here, so reading the version
  // has to set off the refill, and its end must not be missed.
  const filled = rig.nextEnd();
  expect(await manager.getCliVersion()).toBe("");
  expect(await filled).toBe("GETPARTY_SUCCESS");
  expect(await rig.storedRows()).toEqual(rig.serverRows());
});

test("a sync that breaks off is taken up where it was", async () => {
  await expectInStep();
  const before = await rig.manager.getCliVersion();
  addMembers(1_100);
  onList(2, () => rig.directoryStores.forgetContactTicket());
  expect(await rig.sync()).toBe("GETPARTY_ERROR");
  rig.directoryStores.setContactTicket("ticket", rig.session.vlUin);
  // Of the 1,100 additions the first list brought 1,000, and these are kept together with their
  // version. The next sync has the remaining 100 to fetch.
  expect(Number(await rig.manager.getCliVersion())).toBe(Number(before) + 1_000);
  await expectInStep();
});

test("what pages and others change while everything is downloaded is stored once, as it is in the end", async () => {
  const { manager, server } = rig;
  const member = { type: NodeType.E_ARCH_NODE_USER, vid: String(idOf(12)), partyid: String(idOf(3)) };
  // All four changes fall into the first list's request. Three go through the manager and the last
  // one straight to the server, as if somebody else had made it. Member 12 is first read as they
  // were and then changed, so the older copy must not win in the end.
  onList(1, async () => {
    await manager.updateUserInfo([member]);
    await manager.insertUser({ name: "新人", partyids: [String(idOf(2)), String(idOf(3))] });
    await manager.deleteUser({ vids: [String(idOf(11))], partyids: [String(idOf(2))] });
    server.changeMember(idOf(12), { name: "韩梅梅", departmentIds: [idOf(3), idOf(1)] });
    rig.onRequest = () => {};
  });
  await manager.forceInitDownloadAddressBookV3();
  expect(await rig.storedRows()).toEqual(rig.serverRows());
});

test("a member who is renamed and moved while everything is downloaded has the new name", async () => {
  let asked = 0;
  rig.onRequest = (_path, { func }) => {
    // Waits for the second question about changes, so the rename and the move arrive after the
    // sync has begun. It happens once, as the count equals 2 only once.
    if (func === PartyFunc.kGetArchChange && ++asked === 2)
      rig.server.changeMember(idOf(12), { name: "韩梅梅", departmentIds: [idOf(1)] });
  };
  await expectInStep();
});

test("a server whose version grows without a change is not asked for ever", async () => {
  await expectInStep();
  // Each answer claims a version one higher than the one asked about, but brings no nodes. A sync
  // that went on until the versions agreed would never end, and the test would time out.
  rig.server.changesAfter = (seq) => ({ nodes: [], upTo: seq + 1 });
  expect(await rig.sync()).toBe("GETPARTY_SUCCESS");
});

test("a reply that says nothing of the directory is no success", async () => {
  // The cast gets an empty version past the types. A reply without a usable version must not pass
  // for a directory that is up to date.
  rig.server.changesAfter = () => ({ nodes: [], upTo: "" as never });
  expect(await rig.sync()).toBe("GETPARTY_ERROR");
});

test("when the quick download fails, the patient one brings the same", async () => {
  rig.onRequest = (path, { func }) => {
    // Fails node data on this one path only. Requests on other paths go through, so the download
    // can succeed just by the other way.
    if (path === "diskaddr/party" && func === PartyFunc.kGetArchNodeData) throw new Error("out of order");
  };
  await expectInStep();
});

test("a server that does not know the client's version has its directory stored anew", async () => {
  await expectInStep();
  // These three are synced into the store, which puts the client's version ahead of what the next
  // server knows.
  addMembers(3);
  await expectInStep();
  await rig.close();
  rig = await openDirectoryRig(folder); // its server knows nothing of the three
  await expectInStep();
});

test("a run ends with the session that began it, and tells nobody", async () => {
  const { manager, signIn, stored } = rig;
  let ended: Promise<void> | undefined;
  // The promise is kept but not awaited in the handler, so the request goes on while the member is
  // leaving. The test waits for it further down, before it looks at what is left.
  onList(1, () => void (ended = signIn.leave()));
  await expect(manager.forceInitDownloadAddressBookV3()).rejects.toThrow("signed in");
  await ended;
  expect(rig.told).toEqual([]);
  // Still empty, so the run that was cut off has not left a version that a later session could
  // take for a finished download.
  expect(await stored.readVersion()).toBe("");
});

test("a member who has left a department keeps the name, whatever the server says of them", async () => {
  await expectInStep();
  // The move is made on the server and not synced, so the store still has the member in department
  // 2 when updateUserInfo asks about that place.
  rig.server.changeMember(idOf(11), { departmentIds: [idOf(3)] });
  const left = { type: NodeType.E_ARCH_NODE_USER, vid: String(idOf(11)), partyid: String(idOf(2)) };
  // The answer marks the place as deleted. Only that link may go: the name stays, and department 3
  // is the one that remains.
  expect(await rig.manager.updateUserInfo([left])).toMatchObject([{ is_delete: true }]);
  expect(await rig.manager.getUserProfile(left.vid)).toMatchObject({ name: "李雷" });
  expect(await rig.manager.getPartyIdListByUin(left.vid)).toEqual([String(idOf(3))]);
});

test("both spellings of a member's fields are read; references to other companies are left out", () => {
  // The first member uses uin, emailaddr and iconurl, the last one vid, email and icon_url. Both
  // must come out with the latter names, and the company reference between them must land in
  // neither list.
  const { members, departments } = sortPatches([
    { node_type: NodeType.E_ARCH_NODE_USER, member: { uin: 1, emailaddr: "a", iconurl: "i" } as object },
    { node_type: NodeType.E_ARCH_NODE_CORP_REF },
    { node_type: NodeType.E_ARCH_NODE_USER, member: { vid: 2, email: "b", icon_url: "j" } },
  ]);
  expect(members.map(({ member }) => [member.vid, member.email, member.icon_url])).toEqual([
    [1, "a", "i"],
    [2, "b", "j"],
  ]);
  expect(departments).toEqual([]);
});

test("a session that runs out before binary data comes is renewed, and the download goes on", async () => {
  const drive = await DriveServerRig.start("directory");
  onTestFinished(() => drive.stop());
  const { world } = drive;
  const shell = new FakeShell(drive, world.company.members[0]!);
  const runs = new ServiceRuns(drive, shell);
  const { LoginManager, CorpManager, PartyManager } = await runs.start();
  onTestFinished(() => runs.stop());
  await runs.signIn();
  await CorpManager.getCorpList(false);
  await LoginManager.checkContactTicket();
  // The first request asks for the list; the binary one after it finds the session gone.
  for (const misdeed of [{ kind: "delay", delayMs: 0 }, { kind: "runOut" }] as const)
    world.faults.add({ peer: "drive", name: "disk/party", times: 1, misdeed });
  // Marked after signing in and the other preparations, so only requests from the download itself
  // are counted below.
  const before = drive.lastRequest();
  await PartyManager.forceInitDownloadAddressBookV3();
  const all = world.company.departments.map(({ id }) => String(id));
  expect(await PartyManager.getUsersCount(all)).toBe(world.company.members.length);
  const answers = drive.requestsSince(before).filter(({ name }) => name === "disk/party");
  // Five requests in all: the harmless first one, the one that finds the session gone, and three
  // more that show the download going on after the renewal.
  expect(answers.map(({ answer }) => answer)).toEqual(["0", `${outOfSession}`, "page", "0", "0"]);
  expect(shell.called).toContain("broadcast GETPARTY_SUCCESS");
});
