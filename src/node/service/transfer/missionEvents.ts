import type { MSG_MISSION } from "@/common/constants/transfers";
import type { ConflictFile } from "@/common/constants/windowMessages";
import type { TransferFailure } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { Upload } from "@/node/service/transfer/Upload";

type Names = typeof MSG_MISSION;
type One = (mission: MissionItem) => void;
type Several = (missions: readonly MissionItem[]) => void;

/** What the local service hears of missions. Windows hear most of it too, as lists of records. */
export type MissionEvents = {
  [Name in Names["ADD" | "DELETE" | "PEND" | "STOP" | "CANCEL" | "SIGNING" | "SYNCING" | "COMPLETE"]]: Several;
} & {
  /** The engine is done, and the file is not in its place yet. */
  [Name in Names["START" | "SYNCED"]]: One;
} & {
  /** Now it is. The path is that of the member's own version, if they had changed the copy that was replaced; else empty. */
  [Name in Names["FILE_MOVED"]]: (mission: Download, conflictPath: string) => void;
} & {
  /** The new version of a file. Nothing of the upload is left but why. */
  [Name in Names["REFUSED"]]: One;
} & {
  [Name in Names["ERROR"]]: (mission: MissionItem, error: TransferFailure) => void;
} & {
  /** The colleague's file, the member's, and the upload if there was one. */
  [Name in Names["CONFLICT"]]: (other: ConflictFile, own: ConflictFile, mission?: Upload) => void;
};
