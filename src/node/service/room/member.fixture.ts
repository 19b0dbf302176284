import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import type { SseMessage } from "@/common/contract/sseMessages";
import { createEventCenter } from "@/node/lib/serviceEvents";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { createFileLists, createFileServices, type FileLists } from "@/node/service/filelist/createFileServices";
import { createLocalFiles, type LocalFiles } from "@/node/service/fs/createLocalFiles";
import { FileUtils } from "@/node/service/fs/FileUtils";
import { encodeForm } from "@/node/model/logic_model/encodeForm";
import { openTestSignIn } from "@/node/service/login/signIn.fixture";
import type { SignIn } from "@/node/service/login/SignIn";
import type { DriveRequests } from "@/node/service/rest/bindRequests";
import { HttpError } from "@/node/service/rest/HttpError";
import { createSpaceServices } from "@/node/service/room/createSpaceServices";
import { unbuilt } from "@/node/service/unbuilt";
import { DriveClient, LinkClient } from "../../../../standins/clients.fixture";
import type { Control } from "../../../../standins/control";
import { startStandins } from "../../../../standins";

type Services = ReturnType<typeof createSpaceServices> & ReturnType<typeof createFileServices>;

export type TestMember = Services & {
  readonly lists: FileLists;
  readonly local: LocalFiles;
  /** What the system was asked to open. */
  readonly opened: readonly string[];
  readonly vid: string;
  readonly corpId: string;
  /** Has the run of the company's other members. */
  readonly control: Control;
  readonly colleague: string;
  readonly signIn: SignIn;
  readonly tables: UserTables;
  /** The drive server. */
  readonly server: AdminServerAddress;
  /** The company's folder in the drive folder. */
  readonly folder: string;
  /** For requests that other services make. */
  send(cgi: string, fields: object): Promise<unknown>;
  /** Holds back what the server has answered to a request. */
  beforeAnswer: (form: Readonly<Record<string, unknown>>) => Promise<void>;
  close(): Promise<void>;
};

/** The services of one member with stores and a drive folder of their own, and the drive server behind them. */
export async function openTestMember(): Promise<TestMember> {
  const profile = mkdtempSync(join(tmpdir(), "nb-member-"));
  const standins = await startStandins({ profile });
  const link = await LinkClient.open(standins.file);
  const drive = await DriveClient.signIn(link);
  const { data } = await link.ask("halyx_getVid");
  link.close();

  const [vid, corpId] = [
    drive.cookies["nimbra_uin"] ?? "",
    String((data["data"] as typeof data | undefined)?.["corpId"] ?? data["corpId"]),
  ];
  const rest = {
    async post(url: string, body: Readonly<Record<string, unknown>>, transform: (text: string) => unknown = parseWithTextIds) {
      const { text, ret } = await drive.post(url, encodeForm(body));
      await member.beforeAnswer(body);
      if (ret !== 0) throw new HttpError("refused", { ret, url });
      return transform(text) as { body: unknown };
    },
  };
  const driveRoot = join(profile, "drive");
  const signIn = openTestSignIn(join(profile, "member.sqlite"), { corpId, vid, rootDirectory: driveRoot }, rest as DriveRequests);
  const { tables } = signIn;
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: corpId, name: "Acme", encodedCorpName: "Acme" }));
  const disk = new FileUtils(() => driveRoot, { hideFile: () => {} }, unbuilt.driveWhiteList);
  const broadcast = (message: SseMessage): void => void signIn.told.push(message);
  const local = createLocalFiles(signIn, disk, broadcast);
  const { missionManager: missions, downStreamSynchronizer: downStream, missionInitiator: initiator } = unbuilt;
  const { driveComparison: comparison, peerAddresses: peers } = unbuilt;
  const listParts = { ...local, missions, downStream };
  const lists = createFileLists(signIn, listParts);
  const opened: string[] = [];
  const shell = { openFile: (path: string) => void opened.push(path) };
  const { control } = standins;
  const { nimbra_admin_address: host, nimbra_admin_port: port, cacert_path: cacertPath } = drive.server;
  const colleague = (await control.members()).find((other) => other.vid !== vid)?.vid ?? "";
  const member: TestMember = {
    ...createSpaceServices(signIn, disk, createEventCenter()),
    ...createFileServices(signIn, { ...listParts, lists, shell, initiator, comparison, peers, broadcast }),
    lists,
    local,
    opened,
    vid,
    corpId,
    control,
    colleague,
    signIn,
    tables,
    server: { url: `https://${host}:${port}`, host, cacertPath },
    folder: join(driveRoot, "Acme"),
    send: (cgi, fields) => drive.ask(cgi, fields),
    beforeAnswer: async () => {},
    async close() {
      await signIn.end();
      await standins.close();
      rmSync(profile, { recursive: true });
    },
  };
  return member;
}
