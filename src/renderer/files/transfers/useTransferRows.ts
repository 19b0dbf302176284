/*
 * Carries what the shell reports of transfers into the rows of a folder view. Each report becomes
 * a map by `fileItemId`, and one pass over the rows picks out those concerned. Transfers that
 * complete or fail go the same way first, and uploads among them into the folder on view are then
 * announced to the file observer.
 */
import { TransformSubState } from "@/common/constants/fileItem";
import type { MissionRecord } from "@/common/contract/missionManager";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { FILE_CHANGE, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { useFileObserver } from "@/renderer/files/folder/FileObserver";
import type { FolderView } from "@/renderer/files/folder/FolderView";
import { changeItem } from "@/renderer/files/folder/mergeRows";
import { formatProgress } from "@/renderer/items/formatFile";
import { formatFileSize } from "@/renderer/items/formatFileSize";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

const { UploadFail } = TransformSubState;

type Missions = readonly MissionRecord[];

/**
 * Holds only the fields that a transfer changes, so that name, ids and the rest of the row stay as
 * they were.
 */
const progressOf = (mission: MissionRecord): Partial<UIFileItem> => ({
  transformState: mission.transformState,
  transformSubState: mission.transformSubState,
  transmitErrorCode: mission.transmitErrorCode,
  syncSize: mission.syncByteCount,
  progress: formatProgress(mission.syncByteCount, mission.size),
  signingProgress: mission.signingProgress,
  isP2PDownloading: mission.isP2PDownloading,
  speed: mission.speed,
  formatSpeed: formatFileSize(mission.speed),
});

/** Rows show how their transfers go. Thousands may report twice a second. */
export function useTransferRows({ directory, changeRows }: Pick<FolderView, "directory" | "changeRows">): void {
  const { EventsCenter } = usePlatform();
  const observer = useFileObserver();

  // By default no row goes; only the delete event passes a test of its own. If a report names a
  // file twice, the later mission wins, as the map keeps the last entry for a key.
  function update(missions: Missions, isGone: (mission: MissionRecord) => boolean = () => false): void {
    // A copy that goes elsewhere says nothing of the file itself.
    const byKey = new Map(missions.flatMap((one) => (one.isSaveAsMission ? [] : [[one.fileItemId, one] as const])));
    // With the map, 2000 missions cost one pass over the rows and a lookup for each, not 2000
    // searches. A row without a mission is handed back as the same object, and undefined stands
    // for a row that is to go.
    changeRows((row) => {
      // A row without an id is kept from the lookup, so it cannot meet a mission that has none
      // either.
      const mission = row.fileItemId === undefined ? undefined : byKey.get(row.fileItemId);
      if (!mission) return row;
      return isGone(mission) ? undefined : changeItem(row, progressOf(mission));
    });
  }

  function finish(missions: Missions): void {
    update(missions);
    for (const { transformSubState, fileItemRemoteId, newFileInfo, roomId: spaceId, parentId: dirId } of missions) {
      // A failed upload is announced as well as a successful one; downloads only have their rows
      // changed.
      const isUpload = transformSubState === TransformSubState.UploadSuccess || transformSubState === UploadFail;
      // The folder is read when the event comes, so uploads into one that the member has since
      // left are not announced.
      if (!isUpload || dirId !== directory.value.id) continue;
      // The id that came back with the new file goes first; the mission's own serves when there is
      // none.
      const fileId = newFileInfo?.file_id ?? fileItemRemoteId;
      observer.emit(FILE_CHANGE, { type: FILE_CHANGE_TYPE.UPLOAD, file: { spaceId, fileId, dirId } });
    }
  }

  const { missionSigning, missionPend, missionStart, missionStop, missionCancel, missionTransformChanged } = EventsCenter;
  // These six leave the transfer under way or at rest, so changing the rows is enough.
  for (const event of [missionSigning, missionPend, missionStart, missionStop, missionCancel, missionTransformChanged])
    useShellEvent(event, (_event, missions) => update(missions));
  for (const event of [EventsCenter.missionComplete, EventsCenter.missionError])
    useShellEvent(event, (_event, missions) => finish(missions));
  // A file that the server has never had is gone with its transfer, unless it lies in the drive folder.
  useShellEvent(EventsCenter.missionDelete, (_event, missions) =>
    update(missions, ({ fileItemRemoteId, transformSubState }) => fileItemRemoteId === "" && transformSubState !== UploadFail),
  );
}
