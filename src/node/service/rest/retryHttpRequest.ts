import { setTimeout as pause } from "node:timers/promises";
import { isUnreachable } from "@/common/node/exchange";
import type { HttpError } from "@/node/service/rest/HttpError";

/**
 * Tries so many times in all, as long as the failure may pass by itself, and passes on the last one. Not for requests that create
 * or copy: a server that was heard no more may have done it.
 */
export async function retryHttpRequest<Result>(request: () => Promise<Result>, tries: number, pauseMs: number): Promise<Result> {
  for (let left = tries - 1; ; left--) {
    try {
      return await request();
    } catch (error) {
      if (left <= 0 || !mayPass(error)) throw error;
      await pause(pauseMs);
    }
  }
}

/** Gateways answer with 502 to 504 while there is no server behind them. */
function mayPass(error: unknown): boolean {
  const { response } = error as HttpError;
  return response ? response.status >= 502 && response.status <= 504 : isUnreachable(error);
}
