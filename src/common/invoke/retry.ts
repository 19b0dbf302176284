import { Logger } from "@/common/logsink";

export type RetrySettings = {
  /** Limit of one attempt in milliseconds, doubled for each further one. */
  readonly timeout?: number;
  /** Number of further attempts. */
  readonly retry?: number;
  readonly retryDelay?: number;
};

const log = new Logger("common/invoke/retry");

/** Attempts again what failed on the way; a cancelled call is not attempted again. */
export async function withRetries<Result>(
  { timeout = 0, retry = 0, retryDelay = 1 }: RetrySettings,
  cancelled: AbortSignal | undefined,
  attempt: (timeoutMs: number) => Promise<Result>,
): Promise<Result> {
  for (let count = 0; ; count++) {
    const timeoutMs = timeout * 2 ** count;
    try {
      return await attempt(timeoutMs);
    } catch (error) {
      if (cancelled?.aborted) throw error;
      if (count === retry) {
        log.warn(retry > 0 ? "you have reach max retry count" : "no need to retry");
        throw error;
      }
      log.warn(`start to retry for this ${count + 1}-th time`, { timeoutMs, retry, retryDelay });
      await new Promise((resolve) => setTimeout(resolve, retryDelay));
    }
  }
}
