/*
 * Decides which menu entries a mission gets and carries out the chosen one. `listActions` yields
 * entries whose keys are looked up in the table that `useMissionActions` returns, where each
 * handler takes a list of missions. Places are looked up afresh before they are shown, and
 * failures of that lookup are told to the member.
 */
import type { FileRow } from "@/common/contract/fileRow";
import type { MissionRecord } from "@/common/contract/missionManager";
import { useBus } from "@/renderer/bus/bus";
import type { MenuItem } from "@/renderer/components/overlay/menuItems";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { usePlatform } from "@/renderer/platform/platform";
import { hasFailed, hasSucceeded, isRetryable, isSyncing } from "@/renderer/transfers/missionTexts";

/**
 * The values serve both as keys of the menu items and as keys of the handlers, so the two sides
 * have to use the same constant.
 */
export const ACTION = {
  STOP_SYNC: "stopSyncAndDelete",
  RETRY: "retry",
  VIEW_IN_FINDER: "viewCurrentFolderInFinder",
  VIEW_IN_NIMBRA: "viewCurrentFolderInNimbra",
  CLEAR_HISTORY: "clearHistory",
  CLEAR_HISTORY_ALL: "clearHistoryAll",
} as const;

/** What a member can do with one mission of the list. */
export function listActions(mission: MissionRecord, isWindows: boolean): readonly MenuItem[] {
  // Being done decides three entries. A finished mission saved elsewhere lacks the entry for
  // Nimbra but can still be shown in its folder.
  const isDone = hasSucceeded(mission);
  const finder = isWindows ? "在文件夹中查看" : "在 Finder 查看";
  return [
    ...(isSyncing(mission) || hasFailed(mission) ? [{ key: ACTION.STOP_SYNC, value: "停止并删除" }] : []),
    ...(isRetryable(mission) ? [{ key: ACTION.RETRY, value: "重试" }] : []),
    ...(isDone && !mission.isSaveAsMission ? [{ key: ACTION.VIEW_IN_NIMBRA, value: "在Nimbra中查看" }] : []),
    ...(isDone ? [{ key: ACTION.VIEW_IN_FINDER, value: finder }] : []),
    ...(isDone ? [{ key: ACTION.CLEAR_HISTORY, value: "清除记录" }] : []),
  ];
}

export function useMissionActions(close: () => void) {
  const { Api, Logic, Transmitter } = usePlatform();
  const { confirm, toast } = useMessages();
  const tellFailure = useFailureNote();
  const bus = useBus();

  /** A file may have got another name or place since, or be gone; what was saved elsewhere is no file of the drive. */
  async function showPresentPlace(mission: MissionRecord, show: (file: FileRow) => unknown): Promise<void> {
    // `null` means the file is gone and is told as such; `undefined` ends without a word. `show`
    // is awaited inside the `try`, so that its failures are told too.
    try {
      const file = await Api.getFileInfoByFileId(mission.fileItemRemoteId);
      if (file === null) toast({ type: "error", message: "文件不存在" });
      if (file) await show(file);
    } catch (error) {
      tellFailure(error);
    }
  }
  async function showCopy({ file_id: id }: FileRow): Promise<void> {
    const path = await Logic.getLocalPath(id);
    if (path) await Logic.showFileInFolder(path);
    else toast({ type: "error", message: "文件尚未下载到本机，请先下载" });
  }

  const actions: Readonly<Record<string, (missions: readonly MissionRecord[]) => unknown>> = {
    [ACTION.RETRY]: (missions) => Transmitter.resume(missions),
    async [ACTION.STOP_SYNC](missions) {
      // Awaited first: if cancelling fails, the record is not deleted.
      await Transmitter.cancelFileItem(missions);
      await Transmitter.deleteSyncFileItem(missions);
    },
    // Only the first mission counts, and an empty list does nothing. The recorded path is used
    // just for copies saved elsewhere.
    [ACTION.VIEW_IN_FINDER]: ([mission]) =>
      mission?.isSaveAsMission ? Logic.showFileInFolder(mission.localPath) : mission && showPresentPlace(mission, showCopy),
    [ACTION.VIEW_IN_NIMBRA]: ([mission]) =>
      mission &&
      showPresentPlace(mission, ({ file_id: id, father_id: folderid, space_id: topId }) => {
        // Closes the list before the jump is announced; this happens only once the file was found.
        close();
        bus.emit("jumpToFilePos", { topId, folderid, id });
      }),
    [ACTION.CLEAR_HISTORY]: (missions) => Transmitter.deleteSyncFileItem(missions),
    async [ACTION.CLEAR_HISTORY_ALL](missions) {
      const title = "清除所有记录";
      const texts = { title, message: "确认清除所有同步记录？", confirmButtonText: "清除", cancelButtonText: "取消" };
      // Any answer other than "confirm" leaves the records as they are.
      if ((await confirm(texts)) === "confirm") await Transmitter.deleteSyncFileItem(missions);
    },
  };
  return { actions };
}
