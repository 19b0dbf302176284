import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { Cleanup } from "@/common/cleanup";
import type { MainServiceCalls } from "@/common/contract/mainService";
import { setLogSink } from "@/common/logsink";
import { Preference } from "@/common/Preference";
import { Sealer } from "@/common/sealer";
import { outOfSession, SpaceType } from "@/common/wire/driveService";
import type { InvokeShell } from "@/node/lib/invoke";
import { createServices, type Services } from "@/node/service";
import { issueServerCertificate } from "../../../standins/certificates";
import type { Member } from "../../../standins/company/company";
import { DriveServer } from "../../../standins/drive/driveServer";
import { makeWorld } from "../../../standins/world";

const world = makeWorld("services");
const { company, journal, faults } = world;
const [member, colleague] = company.members as [Member, Member];
const folder = mkdtempSync(join(tmpdir(), "nb-services-"));
process.env["HOME"] = folder; // drive folders lie there
const authorityFile = join(folder, "authority.pem");
const logged: string[] = [];
let server: DriveServer;
let port: number;

beforeAll(async () => {
  const certificate = await issueServerCertificate();
  writeFileSync(authorityFile, certificate.authority);
  server = new DriveServer(world, certificate);
  port = await server.listen(0);
  setLogSink(({ msg }) => logged.push(msg.join(" ")), process.pid);
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/** The shell as the services see it: it outlives them, and so do the cookies it holds. */
class Shell {
  vid = member.vid;
  corpId = String(company.id);
  authorityFile = authorityFile;
  hasLoginWindow = false;
  readonly cookies: Record<string, string> = {};
  readonly called: string[] = [];

  private readonly answers: Partial<MainServiceCalls> = {
    "mainService.getCookie": ({ name }) => this.cookies[name] ?? "",
    "mainService.getAllCookie": async () => ({ ...this.cookies, preference: "空间" }),
    "mainService.setCookie": async ({ vlUin, vlSid }) => {
      if (vlUin !== undefined) Object.assign(this.cookies, { vl_uin: vlUin, nimbra_sid: vlSid });
    },
    "mainService.halyx_getVid": async () => ({
      ret: 0,
      data: { corpId: this.corpId, vid: String(this.vid), ...world.codes.give(this.vid) },
    }),
    "mainService.halyx_getHalyxAdminServerConfig": async () => ({
      nimbra_enable_ssl: true,
      nimbra_admin_address: "127.0.0.1",
      nimbra_admin_port: port,
      cacert_path: this.authorityFile,
    }),
    "mainService.checkIsStandalongLogin": async () => false,
    "mainService.hasInstanceLoginWindow": () => this.hasLoginWindow,
  };

  readonly invoke = (async (method: keyof MainServiceCalls, params: never[]) => {
    this.called.push([method.replace("mainService.", ""), ...params.filter((param) => typeof param === "string")].join(" "));
    return await (this.answers[method] as ((...args: never[]) => unknown) | undefined)?.(...params);
  }) as unknown as InvokeShell;
}

let shell: Shell;
let services: Services;
let cleanup: Cleanup;
let userData: string;

async function startService(): Promise<void> {
  cleanup = new Cleanup();
  const sealer = new Sealer(userData);
  const paths = { name: "Nimbra", appPath: "", userData, temp: folder, exe: "" };
  ({ services } = await createServices({
    paths,
    invokeShell: shell.invoke,
    sealer,
    cleanup,
    getRenderRequestMap: () => new Map(),
    preference: new Preference(userData, sealer),
  }));
}

async function signIn(): Promise<void> {
  await services.LoginManager.followHalyxLogin(world.codes.give(shell.vid));
}

const listSpaces = (isLocal = false) =>
  services.RoomManager.getRoomListExceptTrashRoomForAuthResult(
    { corpid: 0, vid: "", individual_room: true, getDocSpaceFlag: false },
    isLocal,
  );

const requestsSince = (after: number) => journal.find({ peer: "drive", after });
const lastRequest = (): number => journal.find({}).at(-1)?.number ?? 0;

beforeEach(async () => {
  userData = mkdtempSync(join(folder, "profile-"));
  shell = new Shell();
  await startService();
});
afterEach(() => {
  cleanup.run();
  faults.lift();
});

test("a member signs in with a code and sees the company and its spaces, every id to the digit", async () => {
  expect(shell.called).toContain("openLoginWindow");
  await signIn();
  const { targetUser, targetCorpList, currentCorpId } = await services.CorpManager.getCorpList(false);
  expect(currentCorpId).toBe(String(company.id));
  expect(targetCorpList).toMatchObject([{ corpid: currentCorpId, corpInfo: { vid: String(member.vid), name: company.name } }]);
  expect(targetUser).toMatchObject({ vlUin: String(member.vid), nickname: member.name });
  expect(JSON.stringify(targetUser)).not.toContain(shell.cookies["nimbra_sid"]);

  const spaces = await listSpaces();
  const open = company.spacesOf(member).filter(({ type }) => type !== SpaceType.trash);
  expect(spaces.map((space) => space.space_id).sort()).toEqual(open.map((space) => space.id).sort());
  expect(spaces.map((space) => [space.operatorAuth, space.create_corp_id])).toContainEqual([3, String(company.id)]);
  expect(await listSpaces(true)).toEqual(spaces);
  expect(journal.find({}).filter(({ refusal }) => refusal !== "")).toEqual([]);
});

test("the next start goes on with the session, without a new sign-in", async () => {
  await signIn();
  cleanup.run();
  const before = lastRequest();
  shell.called.length = 0;
  await startService();
  expect(await listSpaces()).not.toEqual([]);
  expect(requestsSince(before).map(({ name }) => name)).toEqual(["disk/spacemgr"]);
  expect(shell.called).not.toContain("openLoginWindow");
});

const noRestore: Array<{ name: string; change: () => unknown }> = [
  { name: "the host app is signed in to another company", change: () => (shell.corpId = "7") },
  { name: "the member has signed out", change: () => services.LoginManager.loginOut() },
  { name: "the key of the stored secrets is lost", change: () => rmSync(join(userData, "seal.key")) },
];
test.each(noRestore)("the next start asks for a sign-in when $name", async ({ change }) => {
  await signIn();
  await change();
  cleanup.run();
  shell.called.length = 0;
  await startService();
  expect(shell.called).toContain("openLoginWindow");
  expect((await services.CorpManager.getCorpList(true)).targetUser).toBeNull();
});

test("a session that runs out under ten requests at once leaves ten right answers", async () => {
  await signIn();
  const spaces = await listSpaces();
  world.sessions.end(member);
  expect(await Promise.all(Array.from({ length: 10 }, () => listSpaces()))).toEqual(Array(10).fill(spaces));
});

test.each(["disk/spacemgr", undefined])(
  "a server that always says timed out (%s) is asked a bounded number of times",
  async (name) => {
    await signIn();
    faults.add({ peer: "drive", name, misdeed: { kind: "ret", ret: outOfSession } });
    const before = lastRequest();
    await expect(listSpaces()).rejects.toThrow();
    expect(requestsSince(before).length).toBeLessThanOrEqual(3 * (4 + 3));
  },
);

const noRenewal = [
  { name: "a sign-in window is open", change: () => (shell.hasLoginWindow = true), told: "hasInstanceLoginWindow" },
  {
    name: "the host app has another member by now",
    change: () => (shell.vid = colleague.vid),
    told: "afterLoginOutFromNodeServer loginOutBecauseOfConflictWithHalyx",
  },
];
test.each(noRenewal)("a session that has run out is not renewed when $name", async ({ change, told }) => {
  await signIn();
  world.sessions.end(member);
  change();
  const before = lastRequest();
  await expect(listSpaces()).rejects.toThrow();
  expect(requestsSince(before).map(({ name }) => name)).not.toContain("disk/login");
  expect(shell.called).toContain(told);
});

test("the server's own code reaches the caller", async () => {
  await signIn();
  faults.add({ peer: "drive", misdeed: { kind: "ret", ret: -9006 } });
  await expect(listSpaces()).rejects.toMatchObject({ ret: -9006 });
});

test("only the company's authority vouches for its server", async () => {
  shell.authorityFile = join(userData, "other.pem");
  writeFileSync(shell.authorityFile, (await issueServerCertificate()).authority);
  const before = lastRequest();
  await expect(signIn()).rejects.toThrow(/certificate/);
  shell.authorityFile = "";
  await expect(signIn()).rejects.toThrow(/certificate/);
  expect(requestsSince(before)).toEqual([]);
  shell.authorityFile = authorityFile;
  await signIn();
});

test("the next member sees nothing of the last, not even from a late answer", async () => {
  await signIn();
  await listSpaces();
  faults.add({ peer: "drive", name: "disk/login", times: 1, misdeed: { kind: "delay", delayMs: 300 } });
  const late = expect(services.LoginManager.followHalyxLogin(world.codes.give(member.vid))).rejects.toThrow("another sign-in");
  await services.LoginManager.forceToLoginPage("reLogin");
  expect(await listSpaces(true)).toEqual([]);
  shell.vid = colleague.vid;
  await signIn();
  await late;
  expect((await services.CorpManager.getCorpList(false)).targetUser?.nickname).toBe(colleague.name);
});

test("no secret lies in a file or the log", async () => {
  const { code, vcode } = world.codes.give(member.vid);
  const { vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = await services.LoginManager.followHalyxLogin({ code, vcode });
  await listSpaces();
  const secrets = [vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd, code, vcode] as string[];
  expect(secrets.every(Boolean)).toBe(true);
  const files = readdirSync(join(userData, "sqlite3")).map((name) => readFileSync(join(userData, "sqlite3", name), "latin1"));
  expect(files.join()).toContain(String(member.vid));
  expect(logged.join()).toContain(String(member.vid));
  for (const text of [...files, ...logged]) expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
});
