import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { HttpRoad } from "@/common/node/HttpRoad";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { outOfSession } from "@/common/wire/session";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { MessageBox } from "@/common/contract/mainService";
import type { InvokeShell } from "@/node/lib/invoke";
import { createEventCenter, type EventCenter } from "@/node/lib/serviceEvents";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { createMemberFiles } from "@/node/service/createMemberFiles";
import type { DriveManager } from "@/node/service/sync/DriveManager";
import { PathDamon } from "@/node/service/login/PathDamon";
import { encodeForm } from "@/common/encodeForm";
import { openTestSignIn, type TestSignIn } from "@/node/service/login/signIn.fixture";
import type { DriveRequests } from "@/node/service/rest/bindRequests";
import { HttpError } from "@/node/service/rest/HttpError";
import { toServedPath } from "@/node/service/rest/RestManager";
import { P2PManager } from "@/node/service/peers/P2PManager";
import type { PeerTimes } from "@/node/service/peers/P2PRequest";
import type { P2PServer } from "@/node/service/peers/P2PServer";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { waitingTimes } from "@/node/lib/waitingTimes";
import { DriveClient, LinkClient, type DriveReply } from "../../../standins/clients.fixture";
import type { Control } from "../../../standins/control";
import { startStandins } from "../../../standins";
import type { Seat } from "../../../standins/seats";

type MemberFiles = ReturnType<typeof createMemberFiles>;

export type TestMember = MemberFiles["services"] &
  Pick<MemberFiles, "lists" | "local"> & {
    /** Begins with its `start`. */
    readonly drive: DriveManager;
    /** What the sync drive has told the member. */
    readonly boxes: readonly MessageBox[];
    /** The button that the member chooses there; the one that has the keyboard, if nobody says otherwise. */
    answerBox: (box: MessageBox) => number | undefined;
    /** Names of what windows have heard. */
    readonly heard: readonly string[];
    readonly events: EventCenter;
    /** Paths in the drive folder that were to be looked at. */
    readonly compared: readonly string[];
    /** What the system was asked to open. */
    readonly opened: readonly string[];
    readonly vid: string;
    readonly corpId: string;
    /** Has the run of the company's other members. */
    readonly control: Control;
    readonly colleague: string;
    readonly signIn: TestSignIn;
    readonly tables: UserTables;
    /** The drive server. */
    readonly server: AdminServerAddress;
    /** The company's folder in the drive folder. */
    readonly folder: string;
    /** For requests that other services make. */
    send(cgi: string, fields: object): Promise<unknown>;
    /** Holds back what the server has answered to a request. */
    beforeAnswer: (form: Readonly<Record<string, unknown>>) => Promise<void>;
    /** Signs out. */
    end(): Promise<void>;
    /** With what was begun for the member. */
    close(): Promise<void>;
  };

/** The services of one member with stores and a drive folder of their own, and the drive server behind them. */
export async function openTestMember({ times = waitingTimes } = {}) {
  const profile = mkdtempSync(join(tmpdir(), "nb-member-"));
  const standins = await startStandins({ profile });
  const member = await openMemberAt(profile, standins, times);
  return Object.assign(member, {
    standins,
    async close() {
      await member.end();
      await standins.close();
      rmSync(profile, { recursive: true });
    },
  });
}

