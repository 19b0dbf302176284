import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { Events } from "@/common/events";
import type { WindowMessage } from "@/common/constants/windowMessages";
import { fileItem, openTestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import type { DownloadEvents, PeerEngine } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { Upload } from "@/node/service/transfer/Upload";
import { TakenFiles } from "@/node/service/disk/TakenFiles";
import { MissionListener } from "@/node/service/transfer/MissionListener";
import { MissionManager, type MissionParts } from "@/node/service/transfer/MissionManager";
import { MissionRepair } from "@/node/service/transfer/MissionRepair";
import { MissionRows } from "@/node/service/transfer/MissionRows";
import { TempFiles } from "@/node/service/transfer/TempFiles";
import type { UploaderEvents } from "@/node/service/transfer/Uploader";

/** Does nothing by itself: the test says what happens. */
class ScriptedEngine<
  Mission extends MissionItem,
  Table extends { [K in keyof Table]: (...args: never[]) => unknown },
> extends Events<Table> {
  /**
   * Only `cancel` takes a mission out. One whose end the test has announced is still held.
   */
  private readonly holding = new Set<Mission>();
  /**
   * In the order of the calls, such as "add a.txt", then "cancel a.txt".
   */
  readonly calls: string[] = [];

  /**
   * A copy, so a test can go through it while missions are cancelled.
   */
  get held(): readonly Mission[] {
    return [...this.holding];
  }

  add(mission: Mission): void {
    this.calls.push(`add ${mission.name}`);
    this.holding.add(mission);
  }

  resume(mission: Mission): void {
    this.calls.push(`resume ${mission.name}`);
    this.holding.add(mission);
  }

  /**
   * Completes without any event, as the engines promise for a pause.
   */
  async cancel(mission: Mission): Promise<void> {
    this.calls.push(`cancel ${mission.name}`);
    this.holding.delete(mission);
  }
}

class ScriptedPeers
  extends ScriptedEngine<Download, DownloadEvents & { Prepare: (mission: Download) => void }>
  implements PeerEngine
{
  /**
   * The peer engine's names lead to the same notes: a peer download shows up as "add" and its
   * pause as "cancel".
   */
  createDownloadTaskWithMissionItem = (mission: Download): void => this.add(mission);
  suspendDownloadWithMissionItem = (mission: Download): Promise<void> => this.cancel(mission);
}

/** The manager over a store of its own, with engines that the test speaks for. */
export async function openTestManager() {
  const tables = await openTestTables();
  const temp = join(tables.folder, "temp");
  mkdirSync(temp);
  const downloader = new ScriptedEngine<Download, DownloadEvents>();
  const uploader = new ScriptedEngine<Upload, UploaderEvents>();
  const peers = new ScriptedPeers();
  const heard: WindowMessage[] = [];
  const placed: string[] = [];
  // A drive folder without copies where each wished name is free: paths come back as they were
  // given, and `giveFreely` moves nothing.
  const disk: MissionParts["disk"] = {
    localPath: ({ drivePath }) => drivePath,
    copyPath: () => "",
    exists: async () => false,
    findFreePath: async (path) => path,
    giveFreely: async (_file, path) => path,
    taken: new TakenFiles({ getPath: () => tables.folder, tempFolder: temp }),
  };
  // Fetching brings nothing and rows come back unchanged, so the tables hold just what the test or
  // the manager has put there.
  const lists: MissionParts["lists"] = {
    fetch: async () => {},
    fetchDir: async () => {},
    fetchDirRecursively: async () => {},
    findPlaces: async (rows) => rows,
    isServed: async () => true,
    followLoss: async () => {},
  };
  const tellPages = (): void => {};

  /** As after a restart: the same store, nothing else. */
  const open = (): MissionManager => {
    // Engines, `heard` and `placed` are shared by all managers opened here, so notes from before a
    // restart are still in them.
    const rows = new MissionRows(tables.files, "c");
    const manager = new MissionManager({
      signIn: { corpId: "c", tables },
      disk,
      rows,
      tempFiles: new TempFiles(() => temp, "7"),
      repair: new MissionRepair("c", tables, lists, tellPages),
      lists,
      isInDrive: () => false,
      downloader,
      uploader,
      peers,
      shouldP2PDownload: () => true,
      broadcast: (...message) => heard.push(message),
      tellPages,
    });
    new MissionListener({
      tables,
      rows,
      disk,
      lists,
      tellPages,
      copies: {
        // `push` answers the new length, at least 1, so `hasCopy` is true each time while the name
        // is noted.
        place: async (row) => ({ hasCopy: placed.push(row.name) > 0, conflictPath: "" }),
        sent: { note: async () => false } as never,
        copyEarly: () => {},
        dropEarly: () => {},
        // Nothing is withdrawn; the take-over follows at once.
        withdrawSecond: (_second, _sent, _travelled, takeOver) => takeOver(),
      },
      paths: { buildPathForFileItems: async () => {} },
      builder: { fillRedundantFieldsWithRoomInfo: async () => {} },
      open: async () => {},
    }).initEventListener(manager);
    return manager;
  };

  return {
    tables,
    temp,
    disk,
    downloader,
    uploader,
    peers,
    heard,
    placed,
    open,
    /** Files of the server, by their paths; answers their keys. */
    async addFiles(...paths: string[]): Promise<number[]> {
      // The store id is made from the path, so different paths have different content: "a.txt"
      // gets "a.txt, 1".
      const rows = paths.map((path) => fileItem(path, { store_id: `${path}, 1`, size: "10" }));
      await tables.files.save(rows, "test");
      return rows.map(({ local_id }) => local_id!);
    },
  };
}
