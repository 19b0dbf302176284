import { VersionState } from "@/common/constants/fileItem";
import { pageChannels } from "@/common/constants/pageChannels";
import type { Calls } from "@/common/contract/calls";
import type { Moment } from "@/common/contract/fileOperationManager";
import type { MissionOptions } from "@/common/contract/missionManager";
import type { PageBridge } from "@/common/contract/pageBridge";
import type { FileFilter } from "@/common/contract/shellModules";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { InvokeClient } from "@/common/invoke";
import { isDirType } from "@/renderer/items/entryTypes";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";
import type { Logic } from "@/renderer/platform/Logic";

export type Transmitter = ReturnType<typeof createTransmitter>;

type ChosenFile = { readonly path: string; readonly size?: number };
type Kind = "file" | "directory" | "all";
type Transferred = Pick<UIFileItem, "fileItemId">;
type Downloaded = Pick<UIFileItem, "id" | "fileItemId" | "type" | "versionState">;

type DownloadOptions = {
  readonly openAfterDownload?: boolean;
  readonly quickLookAfterDownload?: boolean;
  /** From the server alone, never from a colleague's machine. */
  readonly cargonDownload?: boolean;
  /** Asks where to put a copy, outside the drive's own folder. */
  readonly userSelectSavePath?: boolean;
};

/** Who asks for a transfer. */
const source = "Client";
/** A save-as counts as a download in the list of recent files. */
const downloadOperation = 9;

const logger = new Logger("renderer/platform/shell/Transmitter");

const isCancelled = (error: unknown): boolean => Boolean((error as { readonly __CANCEL__?: boolean } | undefined)?.__CANCEL__);

/** A member who changes their mind is no error. */
function logFailure(action: string, error: unknown): void {
  if (isCancelled(error)) logger.info(`user cancel ${action} action`);
  else logger.error(`${action} error`, error);
}

const isList = <Item>(target: Item | readonly Item[]): target is readonly Item[] => Array.isArray(target);
const asList = <Item>(target: Item | readonly Item[]): readonly Item[] => (isList(target) ? target : [target]);

function keyOf({ fileItemId }: Transferred): number {
  if (fileItemId === undefined) throw new Error("a file without fileItemId has no transfer");
  return fileItemId;
}

const isUpToDate = ({ versionState }: Downloaded): boolean => versionState === VersionState.Synced_UpToDate;

type Road = {
  readonly bridge: PageBridge;
  readonly invoke: InvokeClient;
  readonly getGlobal: GetGlobal;
  readonly Logic: Logic;
};

