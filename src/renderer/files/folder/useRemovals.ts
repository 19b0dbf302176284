import { onScopeDispose } from "vue";

/** Nobody sees a list change later than this. */
const gatherMs = 50;

/**
 * The server tells of each deleted file by itself: a list that is drawn anew for each of thousands stands still for a minute.
 * `remove` is given all that have come within a moment, by their ids, each with the folder that held it.
 */
export function useRemovals(
  remove: (folders: ReadonlyMap<string, string>) => void,
): (file: { fileId: string; dirId: string }) => void {
  let gathered = new Map<string, string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  return function add({ fileId, dirId }) {
    gathered.set(fileId, dirId);
    if (gathered.size > 1) return;
    timer = setTimeout(() => {
      const removed = gathered;
      gathered = new Map();
      remove(removed);
    }, gatherMs);
  };
}
