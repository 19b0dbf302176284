/*
 * Turns a method name and its arguments into a post through `API`, under settings merged from the
 * chosen variant and the call table. Calls pass through a `CancelQueue`, where a newer call or
 * `cancel` can end them; those that forbid it go straight to `API`. One `API` and one queue serve
 * all variants of a client, so `cancel` reaches across them.
 */
import type { CallSettings } from "@/common/contract/call";
import { callTable, type Invoke } from "@/common/contract/calls";
import { API, type ServiceRoad } from "@/common/invoke/API";
import { CancelQueue } from "@/common/invoke/queue";
import { Logger } from "@/common/logsink";
import { writeJson } from "@/common/writeJson";

/** Calls a function of the local service; its variants are told apart by what may end or repeat the call. */
export type InvokeClient = Invoke & {
  readonly invokeWithRetry: Invoke;
  readonly invokeWillCancelPreviousSameMethod: Invoke;
  /**
   * Lists go by method alone, so this variant and the one above replace each other's waiting
   * calls.
   */
  readonly invokeWillCancelPreviousSameMethodAndWithLongTimeout: Invoke;
  readonly invokeForbidCancelWhenRouteChange: Invoke;
  /** Completes, with no value, once the service has begun the call. */
  readonly invokeWithoutRemoteAwait: Invoke;
  /** Ends every waiting call but those that forbid it. */
  readonly cancel: () => void;
};

type Variant = CallSettings & { readonly withoutRemoteAwait?: "true" };

const log = new Logger("common/invoke");

export function createInvoke(road: ServiceRoad): InvokeClient {
  const api = new API(road);
  const queue = new CancelQueue();

  async function call(variant: Variant, method: string, args: readonly unknown[]): Promise<unknown> {
    // The call table comes last and wins: a timeout set there replaces even the 480,000 of the
    // long variant.
    const settings = { ...variant, ...callTable.get(method) };
    try {
      const fields = {
        method,
        params: writeJson(args),
        ...(settings.withoutRemoteAwait && { withoutRemoteAwait: "true" as const }),
      };
      // Without `await`, a rejection would pass by the catch below and go unlogged.
      if (settings.forbidCancel) return await api.post(fields, settings);
      // A cancelled call comes back as undefined, so it is not logged as an error.
      return await queue.run(settings.cancelPrevious ? method : undefined, (signal) => api.post(fields, settings, signal));
    } catch (error) {
      log.error("post error2:", method, settings.secret ? "***" : args, settings, error);
      throw error;
    }
  }

  const variant = (settings: Variant): Invoke => ((method, ...args) => call(settings, method, args)) as Invoke;

  return Object.assign(variant({}), {
    invokeWithRetry: variant({ timeout: 15_000, retry: 1, retryDelay: 200 }),
    invokeWillCancelPreviousSameMethod: variant({ cancelPrevious: true }),
    invokeWillCancelPreviousSameMethodAndWithLongTimeout: variant({ cancelPrevious: true, timeout: 480_000 }),
    invokeForbidCancelWhenRouteChange: variant({ forbidCancel: true }),
    invokeWithoutRemoteAwait: variant({ withoutRemoteAwait: "true" }),
    cancel: () => queue.cancel(),
  });
}
