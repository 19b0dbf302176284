import type { RequestOptions } from "@/node/model/logic_model/endpoint";
import type { RestManager } from "@/node/service/rest/RestManager";

type Form = Readonly<Record<string, unknown>>;

/** Requests to the drive server, whoever makes them. */
export type DriveRequests = Pick<RestManager, "post">;

/** The same requests for as long as the signal lasts. Then none goes out any more, and those on their way fail with its reason. */
export function bindRequests(requests: DriveRequests, signal: AbortSignal): DriveRequests {
  const post = async (path: string, form: Form, transform?: (text: string) => unknown, options?: RequestOptions) => {
    signal.throwIfAborted();
    const until = options?.signal ? AbortSignal.any([signal, options.signal]) : signal;
    const reply = await requests.post(path, form, transform, { ...options, signal: until });
    signal.throwIfAborted();
    return reply;
  };
  return { post: post as DriveRequests["post"] };
}
