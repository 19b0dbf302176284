import { Logger } from "@/common/logsink";

export type RetrySettings = {
  /** Limit of one attempt, doubled for each further one. */
  readonly timeout?: number;
  /** Number of further attempts. */
  readonly retry?: number;
  readonly retryDelay?: number;
};

const log = new Logger("common/invoke/retry");

/** Attempts again what failed on the way; a cancelled call is not attempted again. */
export async function withRetries<Result>(
  { timeout, retry = 0, retryDelay = 1 }: RetrySettings,
  cancelled: AbortSignal | undefined,
  attempt: (signal: AbortSignal | undefined) => Promise<Result>,
): Promise<Result> {
  for (let count = 0; ; count++) {
    try {
      return await withinTime(timeout && timeout * 2 ** count, cancelled, attempt);
    } catch (error) {
      if (cancelled?.aborted) throw error;
      if (count === retry) {
        log.warn(retry > 0 ? "you have reach max retry count" : "no need to retry");
        throw error;
      }
      log.warn(`start to retry for this ${count + 1}-th time`, { timeout, retry, retryDelay });
      await new Promise((resolve) => setTimeout(resolve, retryDelay));
    }
  }
}

async function withinTime<Result>(
  timeoutMs: number | undefined,
  cancelled: AbortSignal | undefined,
  attempt: (signal: AbortSignal | undefined) => Promise<Result>,
): Promise<Result> {
  if (!timeoutMs) return await attempt(cancelled);
  const limit = new AbortController();
  const cancel = (): void => limit.abort(cancelled?.reason);
  const timer = setTimeout(() => limit.abort(new Error(`timeout of ${timeoutMs}ms exceeded`)), timeoutMs);
  cancelled?.addEventListener("abort", cancel);
  try {
    return await attempt(limit.signal);
  } finally {
    clearTimeout(timer);
    cancelled?.removeEventListener("abort", cancel);
  }
}
