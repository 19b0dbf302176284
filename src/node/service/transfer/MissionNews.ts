import { setImmediate } from "node:timers/promises";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { WindowMessage } from "@/common/constants/windowMessages";
import type { MissionRecord } from "@/common/contract/missionManager";
import { inChunks } from "@/common/utils/inChunks";
import type { MissionItem } from "@/node/service/transfer/MissionItem";

type Name = Exclude<
  (typeof MSG_MISSION)[keyof typeof MSG_MISSION],
  (typeof MSG_MISSION)["CONFLICT" | "SYNCED" | "FILE_MOVED" | "REFUSED"]
>;

const { ADD, CANCEL, DELETE, PEND, SIGNING, START, STOP, SYNCING } = MSG_MISSION;
/** What a member has asked for is seen at once. */
const urgent: ReadonlySet<Name> = new Set([ADD, PEND, STOP, CANCEL, DELETE]);
/** A message shows how its missions are by then: these are worth none when another one follows anyway. */
const passing: ReadonlySet<Name> = new Set([SIGNING, START, SYNCING]);

/** A message with more records would hold up the windows. */
const mostInMessage = 500;
/** Small files begin and end by the dozen. */
const gatherMs = 200;

/** Tells the windows of missions, in lists and in order. */
export class MissionNews {
  private waiting: Array<{ readonly name: Name; readonly missions: Set<MissionItem> }> = [];
  private timer?: NodeJS.Timeout;
  private isTelling = false;

  constructor(
    private readonly broadcast: (...message: WindowMessage) => unknown,
    private readonly localPath: (place: { readonly drivePath: string }) => string,
  ) {}

  tell(name: Name, missions: readonly MissionItem[]): void {
    this.add(name, missions);
    if (urgent.has(name)) void this.flush();
    else this.timer ??= setTimeout(() => void this.flush(), gatherMs).unref();
  }

  describe = (mission: MissionItem): MissionRecord => {
    const { fileItemRemoteId, isSaveAsMission } = mission;
    const hasNewFile = mission.isUploadSuccess() && fileItemRemoteId !== "";
    return {
      fileItemId: mission.fileItemId,
      fileItemRemoteId,
      roomId: mission.roomId,
      parentId: mission.parentId,
      name: mission.name,
      size: mission.size,
      localPath: mission.isDownload() && isSaveAsMission ? mission.saveAsPath : this.localPath(mission),
      versionState: mission.versionState,
      transformState: mission.transformState,
      transformSubState: mission.transformSubState,
      syncByteCount: mission.syncByteCount,
      signingProgress: mission.isUpload() ? mission.signingProgress : 0,
      speed: mission.speed,
      transmitTime: mission.transmitTime,
      transmitErrorCode: mission.transmitErrorCode,
      isClientUpload: mission.isUpload() && mission.isClientUpload,
      isSaveAsMission,
      isP2PDownloading: mission.isDownload() && mission.isP2PDownloading,
      ...(hasNewFile && { newFileInfo: { file_id: fileItemRemoteId } }),
    };
  };

  private add(name: Name, missions: readonly MissionItem[]): void {
    for (const earlier of this.waiting)
      if (passing.has(earlier.name)) for (const mission of missions) earlier.missions.delete(mission);
    const last = this.waiting.at(-1);
    if (last?.name === name) for (const mission of missions) last.missions.add(mission);
    else this.waiting.push({ name, missions: new Set(missions) });
  }

  /** Tells now what has waited, message by message: with many missions other work has its turns in between. */
  async flush(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (this.isTelling) return;
    this.isTelling = true;
    for (let next = this.waiting.shift(); next; next = this.waiting.shift()) {
      for (const some of inChunks([...next.missions], mostInMessage)) {
        this.broadcast(next.name, some.map(this.describe));
        if (next.missions.size > mostInMessage) await setImmediate();
      }
    }
    this.isTelling = false;
  }
}
