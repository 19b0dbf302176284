import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { setLogSink } from "@/common/logsink";
import { outOfSession } from "@/common/wire/session";
import { SpaceType } from "@/common/wire/spaces";
import { SignedOutError } from "@/node/service/login/SignedOutError";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import { issueServerCertificate } from "../../../standins/certificates";
import type { Member } from "../../../standins/company/company";

/**
 * Collects over the whole file and is not emptied between tests, so the last test also searches
 * what the earlier ones logged.
 */
const logged: string[] = [];
let rig: DriveServerRig;
let member: Member;
let colleague: Member;
let shell: FakeShell;
let runs: ServiceRuns;

beforeAll(async () => {
  rig = await DriveServerRig.start("services");
  // The cast promises two members; with a smaller company, colleague would be undefined.
  [member, colleague] = rig.world.company.members as [Member, Member];
  setLogSink(({ msg }) => logged.push(msg.join(" ")), process.pid);
});
afterAll(() => rig.stop());
beforeEach(async () => {
  shell = new FakeShell(rig, member);
  runs = new ServiceRuns(rig, shell);
  await runs.start();
});
afterEach(() => {
  runs.stop();
  // The world is shared, so a fault left in place would hit the sign-in of the next test.
  rig.world.faults.lift();
});

const listSpaces = (isLocal = false) =>
  runs.services.RoomManager.getRoomListExceptTrashRoomForAuthResult(
    { corpid: 0, vid: "", individual_room: true, getDocSpaceFlag: false },
    isLocal,
  );
const namesSince = (after: number) => rig.requestsSince(after).map(({ name }) => name);

test("a member signs in with a code and sees the company and its spaces, every id to the digit", async () => {
  const { company, journal } = rig.world;
  // Checked before signing in: the start made in beforeEach has already asked for the window, as
  // there was no session to go on with.
  expect(shell.called).toContain("openLoginWindow");
  await runs.signIn();
  const { targetUser, targetCorpList, currentCorpId } = await runs.services.CorpManager.getCorpList(false);
  expect(currentCorpId).toBe(String(company.id));
  expect(targetCorpList).toMatchObject([{ corpid: currentCorpId, corpInfo: { vid: String(member.vid), name: company.name } }]);
  expect(targetUser).toMatchObject({ vlUin: String(member.vid), nickname: member.name });
  // The session id is in the shell's cookies and must not leak into what pages receive.
  expect(JSON.stringify(targetUser)).not.toContain(shell.cookies["nimbra_sid"]);

  const spaces = await listSpaces();
  const open = company.spacesOf(member).filter(({ type }) => type !== SpaceType.spaceRecycle);
  // Both sides are sorted because the order of spaces is not part of the promise.
  expect(spaces.map((space) => space.space_id).sort()).toEqual(open.map((space) => space.id).sort());
  expect(spaces.map((space) => [space.operatorAuth, space.create_corp_id])).toContainEqual([3, String(company.id)]);
  // Looks at the whole journal, so it counts on running before the tests that end sessions or add
  // faults.
  expect(journal.find({}).filter(({ refusal }) => refusal !== "")).toEqual([]);
});

test("the next start goes on with the session, without a new sign-in", async () => {
  await runs.signIn();
  // Signing in resolves before the spaces are stored. Waiting here also keeps those background
  // requests out of the count taken next.
  await vi.waitFor(async () => expect(await listSpaces(true)).not.toEqual([])); // no window has asked for them
  const before = rig.lastRequest();
  await runs.start();
  expect(await listSpaces()).not.toEqual([]);
  // Exactly one request: any call to sign in or renew the session would add a name to this list.
  expect(namesSince(before)).toEqual(["disk/spacemgr"]);
  expect(shell.called).not.toContain("openLoginWindow");
});

/**
 * The changes are functions because shell, runs and colleague get their values after this table is
 * built. Each is applied between two runs on the same profile.
 */
const noRestore: Array<{ name: string; change: () => unknown }> = [
  { name: "the host app is signed in to another company", change: () => (shell.corpId = "7") },
  { name: "the host app has another member of the company", change: () => (shell.vid = colleague.vid) },
  { name: "the member has signed out", change: () => runs.services.LoginManager.loginOut() },
  { name: "the key of the stored secrets is lost", change: () => rmSync(join(runs.userData, "seal.key")) },
];
test.each(noRestore)("the next start asks for a sign-in when $name", async ({ change }) => {
  await runs.signIn();
  await change();
  await runs.start();
  expect(shell.called).toContain("openLoginWindow");
  // Called inside a function since the error is thrown at once and not as a rejected promise.
  expect(() => runs.services.CorpManager.getCorpList(true)).toThrow(SignedOutError);
});