/** What pages do with transfers. */
export function createTransmitter({ bridge, invoke, getGlobal, Logic }: Road) {
  const shell = () => getGlobal("mainProcessModule");

  /** Nobody waits for the end; a failure shows at the file. */
  const begin = (call: Promise<unknown>): void => void call.catch((error: unknown) => logFailure("download", error));

  async function askSavePath(): Promise<string | undefined> {
    try {
      return (await shell().windowManager.showSaveDialog())[0];
    } catch (error) {
      logFailure("download", error);
      return undefined;
    }
  }

  async function saveCopies(files: readonly Downloaded[]): Promise<void> {
    const savePath = await askSavePath();
    const [first] = files;
    if (!savePath || !first) return;
    const ids = files.map(({ id }) => id);
    logger.info("FileOperationManager.download savePath = ", savePath, ids);
    await invoke("FileOperationManager.download", ids, savePath);
    if (files.length === 1 && isUpToDate(first)) begin(invoke("RecentFileManager.recordOperation", first.id, downloadOperation));
  }

  /**
   * Brings the copies on this machine up to date. One call for all of them: the browser refuses hundreds at once, and whoever would wait
   * for their turn goes with the window.
   */
  async function bringHere(files: readonly Downloaded[], options: DownloadOptions): Promise<void> {
    const due = files.filter((file) => !isUpToDate(file));
    if (due.length === 0) return;
    reportDownload();
    const { openAfterDownload = false, quickLookAfterDownload, cargonDownload = false } = options;
    const missionOptions = { syncType: 0, openAfterDownload, quickLookAfterDownload };
    const keysOf = (isWanted: (file: Downloaded) => boolean): readonly number[] =>
      due.filter(isWanted).flatMap(({ fileItemId }) => fileItemId ?? []);
    const folders = keysOf(({ type }) => isDirType(type));
    const plain = keysOf(({ type }) => !isDirType(type));
    await Promise.all([
      folders.length > 0 && invoke("FileOperationManager.keepFolders", folders),
      plain.length > 0 && addAndStart(plain, { ...missionOptions, cargonDownload }),
    ]);
  }

  async function addAndStart(fileItemIds: readonly number[], options: MissionOptions): Promise<void> {
    const ids = await invoke("MissionManager.add", fileItemIds, options, source);
    if (ids && ids.length > 0) begin(invoke("MissionManager.start", ids, source));
  }

  const reportDownload = (): void => {
    const record = { itemname: "add_download_button", CropID: Logic.getCorpInfo().corpid };
    invoke("ReportManager.oss", record, { biz: "file" }).catch(() => {}); // logged by the client
  };

  return {
    /** Fails with the mark `__CANCEL__` when the member chooses nothing. */
    showOpenDialog: async (
      kind: Kind | "storage",
      multiSelect = true,
      withSize = false,
      onMainWindow = true,
    ): Promise<readonly ChosenFile[]> => {
      logger.info("showOpenDialog onMainWindow", onMainWindow);
      const answer = await bridge.invoke(pageChannels.MSG_TRANSMIT_OPEN_DIALOG, kind, multiSelect, withSize, onMainWindow);
      return answer as readonly ChosenFile[];
    },

    /** The same over a window of the documents, for files of some kinds alone. */
    showLettrioAppOpenDialog: async (
      kind: Kind,
      multiSelect = true,
      withSize = false,
      filters: readonly FileFilter[] = [],
    ): Promise<readonly ChosenFile[]> => {
      try {
        const answer = await shell().LettrioWindowController.showOpenDialog(kind, multiSelect, withSize, filters);
        return answer ? (JSON.parse(answer) as readonly ChosenFile[]) : [];
      } catch (error) {
        logFailure("showOpenDialog", error);
        throw error;
      }
    },

    checkUploadFilesIsOverlimit: (paths: readonly string[]) => invoke("FileManager.checkUploadFilesIsOverlimit", paths),

    /** By way of the folder on this machine. */
    newUploadByPath: async (paths: readonly string[], { father_id }: { readonly father_id: string }): Promise<void> => {
      if (paths.length > 0) await invoke("FileManager.moveFileByFilePaths", paths, father_id);
      else logger.info("newUploadByPath filePaths is Empty");
    },

    uploadByPath: async (
      paths: readonly string[],
      { space_id, father_id }: Readonly<Record<"space_id" | "father_id", string>>,
    ): Promise<void> => {
      if (paths.length === 0) {
        logger.info("uploadByPath filePaths is Empty");
        return;
      }
      try {
        await invoke("FileOperationManager.upload", paths, space_id, father_id, source);
      } catch (error) {
        logFailure("uploadByPath", error);
        throw error;
      }
    },

    /** The new folder takes the place of the old one once all of it is there. */
    replaceFolder: (
      replacedId: string,
      path: string,
      { space_id, father_id }: Readonly<Record<"space_id" | "father_id", string>>,
      asked: Moment,
    ) => invoke("FileOperationManager.replaceFolder", replacedId, path, space_id, father_id, source, asked),

    /** Uploads that have a row already, by its key. */
    uploadById: async (fileItemIds: readonly number[]): Promise<void> => {
      if (fileItemIds.length === 0) return;
      try {
        await invoke("FileOperationManager.uploadByFileItemIds", fileItemIds, source);
        logger.info("FileOperationManager uploadByFileItemIds finished");
      } catch (error) {
        logFailure("uploadById", error);
      }
    },

    /**
     * Files whose copy is up to date are left alone, but for a copy in a place of the member's choice. Fails when nothing has begun;
     * what fails later shows at the file.
     */
    download: async (target: Downloaded | readonly Downloaded[], options: DownloadOptions = {}): Promise<void> => {
      if (!options.userSelectSavePath) return bringHere(asList(target), options);
      if (!isList(target)) reportDownload();
      await saveCopies(asList(target));
    },

    pause: async (target: Transferred | readonly Transferred[]): Promise<void> => {
      await invoke("MissionManager.stop", asList(target).map(keyOf));
    },
    resume: async (target: Transferred | readonly Transferred[]): Promise<void> => {
      await invoke("MissionManager.start", asList(target).map(keyOf), source);
    },
    getSyncFileItems: () => invoke("MissionManager.getMissions"),
    deleteSyncFileItem: (target: Transferred | readonly Transferred[]) => invoke("MissionManager.del", asList(target).map(keyOf)),
    cancelFileItem: (target: Transferred | readonly Transferred[]) => invoke("MissionManager.cancel", asList(target).map(keyOf)),
    updateUploadMission: (...changes: Parameters<Calls["FileManager.updateUploadMission"]>) =>
      invoke("FileManager.updateUploadMission", ...changes),
    stopSyncFileItem: (target: Transferred | readonly Transferred[]) =>
      invoke("FileManager.stopSyncFileItem", asList(target).map(keyOf)),

    /** Whether another program holds one of them. Only Windows locks files. */
    ensureHasFileLocked: async (files: ReadonlyArray<Pick<UIFileItem, "id">>): Promise<boolean | undefined> =>
      Logic.isWindows()
        ? invoke(
            "MoveCompat.checkFileItemListLocked",
            files.map(({ id }) => id),
          )
        : undefined,
  };
}