/** The same over stand-ins that run already. Another one with the same profile goes on with store and drive folder. */
export async function openMemberAt(
  profile: string,
  { file, control }: Pick<Seat, "file" | "control">,
  times = waitingTimes,
  /** For files from colleagues' machines. */
  network?: { readonly server: P2PServer; readonly times: PeerTimes },
  driveRoot = join(profile, "drive"),
): Promise<TestMember> {
  const link = await LinkClient.open(file);
  const drive = await DriveClient.signIn(link);
  const { data } = await link.ask("halyx_getVid");
  link.close();

  const [vid, corpId] = [
    drive.cookies["nimbra_uin"] ?? "",
    String((data["data"] as typeof data | undefined)?.["corpId"] ?? data["corpId"]),
  ];
  /** A sign-in of the same member elsewhere ends this one after some minutes. */
  const renewSession = async (): Promise<void> => {
    const renewing = await LinkClient.open(file);
    await drive.renew(renewing);
    renewing.close();
  };
  const rest = {
    async post(url: string, body: Readonly<Record<string, unknown>>, transform: (text: string) => unknown = parseWithTextIds) {
      const ask = (): Promise<DriveReply> =>
        drive.post(toServedPath(url), encodeForm(body)).catch((error: NodeJS.ErrnoException) => {
          throw new HttpError(error.message, { code: error.code, url });
        });
      let { text, ret } = await ask();
      if (ret === outOfSession) {
        await renewSession();
        ({ text, ret } = await ask());
      }
      await member.beforeAnswer(body);
      if (ret !== 0) throw new HttpError("refused", { ret, url });
      return transform(text) as { body: unknown };
    },
  };
  const signIn = openTestSignIn(join(profile, "member.sqlite"), { corpId, vid, rootDirectory: driveRoot }, rest as DriveRequests);
  const { tables } = signIn;
  await PathDamon.openDriveRoot(driveRoot);
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: corpId, name: "Acme", encodedCorpName: "Acme" }));
  const { nimbra_admin_address: host, nimbra_admin_port: port, cacert_path: cacertPath } = drive.server;
  const server = { url: `https://${host}:${port}`, host, cacertPath };
  const events = createEventCenter();
  const [boxes, heard, opened, compared]: [MessageBox[], string[], string[], string[]] = [[], [], [], []];
  const invokeShell = async (method: string, params: readonly unknown[]): Promise<number | undefined> => {
    if (method === "mainService.showMessageBox") boxes.push(params[1] as MessageBox);
    if (method === "mainService.broadcast") heard.push(String(params[0]));
    if (method === "mainService.openFileInSystem") opened.push(...(params as string[]));
    return method === "mainService.showMessageBox" ? member.answerBox(params[1] as MessageBox) : undefined;
  };
  const hashWorkers = new WorkerQueue();
  const preferences = new Map<string, unknown>();
  const files = createMemberFiles(signIn, {
    hashWorkers,
    events,
    times,
    peers: network && new P2PManager(signIn, network.server),
    peerTimes: network?.times,
    broadcast: (message) => void signIn.told.push(message),
    reports: { oss: () => {}, ossNoAuth: () => {}, moniter: () => {}, moniterNoAuth: () => {} },
    road: new HttpRoad({ getProxyConfig: async () => ({}) as never }),
    getServer: async () => server,
    halyx: { getEncryptMode: async () => ({ cryptType: 0 }) },
    preference: {
      get: async <Value>(key: string) => preferences.get(key) as Value,
      set: async (key, value) => void preferences.set(key, value),
    },
    invokeShell: invokeShell as InvokeShell,
    shell: { hideFile: () => {}, openFile: (path) => void opened.push(path) },
    refreshFinderSync: () => {},
  });
  const { driveManager, local, lists } = files;
  const compareSoon = driveManager.compareSoon.bind(driveManager);
  driveManager.compareSoon = (paths) => {
    compared.push(...paths);
    compareSoon(paths);
  };
  const colleague = (await control.members()).find((other) => other.vid !== vid)?.vid ?? "";
  const member: TestMember = {
    ...files.services,
    drive: driveManager,
    boxes,
    heard,
    events,
    lists,
    compared,
    local,
    opened,
    vid,
    corpId,
    control,
    colleague,
    signIn,
    tables,
    server,
    folder: join(driveRoot, "Acme"),
    send: (cgi, fields) => drive.ask(cgi, fields),
    answerBox: ({ defaultId = 0 }) => defaultId,
    beforeAnswer: async () => {},
    async end() {
      await signIn.end();
      await hashWorkers.clear();
    },
    close: () => member.end(),
  };
  return member;
}