test("a session that runs out under ten requests at once leaves ten right answers", async () => {
  await runs.signIn();
  const listIds = async () => (await listSpaces()).map(({ space_id }) => space_id); // the company's name may come a moment later
  const ids = await listIds();
  rig.world.sessions.end(member);
  // The session is gone before any of the ten is sent, so each has to come through a renewal and
  // be repeated. One that fails rejects the whole list.
  expect(await Promise.all(Array.from({ length: 10 }, listIds))).toEqual(Array(10).fill(ids));
});

// With undefined the fault names no request, so it isn't limited to the listing and may meet the
// renewal as well.
test.each(["disk/spacemgr", undefined])("a server that always says timed out (%s) is soon asked no more", async (name) => {
  await runs.signIn();
  rig.world.faults.add({ peer: "drive", name, misdeed: { kind: "ret", ret: outOfSession } });
  const before = rig.lastRequest();
  await expect(listSpaces()).rejects.toThrow();
  // An upper bound, not an exact count: up to 12 listings may go out before the call gives up. A
  // retry without end would never reach this line.
  expect(namesSince(before).filter((asked) => asked === "disk/spacemgr").length).toBeLessThanOrEqual(3 * 4);
});

test("a session that has run out is not renewed while a sign-in window is open", async () => {
  await runs.signIn();
  // Set after signing in, so the list holds just the calls that follow the end of the session.
  [shell.hasLoginWindow, shell.called.length] = [true, 0];
  rig.world.sessions.end(member);
  await expect(listSpaces()).rejects.toThrow();
  expect(shell.called).toContain("hasInstanceLoginWindow");
  // That call is what hands out a new code, so its absence shows that no renewal was tried.
  expect(shell.called).not.toContain("halyx_getVid");
});

test("a session that has run out leads to the sign-in page when the host app has another member by now", async () => {
  await runs.signIn();
  // Changed while the run goes on, so the conflict comes to light when the renewal asks the host
  // app who is signed in.
  shell.vid = colleague.vid;
  rig.world.sessions.end(member);
  await expect(listSpaces()).rejects.toThrow();
  // Polled because the shell may be told after the caller's request has already failed. The entry
  // is the method name and its string argument.
  await expect.poll(() => shell.called).toContain("afterLoginOutFromNodeServer loginOutBecauseOfConflictWithHalyx");
  expect(runs.services.loginAccount.getCorpInfo().vid).toBe("");
});

test("the server's own code reaches the caller", async () => {
  await runs.signIn();
  rig.world.faults.add({ peer: "drive", misdeed: { kind: "ret", ret: -9006 } });
  // The code must arrive as a property of the error, not merely somewhere in its message.
  await expect(listSpaces()).rejects.toMatchObject({ ret: -9006 });
});

test("only the company's authority vouches for its server", async () => {
  vi.spyOn(console, "log").mockReturnValue(); // it is said there that this system has no authorities of its own
  const { codes } = rig.world;
  // One code serves all three attempts. The first two must break off at the certificate, before
  // the code is sent; otherwise it would be used up and the third would fail.
  const code = codes.give(member.vid);
  shell.authorityFile = join(runs.userData, "other.pem");
  // A certificate issued anew brings an authority that did not sign the running server's
  // certificate.
  writeFileSync(shell.authorityFile, (await issueServerCertificate()).authority);
  await expect(runs.services.LoginManager.followHalyxLogin(code)).rejects.toThrow(/certificate/);
  shell.authorityFile = "";
  await expect(runs.services.LoginManager.followHalyxLogin(code)).rejects.toThrow(/certificate/);
  shell.authorityFile = rig.authorityFile;
  await runs.services.LoginManager.followHalyxLogin(code); // it works once: no server has seen it before
});

test("no secret lies in a file or the log", async () => {
  // Taken here instead of through runs.signIn, so that the test knows the code and can search for
  // it as well.
  const { code, vcode } = rig.world.codes.give(member.vid);
  const { LoginManager } = runs.services;
  const { vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = await LoginManager.followHalyxLogin({ code, vcode });
  await listSpaces();
  const secrets = [vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd, code, vcode] as string[];
  // Guards the search below: an empty secret would be found in each text, and a missing one would
  // be looked for as the word "undefined".
  expect(secrets.every(Boolean)).toBe(true);
  const stores = join(runs.userData, "sqlite3");
  // Latin-1 turns each byte into one character, so text inside binary database files can be found
  // without decoding errors.
  const files = readdirSync(stores).map((name) => readFileSync(join(stores, name), "latin1"));
  // The member's id is expected in the files and in the log. Finding it proves that the search
  // reads real content and does not pass on empty input.
  expect(files.join()).toContain(String(member.vid));
  expect(logged.join()).toContain(String(member.vid));
  for (const text of [...files, ...logged]) expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
});
