import type { MSG_MISSION } from "@/common/constants/transfers";
import type { ConflictFile } from "@/common/constants/windowMessages";
import type { TransferFailure } from "@/node/service/transfer/engines";
import type { MissionItem } from "@/node/service/transfer/MissionItem";

type Names = typeof MSG_MISSION;
type One = (mission: MissionItem) => void;
type Several = (missions: readonly MissionItem[]) => void;

/** What the local service hears of missions. Windows hear most of it too, as lists of records. */
export type MissionEvents = {
  [Name in Names["ADD" | "DELETE" | "PEND" | "STOP" | "CANCEL" | "SIGNING" | "SYNCING" | "COMPLETE"]]: Several;
} & {
  /** Synced: the engine is done, and the file is not in its place yet. Moved: now it is. */
  [Name in Names["START" | "SYNCED" | "FILE_MOVED"]]: One;
} & {
  [Name in Names["ERROR"]]: (mission: MissionItem, error: TransferFailure) => void;
} & {
  /** The colleague's file, the member's, and the upload if there was one. */
  [Name in Names["CONFLICT"]]: (other: ConflictFile, own: ConflictFile, mission?: MissionItem) => void;
};
