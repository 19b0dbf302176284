import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WindowMessage } from "@/common/constants/windowMessages";
import { HttpRoad } from "@/common/node/HttpRoad";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { MessageBox } from "@/common/contract/mainService";
import type { SseMessage } from "@/common/contract/sseMessages";
import type { InvokeShell } from "@/node/lib/invoke";
import { createEventCenter, type EventCenter } from "@/node/lib/serviceEvents";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { createDownStream, createDrive } from "@/node/service/drive/createDrive";
import type { DriveManager } from "@/node/service/drive/DriveManager";
import { DriveWhiteListManager } from "@/node/service/fs/DriveWhiteListManager";
import { createFileOperator } from "@/node/service/file/createFileOperator";
import type { FileOperator } from "@/node/service/file/FileOperator";
import { createFileLists, createFileServices, type FileLists } from "@/node/service/filelist/createFileServices";
import { createLocalFiles, type LocalFiles } from "@/node/service/fs/createLocalFiles";
import { FileUtils } from "@/node/service/fs/FileUtils";
import { PathDamon } from "@/node/service/fs/PathDamon";
import { encodeForm } from "@/node/model/logic_model/encodeForm";
import { openTestSignIn, type TestSignIn } from "@/node/service/login/signIn.fixture";
import type { DriveRequests } from "@/node/service/rest/bindRequests";
import { HttpError } from "@/node/service/rest/HttpError";
import { toServedPath } from "@/node/service/rest/RestManager";
import { createInitiator, createOperations } from "@/node/service/operation/createOperations";
import type { FileOperationManager } from "@/node/service/operation/FileOperationManager";
import { P2PManager } from "@/node/service/peers/P2PManager";
import type { PeerTimes } from "@/node/service/peers/P2PRequest";
import type { P2PServer } from "@/node/service/peers/P2PServer";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { createTransferServices } from "@/node/service/transfer/createTransferServices";
import { waitingTimes } from "@/node/service/waitingTimes";
import { DriveClient, LinkClient } from "../../../../standins/clients.fixture";
import type { Control } from "../../../../standins/control";
import { startStandins } from "../../../../standins";
import type { Seat } from "../../../../standins/seats";

/**
 * Derived from the factories, so a service added to one of them reaches the tests without being
 * named here. The two below come from factories that return a single service.
 */
type Services = ReturnType<typeof createSpaceServices> &
  ReturnType<typeof createFileServices> &
  ReturnType<typeof createTransferServices> & {
    readonly FileOperator: FileOperator;
    readonly FileOperationManager: FileOperationManager;
  };

