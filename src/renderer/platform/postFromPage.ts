import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";

/** Posts with what the browser has: the page's script stays small. */
export const postFromPage: PostForm = async (address, form, { headers, timeout, signal }) => {
  const signals = [signal, timeout > 0 ? AbortSignal.timeout(timeout) : undefined].filter((one) => one !== undefined);
  try {
    const request = { method: "POST", body: form, headers, credentials: "omit", signal: AbortSignal.any(signals) } as const;
    const response = await fetch(address, request);
    if (!response.ok) throw new TransportError(response.statusText, response.status, await response.text());
    return (await response.json()) as Reply;
  } catch (error) {
    throw error instanceof TransportError ? error : new TransportError(String(error));
  }
};
