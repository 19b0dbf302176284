import { UniquePromiseFactory } from "@/common/debounce/UniquePromiseFactory";

/** The list of one folder; a whole space has its id. */
export const dirKey = (spaceId: string, folderId: string): string => `${spaceId} ${folderId}`;

/** Requests for lists that several callers may want at the same time. */
export class SharedFetches {
  private readonly fetches = new UniquePromiseFactory();
  private readonly running = new Set<string>();

  get count(): number {
    return this.running.size;
  }

  /** Waits for the list that is on its way, if there is one. */
  async join(key: string, fetch: () => Promise<void>): Promise<void> {
    await this.fetches.uniqueAwait(key, async () => {
      this.running.add(key);
      try {
        await fetch();
      } finally {
        this.running.delete(key);
      }
    });
  }

  /** For who knows of a change: a list that is on its way may lack it, so another one follows. */
  async renew(key: string, fetch: () => Promise<void>): Promise<void> {
    if (this.running.has(key)) await this.join(key, fetch).catch(() => {});
    await this.join(key, fetch);
  }
}
