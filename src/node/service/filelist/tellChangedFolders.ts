/*
 * Gathers the ids of changed folders in two sets and broadcasts them together when a timer fires.
 */
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SseMessage } from "@/common/contract/sseMessages";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { SignIn } from "@/node/service/login/SignIn";

const gatherMs = 1_000;

type Parts = {
  readonly fileEvents: Pick<FileEvents, "on">;
  readonly broadcast: (message: SseMessage) => void;
};

/** Pages hear once a second which folders have changed: the first list of a company changes thousands. */
export function tellChangedFolders({ signal }: Pick<SignIn, "signal">, { fileEvents, broadcast }: Parts): void {
  const folderIds = new Set<string>();
  const movedIds = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  function tell(): void {
    // Reset so that the next rows can start a timer; `??=` would otherwise keep the spent one.
    timer = undefined;
    broadcast({ type: SSE_TYPE.FOLDERS_CHANGED, data: { folderIds: [...folderIds], movedIds: [...movedIds] } });
    folderIds.clear();
    movedIds.clear();
  }
  fileEvents.on("ROWS_FOLLOWED", (rows) => {
    for (const id of rows.folderIds) folderIds.add(id);
    for (const id of rows.movedIds) movedIds.add(id);
    // A running timer is not put off: changes at 0, 400 and 900 ms leave together at about 1000.
    if (folderIds.size > 0 && !signal.aborted) timer ??= setTimeout(tell, gatherMs);
  });
  signal.addEventListener("abort", () => clearTimeout(timer));
}
