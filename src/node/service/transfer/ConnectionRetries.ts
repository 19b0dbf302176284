import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";
import type { ServerWatch } from "@/node/service/status/ServerWatch";
import type { TransferFailure } from "@/node/service/transfer/engines";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

/** As long as the server has not said why. */
const connectionCodes: ReadonlySet<number | undefined> = new Set([
  DownloadError.GET_URL_FAIL,
  DownloadError.GET_FILE_SIZE_NETWORK_FAIL,
  DownloadError.GET_FILE_SIZE_NETWORK_TIMEOUT,
  DownloadError.DOWNLOAD_BLOCK_ERROR,
  DownloadError.DOWNLOAD_BLOCK_TIMEOUT,
  DownloadError.DOWNLOAD_BLOCK_SOCKET_HANG_UP,
  UploadError.CONNECT_CARGON_TIME_OUT,
  UploadError.CONNECT_CARGON_CONNECT_RESET,
  UploadError.CARGON_CGI_ERROR,
  UploadError.CARGON_RESUME_UPLOAD_FILE_ERROR,
  UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON,
  UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED,
]);

/** Whether a transfer has failed for want of a connection. */
const lacksConnection = ({ errorCode, cgiErrorCode, isCutOff = false }: Omit<TransferFailure, keyof Error>): boolean =>
  cgiErrorCode === undefined && (isCutOff || connectionCodes.has(errorCode));

type ConnectionParts = {
  readonly missions: Pick<MissionManager, "on" | "start">;
  readonly server: Pick<ServerWatch, "noteLoss" | "noteSuccess" | "onReturn">;
  /** The sync drive looks after what goes up from there. */
  readonly isInDrive: (path: string) => boolean;
};

/** Lets transfers that have failed for want of a connection go on where they were, as soon as the server answers. */
export class ConnectionRetries {
  private readonly log = new Logger("node/service/ConnectionRetries");
  private readonly failed = new Set<number>();

  constructor(private readonly parts: ConnectionParts) {}

  /** Answers the undo. */
  listen(): () => void {
    const { missions, server } = this.parts;
    const forget = (list: readonly MissionItem[]): void => {
      for (const { fileItemId } of list) this.failed.delete(fileItemId);
    };
    const undos = [
      missions.on(MSG_MISSION.ERROR, (mission, error) => this.take(mission, error)),
      missions.on(MSG_MISSION.COMPLETE, () => server.noteSuccess()),
      ...[MSG_MISSION.PEND, MSG_MISSION.STOP, MSG_MISSION.CANCEL, MSG_MISSION.DELETE].map((name) => missions.on(name, forget)),
      server.onReturn(() => this.goOn()),
    ];
    return () => undos.forEach((undo) => undo());
  }

  private take(mission: MissionItem, error: TransferFailure): void {
    if (!lacksConnection(error)) return;
    this.parts.server.noteLoss();
    if (mission.isDownload() || !this.parts.isInDrive(mission.uploadFilePath)) this.failed.add(mission.fileItemId);
  }

  private async goOn(): Promise<void> {
    if (this.failed.size === 0) return;
    const ids = [...this.failed];
    this.failed.clear();
    try {
      await this.parts.missions.start(ids, "ConnectionRetries");
    } catch (error) {
      this.log.warn("transfers do not go on by themselves", ids.length, error);
    }
  }
}
