import { setTimeout as delay } from "node:timers/promises";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";

type Destination = { readonly parentId: string; readonly spaceId: string };

const mostChecks = 101;
const checkEveryMs = 2_000;

/**
 * Renames and moves that are on their way to the server, and spaces whose changes are on their way to the disk. Nothing depends on them
 * after a restart: the rows tell what is left to do.
 */
export class WatchEventStore {
  private readonly log = new Logger("WatchEventStore");
  private readonly renames = new Map<string, string>();
  private readonly moves = new Map<string, Destination>();
  private readonly downSyncs = new Set<string>();

  setRenameEvent(fileId: string, newName: string): void {
    this.renames.set(fileId, newName);
  }

  getRenameEvent(fileId: string): string | undefined {
    return this.renames.get(fileId);
  }

  hasRenameEvent(fileId: string): boolean {
    return this.renames.has(fileId);
  }

  deleteRenameEvent(fileId: string): void {
    this.renames.delete(fileId);
  }

  setMoveEvent(fileId: string, parentId: string, spaceId: string): void {
    this.moves.set(fileId, { parentId, spaceId });
  }

  getMoveEvent(fileId: string): Destination | undefined {
    return this.moves.get(fileId);
  }

  hasMoveEvent(fileId: string): boolean {
    return this.moves.has(fileId);
  }

  deleteMoveEvent(fileId: string): void {
    this.moves.delete(fileId);
  }

  hasMoveOrRenameEven(fileId: string): boolean {
    return this.renames.has(fileId) || this.moves.has(fileId);
  }

  setDownSyncEvent(spaceId: string): void {
    this.downSyncs.add(spaceId);
  }

  hasDownSyncEvent(spaceId: string): boolean {
    return this.downSyncs.has(spaceId);
  }

  deleteDownSyncEvent(spaceId: string): void {
    this.downSyncs.delete(spaceId);
  }

  /** Completes when the space's changes are on the disk, or after some minutes. */
  async ensureRoomNotDoingDownSync(spaceId: string): Promise<void> {
    for (let check = 0; check < mostChecks; check++) {
      if (!this.downSyncs.has(spaceId)) return;
      await delay(checkEveryMs);
    }
    this.log.warn("you have retry too much time", spaceId);
  }

  dumpEventDetail(): void {
    this.log.info("renames", [...this.renames], "moves", [...this.moves], "down syncs", [...this.downSyncs]);
  }

  /** Asks the server once more for everything that is marked. Nobody waits for it. */
  replay(operator: Pick<ServiceOf<"FileOperator">, "rename" | "move">, corpId: string): void {
    const failed = (error: unknown): void => this.log.warn("replay fail ", error);
    for (const [fileId, newName] of this.renames) {
      this.log.info("replay rename", fileId, newName);
      operator.rename(fileId, corpId, newName).catch(failed);
    }
    for (const [fileId, { parentId, spaceId }] of this.moves) {
      this.log.info("replay move", fileId, parentId, spaceId);
      operator.move([fileId], corpId, parentId, spaceId).catch(failed);
    }
  }
}
