import { finished } from "node:stream/promises";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { MainServiceCalls } from "@/common/contract/mainService";
import { lumiq } from "@/common/lumiq";
import { outOfSession } from "@/common/wire/session";
import { SignedOutError } from "@/node/service/login/SignedOutError";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";
import { uinOf } from "../../../../standins/company/directory";
import type { World } from "../../../../standins/world";

let rig: DriveServerRig;
let member: Member;
let colleague: Member;
let shell: FakeShell;
let runs: ServiceRuns;
let state: string[];

beforeAll(async () => {
  rig = await DriveServerRig.start("session");
  [member, colleague] = rig.world.company.members as [Member, Member];
});
afterAll(() => rig.stop());
beforeEach(async () => {
  state = [];
  const statesyncCommit: MainServiceCalls["mainService.statesyncCommit"] = (...[mutation]) => void state.push(mutation);
  shell = new FakeShell(rig, member, { "mainService.statesyncCommit": statesyncCommit });
  runs = new ServiceRuns(rig, shell);
});
afterEach(() => {
  runs.stop();
  rig.world.faults.lift();
});

const company = () => String(rig.world.company.id);
/** By their ids: the name of the company may come a moment later. */
async function listSpaces(): Promise<readonly string[]> {
  const query = { corpid: 0, vid: "", individual_room: true, getDocSpaceFlag: false };
  const spaces = await runs.services.RoomManager.getRoomListExceptTrashRoomForAuthResult(query, false);
  return spaces.map(({ space_id }) => space_id);
}

/** What the sign-in page of the program's own brings after a scan: the session's cookies and the account's number. */
async function scanOnOwnPage(person: Member): Promise<{ readonly token: string }> {
  const { sid, skey, dataTicket, hostTicket } = rig.world.sessions.start(person);
  const token = rig.world.sessions.giveToken(person);
  const session = `nimbra_sid=${sid}; nimbra_skey=${skey}; nimbra_ticket=${dataTicket}; vl_hxticket=${hostTicket}`;
  const { LoginManager } = runs.services;
  await LoginManager.setCookie(
    `${session}; nimbra_uin=${person.vid}; nimbra_pwd=${token}; other=x;loginSource=hx;vl_uin=${person.vid};`,
  );
  return { token };
}

async function signInOnOwnPage(): Promise<{ readonly token: string }> {
  const scanned = await scanOnOwnPage(member);
  await runs.services.LoginManager.setLastTimeLoginInfo(company(), String(member.vid));
  return scanned;
}

test("who has signed in on our own page is signed in after a restart, and renews the session with the token", async () => {
  shell.isStandalone = true;
  await runs.start();
  await signInOnOwnPage();
  await runs.start();
  expect(shell.called).not.toContain("openLoginWindow");
  const spaces = await listSpaces();
  expect(spaces).not.toEqual([]);

  rig.world.sessions.end(member);
  expect(await Promise.all(Array.from({ length: 10 }, listSpaces))).toEqual(Array(10).fill(spaces));
  expect(await runs.services.LoginManager.checkContactTicket()).toBe(true);
});

test.each([
  { who: "who has signed in here is signed out", isStandalone: true },
  { who: "who follows the host app stays", isStandalone: false },
])("when the server has no key to the company's directory, $who", async ({ isStandalone }) => {
  shell.isStandalone = isStandalone;
  await runs.start();
  await (isStandalone ? signInOnOwnPage() : runs.signIn());
  vi.spyOn(rig.world.company, "directoryKey").mockReturnValueOnce("");
  expect(await runs.services.LoginManager.checkContactTicket()).toBe("");
  expect(shell.called.includes("afterLoginOutFromNodeServer checkContactTicketFail")).toBe(isStandalone);
});

test("a scan that has brought no session signs nobody in, not even who was here last", async () => {
  shell.isStandalone = true;
  await runs.start();
  await signInOnOwnPage();
  await runs.services.LoginManager.forceToLoginPage();
  expect(await runs.services.LoginManager.setCookie(`loginSource=tk;vl_uin=${member.vid};`)).toBe(false);
  expect(runs.hosted.getSkey()).toBe("");
});

test("who has signed in by a code beside a silent host app stays signed in", async () => {
  await runs.start();
  shell.answers["mainService.halyx_getVid"] = () => Promise.reject(new Error("silent"));
  await signInOnOwnPage();
  const spaces = await listSpaces();
  rig.world.sessions.end(member);
  expect(await listSpaces()).toEqual(spaces);
});

