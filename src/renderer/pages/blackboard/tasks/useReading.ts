import { onScopeDispose, shallowRef } from "vue";
import { Logger } from "@/renderer/platform/Logger";
import { useRetries } from "@/renderer/platform/useRetries";

const logger = new Logger("renderer/blackboard/useReading");

/**
 * Reads something of the server now, and again whenever it may have changed or could not be read. One reading at a time: changes
 * that come in quick succession are read together.
 */
export function useReading<Answer>(ask: () => Promise<Answer>, take: (answer: Answer) => void) {
  const hasFailed = shallowRef(false);
  let isReading = false;
  let isOutdated = false;
  let ownChanges = 0;
  let isOver = false;
  onScopeDispose(() => (isOver = true));

  async function read(): Promise<void> {
    const known = ownChanges;
    try {
      const answer = await ask();
      hasFailed.value = false;
      if (!isOver && known === ownChanges) take(answer);
    } catch (error) {
      logger.error("the server can't be read:", error);
      hasFailed.value = true;
    }
  }

  async function load(): Promise<void> {
    isOutdated = true;
    if (isReading) return;
    isReading = true;
    while (isOutdated && !isOver) {
      isOutdated = false;
      await read();
    }
    isReading = false;
  }

  /** The member has changed something: what is being read just now may be older. */
  function change(): void {
    ownChanges++;
    void load();
  }

  void load();
  useRetries(() => hasFailed.value, load);
  return { hasFailed, load, change };
}
