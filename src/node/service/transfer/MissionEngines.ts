import { DownloadError } from "@/common/constants/MissionErrorCode";
import { Logger } from "@/common/logsink";
import type { DownloadEngine, DownloadEvents, PeerEngine, TransferFailure } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { TempFiles } from "@/node/service/transfer/TempFiles";
import type { EarlyEnd } from "@/node/service/transfer/Transfer";
import { TransferProgress } from "@/node/service/transfer/TransferProgress";
import type { Upload } from "@/node/service/transfer/Upload";
import type { Uploader } from "@/node/service/transfer/Uploader";

/** Colleagues' machines are asked for larger files only. */
const mostBytesFromServer = 10_485_760;
/** A list of the chunks of a larger one would not fit into memory. Whether such a file can be is for the server's way to tell. */
const mostBytesFromPeers = 1024 ** 4;

export type EngineParts = {
  readonly tempFiles: TempFiles;
  readonly downloader: DownloadEngine;
  readonly uploader: Pick<Uploader, "on" | "add" | "resume" | "cancel">;
  readonly peers?: PeerEngine;
  /** Whether large files come from colleagues' machines. */
  readonly shouldP2PDownload?: () => boolean;
};

type One = (mission: MissionItem) => void;
type Several = (missions: readonly MissionItem[]) => void;

/** What becomes of missions in the engines. Their states have changed by then. */
export type EngineNews = {
  readonly signing: Several;
  readonly syncing: Several;
  readonly started: One;
  readonly arrived: One;
  /** The server has the upload beside a colleague's file. */
  readonly hasConflict: (mission: Upload) => void;
  readonly failed: (mission: MissionItem, error: TransferFailure) => void;
  /** The file that was to get a new version is gone. */
  readonly refused: One;
};

/** Hands missions to the engines, and turns what those say into states. What they say of one that they have no more is ignored. */
export class MissionEngines {
  private readonly log = new Logger("node/service/MissionEngines");
  private readonly running = new Set<MissionItem>();
  private readonly progress: TransferProgress;

  constructor(
    private readonly parts: EngineParts,
    private readonly news: EngineNews,
  ) {
    this.progress = new TransferProgress(news.syncing);
    this.followDownloads(parts.downloader, this.ifRunning(this.failDownload));
    this.followUploads();
    if (!parts.peers) return;
    parts.peers.on(
      "Prepare",
      this.ifRunning((mission) => mission.notePeers()),
    );
    this.followDownloads(parts.peers, this.ifRunning(this.takeFromServer));
  }

  has(mission: MissionItem): boolean {
    return this.running.has(mission);
  }

  /** From now on it is under way. */
  take(mission: MissionItem, isOneOfMany: boolean): void {
    this.running.add(mission);
    mission.begin(isOneOfMany);
  }

  begin(mission: MissionItem): void {
    const { downloader, uploader, peers, tempFiles } = this.parts;
    if (!this.running.has(mission)) return; // stopped by somebody who has heard of it
    if (!mission.isDownload()) return mission.shouldResumeUpload() ? uploader.resume(mission) : uploader.add(mission);
    const isForPeers = mission.size > mostBytesFromServer && mission.size <= mostBytesFromPeers;
    const mayAskPeers = !mission.cargonDownload && isForPeers && !!this.parts.shouldP2PDownload?.();
    mission.comeFrom(mayAskPeers ? "peers" : "server", tempFiles.pathOf(mission));
    if (peers && mission.isP2PDownload) peers.createDownloadTaskWithMissionItem(mission);
    else downloader.add(mission);
  }

  /** Completes when nothing of it runs any more. Those that are not under way stay as they are. */
  async takeBack(mission: MissionItem, how: EarlyEnd): Promise<void> {
    const { downloader, uploader, peers } = this.parts;
    if (!mission.isUnderWay()) return;
    this.release(mission).end(how);
    if (!mission.isDownload()) uploader.cancel(mission);
    else if (peers && mission.isP2PDownload) await peers.suspendDownloadWithMissionItem(mission);
    else await downloader.cancel(mission);
  }

  private ifRunning<Mission extends MissionItem, Rest extends unknown[]>(handle: (mission: Mission, ...rest: Rest) => void) {
    return (mission: Mission, ...rest: Rest): void => {
      if (this.running.has(mission)) handle(mission, ...rest);
    };
  }

  private followDownloads(engine: Pick<DownloadEngine, "on">, onError: DownloadEvents["Error"]): void {
    engine.on(
      "Start",
      this.ifRunning((mission) => this.hasStarted(mission)),
    );
    engine.on(
      "Download",
      this.ifRunning((mission, byteCount: number) => this.progress.note(mission, byteCount)),
    );
    engine.on(
      "Complete",
      this.ifRunning((mission) => this.news.arrived(this.hasArrived(mission))),
    );
    engine.on("Error", onError);
  }

  private followUploads(): void {
    const { uploader } = this.parts;
    uploader.on("Sign", (missions, percentages) => {
      const signing = missions.filter((mission, at) => {
        mission.sign(percentages[at] ?? 0);
        return this.running.has(mission);
      });
      if (signing.length > 0) this.news.signing(signing);
    });
    uploader.on(
      "Create",
      this.ifRunning((mission) => this.hasStarted(mission)),
    );
    uploader.on(
      "Upload",
      this.ifRunning((mission, byteCount: number) => {
        mission.run();
        this.progress.note(mission, byteCount);
      }),
    );
    uploader.on(
      "Complete",
      this.ifRunning((mission) => this.news.arrived(this.hasArrived(mission))),
    );
    uploader.on(
      "Conflict",
      this.ifRunning((mission) => this.news.hasConflict(this.hasArrived(mission))),
    );
    uploader.on(
      "Error",
      this.ifRunning((mission, error: TransferFailure) => this.fail(mission, error)),
    );
    uploader.on(
      "Cancel",
      this.ifRunning((mission) => {
        this.release(mission).refuse();
        this.news.refused(mission);
      }),
    );
  }

  private hasStarted(mission: MissionItem): void {
    mission.run();
    this.news.started(mission);
  }

  /** No engine has it any more. */
  private release<Mission extends MissionItem>(mission: Mission): Mission {
    this.running.delete(mission);
    this.progress.end(mission);
    return mission;
  }

  private hasArrived<Mission extends MissionItem>(mission: Mission): Mission {
    this.release(mission).arrive();
    return mission;
  }

  private fail(mission: MissionItem, error: TransferFailure): void {
    this.release(mission).end("failed");
    this.news.failed(mission, error);
  }

  private readonly failDownload = (mission: MissionItem, error: TransferFailure): void => {
    const { errorCode = DownloadError.DOWNLOAD_UNKNOWN_ERROR } = error;
    this.fail(mission, Object.assign(error, { errorCode }));
  };

  /** What colleagues do not have. */
  private readonly takeFromServer = (mission: Download, error: TransferFailure): void => {
    this.log.info("the server gives what colleagues did not", mission.name, error.message);
    this.progress.end(mission);
    mission.leavePeers();
    this.parts.downloader.add(mission); // goes on where it has left off itself
  };
}