test.each([
  { who: "signed in by a code beside a silent host app", isOfCode: true, isStandalone: false, want: true },
  { who: "whose host app has ended since", isOfCode: false, isStandalone: false, want: true },
  { who: "who wants to sign in at each start", isOfCode: false, isStandalone: true, want: true },
  { who: "whose host app has another member by now", isOfCode: false, isStandalone: false, other: true, want: false },
])("the service starts anew, and a member $who goes on: $want", async ({ isOfCode, isStandalone, other, want }) => {
  shell.isStandalone = isStandalone;
  shell.answers["mainService.getAutoLogin"] = async () => false;
  await runs.start();
  await (isOfCode || isStandalone ? signInOnOwnPage() : runs.signIn());
  if (other) shell.vid = colleague.vid;
  else shell.answers["mainService.halyx_getVid"] = () => Promise.reject(new Error("silent"));
  shell.answers["mainService.findSessionInUse"] = () => ({ isOfCode });
  await runs.start();
  expect(shell.called.some((call) => call.startsWith("openLoginWindow"))).toBe(!want);
  if (!want) return;
  const spaces = await listSpaces();
  if (!isOfCode) return;
  rig.world.sessions.end(member);
  expect(await listSpaces()).toEqual(spaces);
});

test("a token that the server refuses is not tried for ever, and the member can sign in again", async () => {
  shell.isStandalone = true;
  await runs.start();
  const { token } = await signInOnOwnPage();
  rig.world.sessions.forgetToken(token);
  rig.world.sessions.end(member);
  const before = rig.lastRequest();
  const events = vi.spyOn(lumiq, "onEvent");
  await expect(listSpaces()).rejects.toThrow();
  expect(rig.requestsSince(before).length).toBeLessThan(20);
  await expect.poll(() => shell.called).toContain("afterLoginOutFromNodeServer reLogin");
  const facts = expect.objectContaining({ isStandalongLogin: true }) as object;
  await vi.waitFor(() => expect(events).toHaveBeenCalledWith("nimbra_login_autoLoginBySelf", facts));
  events.mockRestore();
});

test("a token sign-in that the server refuses ends with a session of the host app", async () => {
  await runs.start();
  await runs.signIn();
  const { vlSid } = await runs.signIn();
  rig.world.faults.add({ peer: "drive", name: "disk/login", times: 1, misdeed: { kind: "ret", ret: outOfSession } });
  await runs.services.LoginManager.silentLogin();
  expect(shell.cookies["nimbra_sid"]).not.toBe(vlSid);
  expect(await listSpaces()).not.toEqual([]);
});

test("who works for two companies sees the one that they choose, and nothing begins for the last one before", async () => {
  shell.isStandalone = true;
  await runs.start();
  const person = rig.world.company.members[2] as Member;
  const choose = async ({ company: { id, members } }: World): Promise<readonly string[]> => {
    const { LoginManager, loginAccount } = runs.services;
    await scanOnOwnPage(person);
    expect(loginAccount.getCorpInfo().corpId).toBe("");
    const { vid } = await LoginManager.loginByCorpId({ corpId: String(id) });
    expect(vid).toBe(String(members.find((one) => uinOf(one) === person.vid)?.vid));
    await LoginManager.setLastTimeLoginInfo(String(id), vid);
    return listSpaces();
  };
  const [first, second] = rig.world.worlds as [World, World];
  const before = await choose(first);
  await runs.services.LoginManager.switchCompany();
  const other = await choose(second);
  expect(other).not.toEqual([]);
  expect(other.filter((id) => before.includes(id))).toEqual([]);
  await runs.services.LoginManager.switchCompany();
  expect(await choose(first)).toEqual(before);
});

test("a list that is on its way when the member goes over to another company reaches neither store", async () => {
  shell.isStandalone = true;
  await runs.start();
  const { LoginManager, RoomManager } = runs.services;
  await scanOnOwnPage(rig.world.company.members[2] as Member);
  const enter = async ({ company: { id } }: World): Promise<void> => {
    const { vid } = await LoginManager.loginByCorpId({ corpId: String(id) });
    await LoginManager.setLastTimeLoginInfo(String(id), vid);
  };
  const [first, second] = rig.world.worlds as [World, World];
  const storedSpaces = () => RoomManager.getRoomListExceptTrashRoomForAuthResult({}, true);
  await enter(first);
  await expect.poll(storedSpaces).not.toEqual([]); // a first sign-in asks for them by itself, later ones know the companies
  rig.world.faults.add({ peer: "drive", name: "disk/spacemgr", times: 1, misdeed: { kind: "delay", delayMs: 30_000 } });
  const late = expect(listSpaces()).rejects.toThrow(SignedOutError);
  await expect.poll(() => rig.world.faults.areSpent).toBe(true);
  const before = rig.lastRequest();
  await enter(second);
  await late;
  expect(rig.requestsSince(before).map(({ name }) => name)).not.toContain("disk/spacemgr");
  expect(await storedSpaces()).toEqual([]);
});

