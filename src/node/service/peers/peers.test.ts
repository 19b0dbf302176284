import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { MSG_MISSION } from "@/common/constants/transfers";
import { waitingTimes } from "@/node/service/waitingTimes";
import { openMemberAt, type TestMember } from "@/node/service/room/member.fixture";
import { P2PServer } from "@/node/service/peers/P2PServer";
import { startStandins, type Standins } from "../../../../standins";

const folder = mkdtempSync(join(tmpdir(), "nb-peers-"));
let standins: Standins;
let spaceId: string;
const machines: Machine[] = [];

type Machine = TestMember & { readonly peerServer: P2PServer };

/** One more member on a machine of their own. */
async function openMachine(host: string): Promise<Machine> {
  const profile = mkdtempSync(join(folder, "profile-"));
  const server = new P2PServer(async () => "abc", host);
  await server.start();
  const seat = machines.length === 0 ? standins : await standins.join(profile);
  const member = await openMemberAt(profile, seat, waitingTimes, server);
  const machine = Object.assign(member, { peerServer: server });
  machines.push(machine);
  await vi.waitFor(async () => {
    const reports = await standins.control.requests({ peer: "drive", name: "disk/reportaddr" });
    expect(JSON.stringify(reports)).toContain(server.serverAddress);
  }, 10_000);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  return machine;
}

beforeAll(async () => {
  standins = await startStandins({ profile: join(folder, "standins") });
  const [first] = await standins.control.members();
  spaceId = await standins.control.addSpace(first!.vid, "资料");
  for (const host of ["127.0.0.2", "127.0.0.3", "127.0.0.4"]) await openMachine(host);
});
afterEach(() => standins.control.behave());
afterAll(async () => {
  for (const machine of machines) {
    await machine.close();
    machine.peerServer.close();
  }
  await standins.close();
  rmSync(folder, { recursive: true });
});

async function download(member: TestMember, fileId: string): Promise<Buffer> {
  await member.lists.request.fetch(spaceId, spaceId);
  const row = (await member.tables.files.getFileItemByRemoteFileId(fileId))!;
  const ids = await member.MissionManager.add([row.local_id!], { syncType: 0 }, "Client");
  const done = new Promise<void>((resolve, reject) => {
    member.MissionManager.on(MSG_MISSION.COMPLETE, () => resolve());
    member.MissionManager.on(MSG_MISSION.ERROR, (_mission, error) => reject(error));
  });
  await member.MissionManager.start(ids, "Client");
  await done;
  return readFileSync(member.local.disk.copyPath((await member.tables.files.getFileItemById(row.local_id!))!));
}

test("colleagues' machines give most of a file, and storage the rest", async () => {
  const plain = randomBytes(40_000_000);
  const [one, two] = machines as [Machine, Machine];
  const fileId = await standins.control.putFile(one.vid, spaceId, "large.bin", plain);
  expect((await download(one, fileId)).equals(plain)).toBe(true);
  const countRequests = async () => (await standins.control.requests({ peer: "storage", name: "download" })).length;
  const before = await countRequests();
  expect((await download(two, fileId)).equals(plain)).toBe(true);
  expect((await countRequests()) - before).toBeLessThan(before);
});
