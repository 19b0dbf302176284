import { VersionState } from "@/common/constants/fileItem";
import type { MissionOptions } from "@/common/contract/missionManager";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { Transfer } from "@/node/service/transfer/Transfer";

/** A file on its way down: to its place in the drive folder, or a copy to wherever the member wants it. */
export class Download extends Transfer {
  readonly direction = "down";
  /** Of the plain content, as the server gives it. */
  readonly fileInfoMD5: string;
  /** Bytes as stored; 0 while not known. */
  readonly transferSize: number;
  /** What has come so far lies there. */
  readonly downloadTmpPath: string = "";

  readonly autoOpenAfterDownload: boolean = false;
  readonly autoQuickLookAfterDownload: boolean = false;
  /** Where a copy for the member goes. */
  readonly saveAsPath: string;
  readonly isOutOfDateDownload: boolean = false;
  readonly cargonDownload: boolean = false;
  readonly isP2PDownload: boolean = false;
  readonly isP2PDownloading: boolean = false;
  /** Ends the wait of a complete download for a program that is saving in its place. */
  readonly stopWaiting: () => void = () => {};

  constructor(row: FileItem) {
    super(row);
    this.fileInfoMD5 = row.md5;
    this.transferSize = row.encry_key === "" ? Number(row.size) : row.encry_size;
    this.saveAsPath = row.saveAsPath;
  }

  protected override change(values: Partial<Download>): void {
    super.change(values);
  }

  want(options: MissionOptions, isFromStart: boolean): void {
    this.change({
      isOutOfDateDownload: this.versionState === VersionState.Synced_OutOfDate,
      autoOpenAfterDownload: options.openAfterDownload ?? false,
      autoQuickLookAfterDownload: options.quickLookAfterDownload ?? false,
      cargonDownload: options.cargonDownload ?? false,
      isBulk: options.isBulk ?? false,
    });
    this.renew(isFromStart);
  }

  /** Where the plain content lies when it is complete. */
  get finishedPath(): string {
    return `${this.downloadTmpPath}.plain`;
  }

  /** Where its parts lie, and who gives them. */
  comeFrom(source: "server" | "peers", downloadTmpPath: string): void {
    this.change({ downloadTmpPath, isP2PDownload: source === "peers" });
  }

  notePeers(): void {
    this.change({ isP2PDownloading: true });
  }

  /** Colleagues do not have it: it begins anew, with the server. */
  leavePeers(): void {
    this.change({ isP2PDownload: false, isP2PDownloading: false, syncByteCount: 0, transformSubState: this.steps.waiting });
  }

  noteStoredSize(transferSize: number): void {
    this.change({ transferSize });
  }

  waitInPlace(stopWaiting: () => void): void {
    this.change({ stopWaiting });
  }

  /** Its file can't get to its place for now: it counts as under way. */
  turnBack(): void {
    this.change({ isArriving: false, transformSubState: this.steps.running });
    this.unStoppablePromiseResolve();
  }

  /** The copy for the member lies there, perhaps under another name. */
  noteSavedCopy(saveAsPath: string): void {
    this.change({ saveAsPath });
  }

  /** Whether the file of a failed download is in its place all the same: then there is nothing to fetch. */
  hasCopy({ versionState, baseStoreId, store_id }: FileItem): boolean {
    return this.isDownloadFail() && versionState === VersionState.Synced_UpToDate && baseStoreId === store_id;
  }

  noteCopy(): void {
    this.change({ transformSubState: this.steps.done });
  }
}