export type TestMember = Services & {
  readonly lists: FileLists;
  readonly local: LocalFiles;
  /** Begins with its `start`. */
  readonly drive: DriveManager;
  /** What the sync drive has told the member. */
  readonly boxes: readonly MessageBox[];
  readonly events: EventCenter;
  /** Paths in the drive folder that were to be looked at. */
  readonly compared: readonly string[];
  /** What the system was asked to open. */
  readonly opened: readonly string[];
  /** What the windows have been told. */
  readonly heard: readonly WindowMessage[];
  readonly vid: string;
  readonly corpId: string;
  /** Has the run of the company's other members. */
  readonly control: Control;
  /**
   * The vid of the first other member that `control` lists, or empty if there is none.
   */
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
  // Adds to the same object instead of copying it: `post` reads `beforeAnswer` from that object,
  // so a hook set on a copy would never run.
  return Object.assign(member, {
    standins,
    async close() {
      // The order matters: the services end while their server still answers, and the profile goes
      // last because the store and the drive folder lie in it.
      await member.end();
      await standins.close();
      // Without `force` this throws if the directory is gone already.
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
  // The link serves only to sign in and to ask who the member is, so it is closed before any
  // service exists.
  const link = await LinkClient.open(file);
  const drive = await DriveClient.signIn(link);
  const { data } = await link.ask("halyx_getVid");
  link.close();

  // The vid comes from a cookie of the sign-in. The company's id may lie in a nested `data` or
  // directly in the answer; the nested one wins, and `String` makes text of a number.
  const [vid, corpId] = [
    drive.cookies["nimbra_uin"] ?? "",
    String((data["data"] as typeof data | undefined)?.["corpId"] ?? data["corpId"]),
  ];
  const rest = {
    async post(url: string, body: Readonly<Record<string, unknown>>, transform: (text: string) => unknown = parseWithTextIds) {
      // No answer at all becomes an error with a `code`, a refusal further down one with a `ret`,
      // so callers can tell the two apart.
      const { text, ret } = await drive.post(toServedPath(url), encodeForm(body)).catch((error: NodeJS.ErrnoException) => {
        throw new HttpError(error.message, { code: error.code, url });
      });
      // Waits after the server has acted but before `ret` is looked at, so a test can hold back
      // refusals as well as successes. A request that got no answer never comes here. `member`
      // must be assigned by then, or this line throws a ReferenceError.
      await member.beforeAnswer(body);
      if (ret !== 0) throw new HttpError("refused", { ret, url });
      return transform(text) as { body: unknown };
    },
  };
  const signIn = openTestSignIn(join(profile, "member.sqlite"), { corpId, vid, rootDirectory: driveRoot }, rest as DriveRequests);
  const { tables } = signIn;
  await PathDamon.openDriveRoot(driveRoot);
  // The encoded name has to match the last part of `folder` below, where tests look for the
  // company's files.
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: corpId, name: "Acme", encodedCorpName: "Acme" }));
  const compared: string[] = [];
  const comparison = {
    // Notes the paths and still passes them on, so the drive behaves as it would without the
    // recording.
    compareSoon(paths: readonly string[]) {
      compared.push(...paths);
      driveManager.compareSoon(paths);
    },
  };
  // Goes straight to the drive, so paths from the white list do not show up in `compared`.
  const whiteList = new DriveWhiteListManager(times.whiteListMs, (paths) => driveManager.compareSoon(paths));
  const disk = new FileUtils(() => driveRoot, { hideFile: () => {} }, whiteList);
  // What services broadcast themselves ends in `signIn.told`; `heard` gets only what is sent
  // through the shell.
  const broadcast = (message: SseMessage): void => void signIn.told.push(message);
  const local = createLocalFiles(signIn, disk, broadcast);
  // Stays undefined without a network; the transfers take that as it is, and the file services get
  // a stub further down.
  const peers = network && new P2PManager(signIn, network.server);
  const { nimbra_admin_address: host, nimbra_admin_port: port, cacert_path: cacertPath } = drive.server;
  const server = { url: `https://${host}:${port}`, host, cacertPath };
  const events = createEventCenter();
  const spaces = createSpaceServices(signIn, disk, events);
  const heard: WindowMessage[] = [];
  const hashWorkers = new WorkerQueue();
  const transfers = createTransferServices(signIn, {
    local,
    hashWorkers,
    broadcast,
    peers,
    peerTimes: network?.times,
    // A function because the lists are made later, from the missions that these transfers return.
    getLists: () => lists.request,
    recent: spaces.RecentFileManager,
    reports: { oss: () => {}, ossNoAuth: () => {}, moniter: () => {}, moniterNoAuth: () => {} },
    road: new HttpRoad({ getProxyConfig: async () => ({}) as never }),
    getServer: async () => server,
    halyx: { getEncryptMode: async () => ({ cryptType: 0 }) },
    preference: { get: async () => null, set: async () => {} },
    invokeShell: (async (method: string, params: never) => {
      // Any method other than the broadcast is taken to carry a list of paths to open, so a call
      // with other parameters would put wrong entries into `opened`.
      if (method === "mainService.broadcast") heard.push(params);
      else opened.push(...(params as string[]));
    }) as InvokeShell,
  });
  const { MissionManager: missions } = transfers;
  const reports = { moniter: () => {}, oss: () => {} };
  const driveParts = { local, missions, broadcast, comparison, reports };
  // Made once, because the lists and the drive must work with the same down stream.
  const downStreamParts = createDownStream(signIn, driveParts);
  const listParts = { ...local, missions, downStream: downStreamParts.downStream };
  const lists = createFileLists(signIn, listParts);
  const operationParts = { ...lists, paths: local.paths, missions, broadcast };
  const initiator = createInitiator(signIn, operationParts);
  const operator = createFileOperator(signIn, { ...driveParts, ...lists, reloadLists: () => {} });
  const opened: string[] = [];
  const shell = { openFile: (path: string) => void opened.push(path) };
  const colleague = (await control.members()).find((other) => other.vid !== vid)?.vid ?? "";
  const files = {
    ...createFileServices(signIn, {
      ...listParts,
      lists,
      shell,
      initiator,
      comparison,
      peers: peers ?? { reportAddr: async () => {} },
      broadcast,
      times,
    }),
    FileOperator: operator,
  };
  const boxes: MessageBox[] = [];
  const driveManager = createDrive(signIn, {
    ...driveParts,
    ...downStreamParts,
    whiteList,
    initiator,
    events,
    times,
    services: { ...spaces, ...files },
    // The message box is the second of the parameters; the method and the first parameter are
    // ignored, so every call of the drive to the shell counts as a box.
    refreshFinderSync: () => {},
    invokeShell: (async (_method: string, [, box]: [null, MessageBox]) => void boxes.push(box)) as never as InvokeShell,
  });
  // Tied to the sign-in, which is why `end` below has no step for the drive.
  signIn.onEnd(() => driveManager.stop());
  const member: TestMember = {
    ...spaces,
    ...transfers,
    ...files,
    FileOperationManager: createOperations(signIn, { ...operationParts, operator, initiator }),
    drive: driveManager,
    boxes,
    events,
    lists,
    compared,
    local,
    opened,
    heard,
    vid,
    corpId,
    control,
    colleague,
    signIn,
    tables,
    server,
    folder: join(driveRoot, "Acme"),
    // Uses the client directly and not `rest`, so `beforeAnswer` does not hold these requests
    // back.
    send: (cgi, fields) => drive.ask(cgi, fields),
    // Lets everything through until a test assigns its own. It is looked up anew for each answer,
    // so a change also applies to requests that are already under way.
    beforeAnswer: async () => {},
    async end() {
      // The sign-in ends first, and only then is the queue cleared that its transfers hash with.
      await signIn.end();
      await hashWorkers.clear();
    },
    close: () => member.end(),
  };
  return member;
}
