import { setTimeout as pause } from "node:timers/promises";

/** Tries so many times in all, whatever the failure, and passes on the last one. */
export async function retryHttpRequest<Result>(request: () => Promise<Result>, tries: number, pauseMs: number): Promise<Result> {
  for (let left = tries - 1; left > 0; left--) {
    try {
      return await request();
    } catch {
      await pause(pauseMs);
    }
  }
  return await request();
}