test("signing out forgets the session here, in the shell, at the server and in the windows", async () => {
  await runs.start();
  const { vlSkey, vlUinPwd = "" } = await runs.signIn();
  await runs.services.CorpManager.getCorpList(false);
  await runs.services.LoginManager.checkContactTicket();
  const { sseManager, getSkey } = runs.hosted;
  expect(getSkey()).toBe(vlSkey);
  const stream = sseManager.getSseClientStream();
  if (typeof stream === "string") throw new Error(stream);
  stream.resume();

  await runs.services.LoginManager.loginOut();
  await finished(stream);
  expect(rig.world.sessions.memberOfToken(vlUinPwd)).toBeUndefined();
  expect(shell.cookies).toMatchObject({ vl_uin: "", nimbra_sid: "" });
  expect(state.slice(-3)).toEqual(["account_clear", "folder_clear", "contact_clear"]);
  expect(shell.called.at(-1)).toBe("afterLoginOutFromNodeServer loginOut");
  expect(getSkey()).toBe("");
  expect(() => runs.services.CorpManager.getCorpList(true)).toThrow(SignedOutError);
});

test("the next member sees nothing of the last, not even from a late answer", async () => {
  await runs.start();
  await runs.signIn();
  const { LoginManager, CorpManager } = runs.services;
  rig.world.faults.add({ peer: "drive", name: "disk/home", times: 1, misdeed: { kind: "delay", delayMs: 2000 } });
  rig.world.faults.add({ peer: "drive", name: "disk/login", times: 1, misdeed: { kind: "delay", delayMs: 2000 } });
  const lateList = CorpManager.getCorpList(false);
  const lateSignIn = expect(LoginManager.followHalyxLogin(rig.world.codes.give(member.vid))).rejects.toThrow("another sign-in");
  await expect.poll(() => rig.world.faults.areSpent).toBe(true);
  await LoginManager.forceToLoginPage("reLogin");

  shell.vid = colleague.vid;
  await runs.signIn();
  await CorpManager.getCorpList(false);
  await Promise.all([lateList, lateSignIn]);
  const { targetUser, targetCorpList } = await CorpManager.getCorpList(true);
  expect(targetUser?.nickname).toBe(colleague.name);
  expect(targetCorpList.map(({ corpInfo }) => corpInfo.vid)).toEqual([String(colleague.vid)]);
});

/** The host app answers when the test lets it, with a code of whoever is its member then. */
function holdHostApp() {
  const held: Array<() => void> = [];
  shell.answers["mainService.halyx_getVid"] = async () => {
    await new Promise<void>((release) => held.push(release));
    const data = { corpId: company(), vid: String(shell.vid), ...rig.world.codes.give(shell.vid) };
    return { ret: 0, data };
  };
  return held;
}

test("who signs out while the session is being renewed stays signed out", async () => {
  await runs.start();
  await runs.signIn();
  const { LoginManager } = runs.services;
  const held = holdHostApp();
  const renewal = LoginManager.silentFollowHalyxLogin();
  await expect.poll(() => held.length).toBe(1);
  await LoginManager.loginOut();
  held[0]?.();
  await renewal;
  expect(runs.hosted.getSkey()).toBe("");
  expect(shell.cookies["nimbra_sid"]).toBe("");
});

test("several renewals find another member in the host app: the session ends once, and the next one goes on", async () => {
  await runs.start();
  await runs.signIn();
  const held = holdHostApp();
  const renewals = Array.from({ length: 3 }, () => runs.services.LoginManager.silentFollowHalyxLogin());
  await expect.poll(() => held.length).toBe(1); // all wait for one
  shell.vid = colleague.vid;
  held[0]?.();
  const timesLeft = () => shell.called.filter((call) => call.startsWith("afterLoginOutFromNodeServer")).length;
  await expect.poll(timesLeft).toBe(1);
  const { vlSkey } = await runs.signIn();
  for (const release of held) release();
  await Promise.all(renewals);
  expect(runs.hosted.getSkey()).toBe(vlSkey);
  expect(timesLeft()).toBe(1);
});

test("a session key that the server changes reaches the shell", async () => {
  await runs.start();
  await runs.signIn();
  const before = shell.cookies["nimbra_sid"];
  await runs.services.LoginManager.loginByCorpId({ corpId: company() });
  expect(shell.cookies["nimbra_sid"]).not.toBe(before);
  expect(await listSpaces()).not.toEqual([]);
});
