import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { vi } from "vitest";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Vorlix_GetFileLocationFunc, Vorlix_ReportAddrFunc } from "@/common/wire/files";
import { createEncryptPipeWithToken, decryptKeyWithToken } from "@/node/service/peers/P2PCrypto";
import { P2PServer } from "@/node/service/peers/P2PServer";
import { P2PChunkSize, peerTimes } from "@/node/service/peers/P2PRequest";
import { openMemberAt, type TestMember } from "@/node/service/member.fixture";
import { waitingTimes } from "@/node/lib/waitingTimes";
import { startStandins } from "../../../../standins";

export type Machine = TestMember & {
  /** Completes with what lies in the drive folder then. */
  download(fileId: string): Promise<Buffer>;
  /** What transfers have left beside it. */
  leftovers(): string[];
};

/** Members of one company, each with a machine of their own on one network. */
export async function openOffice(count: number) {
  const folder = mkdtempSync(join(tmpdir(), "nb-office-"));
  const standins = await startStandins({ profile: join(folder, "standins") });
  const { control } = standins;
  const undos: Array<() => unknown> = [() => rmSync(folder, { recursive: true }), () => standins.close()];
  const [boss] = await control.members();
  const spaceId = await control.addSpace(boss!.vid, "资料");
  const machines: Machine[] = [];
  for (let at = 0; at < count; at++) {
    const profile = mkdtempSync(join(folder, "profile-"));
    const server = new P2PServer(async () => "abc", `127.0.0.${at + 2}`);
    await server.start();
    undos.push(() => server.close());
    const times = { ...peerTimes, longestSilence: 1_000, P2PBusyRetryInterval: 200, progressPeriod: 50 };
    const member = await openMemberAt(profile, at === 0 ? standins : await standins.join(profile), waitingTimes, {
      server,
      times,
    });
    undos.push(() => member.close());
    await vi.waitFor(async () => {
      const reports = await control.requests({ peer: "drive", name: "disk/reportaddr" });
      if (!JSON.stringify(reports).includes(server.serverAddress)) throw new Error("the machine is not known yet");
    }, 10_000);
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    machines.push(Object.assign(member, methodsOf(member, spaceId)));
  }
  return {
    control,
    machines,
    spaceId,
    putFile: (name: string, plain: Buffer) => control.putFile(boss!.vid, spaceId, name, plain),
    countStorageRequests: async () => (await control.requests({ peer: "storage", name: "download" })).length,
    async close() {
      for (const undo of undos.toReversed()) await undo();
    },
  };
}

const methodsOf = (member: TestMember, spaceId: string): Pick<Machine, "download" | "leftovers"> => ({
  async download(fileId) {
    const { lists, tables, MissionManager: missions, local } = member;
    await lists.request.fetch(spaceId, spaceId);
    const { local_id: id = 0 } = (await tables.files.getFileItemByRemoteFileId(fileId))!;
    const added = await missions.add([id], { syncType: 0 }, "Client");
    const done = new Promise<void>((resolve, reject) => {
      const isIt = (mission: { readonly fileItemId: number }): boolean => mission.fileItemId === id;
      missions.on(MSG_MISSION.COMPLETE, (ended) => ended.some(isIt) && resolve());
      missions.on(MSG_MISSION.ERROR, (mission, error) => isIt(mission) && reject(error));
    });
    await missions.start(added, "Client");
    await done;
    return readFileSync(local.disk.copyPath((await tables.files.getFileItemById(id))!));
  },
  leftovers: () => readdirSync(member.local.disk.getDownloadTempdDir()).filter((name) => /^\d+-\d+-/.test(name)),
});

/** A colleague's machine that has the file's token, and gives chunks as the test says. */
export async function openColleague(
  member: TestMember,
  fileId: string,
  give: (response: ServerResponse, encipher: (plain: Buffer) => Buffer, index: number) => void,
) {
  const { vid, corpId: corp_id } = member;
  const location = { corp_id, vid, file_id: fileId, func: Vorlix_GetFileLocationFunc.kGetFileToken };
  const { token } = (await member.send("disk/getfilelocation", location)) as { token: string };
  const given: number[] = [];
  const server = createServer(async (request, response) => {
    let text = "";
    for await (const part of request) text += part;
    const { Action, CheckKey, Index } = JSON.parse(text) as { Action: string; CheckKey: string; Index: number };
    if (Action === "CheckFile") response.end(JSON.stringify({ CheckKey: decryptKeyWithToken(CheckKey, token) }));
    else if (Action !== "Download") response.end("{}");
    else {
      given.push(Index);
      give(response, (plain) => createEncryptPipeWithToken(token).update(plain), Index);
    }
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.99", done));
  const net_addr = { ip: `127.0.0.99:${(server.address() as AddressInfo).port}`, port: 0, mac: "x" };
  await member.send("disk/reportaddr", {
    corp_id,
    vid,
    net_addr,
    file_id: fileId,
    func: Vorlix_ReportAddrFunc.kReportDownloadFile,
  });
  return {
    given,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

export const chunkOf = (plain: Buffer, index: number): Buffer => plain.subarray(index * P2PChunkSize, (index + 1) * P2PChunkSize);
