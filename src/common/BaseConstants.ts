/** What happens to a transfer, under the same names inside the local service and in every window. */
export const MSG_MISSION = {
  ADD: "MissionManagerAdd",
  SAVEAS_FILE_COUNT: "MissionManagerSaveAsExist",
  SAVEAS_ALREADY_EXIST_COUNT: "MissionManager_SAVEAS_ALREADY_EXIST_COUNT",
  DELETE: "MissionManagerDelete",
  PEND: "MissionManagerPend",
  START: "MissionManagerStart",
  STOP: "MissionManagerStop",
  CANCEL: "MissionManagerCancel",
  SIGNING: "MissionManagerSigning",
  SYNCING: "MissionManagerSyncing",
  SYNCED: "MissionManagerSynced",
  COMPLETE: "MissionManagerComplete",
  ERROR: "MissionManagerError",
  CONFLICT: "MissionManagerConflict",
  FILE_MOVED: "MissionFileMoved",
} as const;
