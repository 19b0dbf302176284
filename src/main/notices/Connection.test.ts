import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { HttpRoad } from "@/common/node/HttpRoad";
import { Proxy } from "@/common/node/Proxy";
import { SocketRequest } from "@/common/wire/notices";
import { outOfSession, sessionCookies } from "@/common/wire/session";
import { Connection } from "@/main/notices/Connection";
import { driveSpeech, type JsonRecord } from "@/main/notices/frames";
import { DriveClient, LinkClient } from "../../../standins/clients.fixture";
import { startStandins, type Standins } from "../../../standins";

let folder: string;
let standins: Standins;
let drive: DriveClient;
let link: LinkClient;
let connection: Connection;
let notices: JsonRecord[];
let resumed: number;
let renewals: number;
let renewSession: () => Promise<unknown>;
let isSigningIn: boolean;

const session = {
  ...(Object.fromEntries(Object.values(sessionCookies).map((field) => [field, ""])) as Record<
    (typeof sessionCookies)[keyof typeof sessionCookies],
    string
  >),
  corpId: "",
  vid: "",
};
const takeSession = (): void => {
  for (const [cookie, field] of Object.entries(sessionCookies)) session[field] = drive.cookies[cookie] ?? "";
};

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "nb-notices-"));
  standins = await startStandins({ profile: folder });
  link = await LinkClient.open(standins.file);
  drive = await DriveClient.signIn(link);
  takeSession();
});
afterAll(async () => {
  link.close();
  await standins.close();
  rmSync(folder, { recursive: true });
});

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"], shouldAdvanceTime: true });
  [notices, resumed, renewals, isSigningIn] = [[], 0, 0, false];
  renewSession = async () => {
    await drive.renew(link);
    takeSession();
  };
  const { server } = drive;
  connection = new Connection({
    speech: driveSpeech,
    session,
    road: new HttpRoad(new Proxy(async () => ({}))),
    findServer: async () => ({
      url: `https://127.0.0.1:${server.nimbra_admin_port}`,
      host: "127.0.0.1",
      cacertPath: server.cacert_path,
    }),
    renewSession: () => {
      renewals++;
      return renewSession();
    },
    isSigningIn: () => isSigningIn,
    isStandalone: async () => false,
  });
  connection.on("event-received", (notice) => void notices.push(notice));
  connection.on("resumed", () => (resumed += 1));
});
afterEach(async () => {
  connection.disconnect();
  vi.useRealTimers();
  await standins.control.behave();
});

const vid = (): string => drive.cookies["nimbra_uin"] ?? "";
const hears = async (): Promise<boolean> => {
  notices.length = 0;
  await standins.control.sendNotice(vid(), { notify_type: 1 });
  await vi.advanceTimersByTimeAsync(50);
  return notices.length > 0;
};
const hellos = async (): Promise<number> => (await standins.control.requests({ name: SocketRequest.hello.slice(1) })).length;

test("what a colleague does is heard, with every digit of the ids", async () => {
  void connection.connect();
  await expect.poll(hears).toBe(true);
  notices.length = 0;
  const colleague = (await standins.control.members())[1]?.vid ?? "";
  const spaceId = await standins.control.addSpace(colleague, "项目");
  const fileId = await standins.control.addFile(colleague, spaceId, "报告.txt");
  await expect.poll(() => notices.length).toBe(2);
  expect(notices[1]).toMatchObject({ corp_id: String(standins.company.id), room_id: spaceId, self_op: "0" });
  expect(JSON.parse(String(notices[1]?.["msg_detail"]))).toMatchObject({ type: 222, msg_detail: { msg_file: { id: fileId } } });
  expect(resumed).toBe(0);
});

test("a socket that was cut comes back and says so; one that was ended stays away", async () => {
  void connection.connect();
  await expect.poll(hears).toBe(true);
  await standins.control.breakNotices("cut");
  await expect.poll(() => resumed).toBe(1);
  await expect.poll(hears).toBe(true);
  const before = await hellos();
  await standins.control.breakNotices("cut");
  connection.disconnect();
  await vi.advanceTimersByTimeAsync(700_000);
  expect(await hellos()).toBe(before);
});

test("a connection that has died in silence is given up after a keep-alive without an answer", async () => {
  void connection.connect();
  await expect.poll(hears).toBe(true);
  await standins.control.breakNotices("silence");
  await vi.advanceTimersByTimeAsync(300_000);
  await vi.advanceTimersByTimeAsync(11_000);
  await expect.poll(() => resumed).toBe(1);
});

test("a hello that nobody answers is said again on a new connection", async () => {
  await standins.control.misbehave({ peer: "drive", name: SocketRequest.hello.slice(1), misdeed: { kind: "silence" }, times: 1 });
  const before = await hellos();
  void connection.connect();
  await expect.poll(hellos).toBe(before + 1);
  await vi.advanceTimersByTimeAsync(11_000);
  await expect.poll(hears).toBe(true);
});

test("when the network is back nobody waits for a keep-alive, nor for the pause after many failures", async () => {
  void connection.connect();
  await expect.poll(hears).toBe(true);
  await standins.control.breakNotices("silence");
  connection.networkReturned();
  await expect.poll(() => resumed).toBe(1);
});

test("a session that has run out is renewed, and the server greeted with the new one", async () => {
  await standins.control.endSessions();
  void connection.connect();
  await expect.poll(hears).toBe(true);
  expect(renewals).toBe(1);
});

test("renewals that change nothing are repeated with pauses, and not for ever", async () => {
  renewSession = async () => {};
  await standins.control.misbehave({
    peer: "drive",
    name: SocketRequest.hello.slice(1),
    misdeed: { kind: "ret", ret: outOfSession },
  });
  void connection.connect();
  await expect.poll(() => renewals).toBe(1);
  await vi.advanceTimersByTimeAsync(29_000);
  expect(renewals).toBe(1);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(renewals).toBe(6);
});

test("while a member is signing in nobody renews the session", async () => {
  isSigningIn = true;
  await standins.control.endSessions();
  const before = await hellos();
  void connection.connect();
  await expect.poll(hellos).toBe(before + 1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(renewals).toBe(0);
  await drive.renew(link);
  takeSession();
  connection.request();
  await expect.poll(hears).toBe(true);
});
