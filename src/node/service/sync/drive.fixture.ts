import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { MissionRecord } from "@/common/contract/missionManager";
import type { TestMember } from "@/node/service/member.fixture";
import { isAtWork } from "@/node/service/transfer/TransferState";
import { waitingTimes, type WaitingTimes } from "@/node/lib/waitingTimes";

/** A hundredth of what members wait, but for what a busy machine needs to notice anything at all. */
export const shortTimes: WaitingTimes = {
  ...waitingTimes,
  stateRefreshMs: 10,
  pairingMs: 100,
  changeMs: 100,
  createFileMs: 100,
  folderSettleMs: 100,
  longestNoiseMs: 1_000,
  mostHandOverMs: 100,
  whiteListMs: 100,
  retryMs: 500,
  claimRetryMs: 500,
  watchCheckMs: 500,
  countEveryMs: 50,
  catchUpMs: 500,
  restoreQuietMs: 300,
};

const lookEveryMs = 20;

/** Completes when nothing is left to do: no transfer, no change on its way, and one more comparison finds nothing. */
export async function settle(member: TestMember, quietMs = 300): Promise<void> {
  await waitUntilQuiet(member, quietMs);
  member.drive.compareAll(); // a busy machine may not have noticed the last changes yet
  await waitUntilQuiet(member, quietMs);
  await member.tables.settle();
}

/** No transfer, and nothing that the sync drive knows of. By looks, not by the clock: a busy machine may stand still for longer. */
export async function waitUntilQuiet({ drive, MissionManager: missions }: TestMember, quietMs: number): Promise<void> {
  for (let looks = quietMs / lookEveryMs; looks > 0; looks--) {
    if ((await findTransfers(missions)).length > 0 || !drive.isIdle) looks = quietMs / lookEveryMs;
    await delay(lookEveryMs);
  }
}

/** The keys of the rows whose files are on their way. */
export async function findTransfers(missions: TestMember["MissionManager"]): Promise<readonly number[]> {
  const isRunning = ({ fileItemId: local_id, transformSubState }: MissionRecord): boolean =>
    isAtWork(missions.stateOf({ local_id, file_type: 0, transformSubState }));
  return (await missions.getMissions()).filter(isRunning).map(({ fileItemId }) => fileItemId);
}

/** What the server has in a space: the sizes of the files by their paths, -1 for folders. */
export async function servedIn({ control, vid }: TestMember, spaceId: string): Promise<Record<string, number>> {
  const entries = await control.filesOf(vid, spaceId);
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const pathOf = (id: string): string => {
    const entry = byId.get(id);
    return entry ? join(pathOf(entry.parentId), entry.name) : "";
  };
  const found: Record<string, number> = {};
  for (const { id, kind } of entries) found[pathOf(id)] = kind === 1 ? -1 : (await control.contentOf(id)).sizeBytes;
  return found;
}
