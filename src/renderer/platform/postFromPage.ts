import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";

/** In bytes, all requests together. */
const longestAtEnd = 60_000;
let isLeaving = false;
addEventListener("pagehide", () => (isLeaving = true));
addEventListener("pageshow", () => (isLeaving = false));

/** Posts with what the browser has: the page's script stays small. */
export const postFromPage: PostForm = async (address, form, { headers, timeout, signal }) => {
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
