import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";

/** In bytes, all requests together. */
const longestAtEnd = 60_000;
let isLeaving = false;
addEventListener("pagehide", () => (isLeaving = true));
addEventListener("pageshow", () => (isLeaving = false));

/** The browser opens six connections to one host at most, and the page's stream of events may hold one of them. */
const mostToHost = 5;

/** Posts with what the browser has: the page's script stays small. */
export function createPostFromPage(pageId: number): PostForm {
  /** Calls under way, by the host names under which the page reaches the service. */
  const counts: number[] = [];
  return async (address, ...request) => {
    // Calls that wait for a silent server would hold up those that only read what is stored: they get another host name.
    let at = counts.findIndex((count) => count < mostToHost);
    if (at < 0) at = counts.push(0) - 1;
    counts[at]!++;
    const host = `page${"0".repeat(at)}${pageId}.localhost`;
    try {
      return await post(address.replace("127.0.0.1", host), ...request);
    } finally {
      counts[at]!--;
    }
  };
}

const post: PostForm = async (address, form, { headers, timeout, signal }) => {
  const signals = [signal, timeout > 0 ? AbortSignal.timeout(timeout) : undefined].filter((one) => one !== undefined);
  try {
    // What a page asks at its end goes out after it; the browser takes no long texts then.
    const keepalive = isLeaving && form.length < longestAtEnd;
    const request = { method: "POST", body: form, headers, credentials: "omit", keepalive } as const;
    const response = await fetch(address, { ...request, signal: AbortSignal.any(signals) });
    if (!response.ok) throw new TransportError(response.statusText, response.status, await response.text());
    return (await response.json()) as Reply;
  } catch (error) {
    throw error instanceof TransportError ? error : new TransportError(String(error));
  }
};
