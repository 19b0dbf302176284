/*
 * Posts a body, reads the whole answer and parses it as JSON; whatever goes wrong on the way
 * reaches the caller as a TransportError.
 */
import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";
import { exchange, readWhole } from "@/common/node/exchange";

/** Node's own `fetch` gives up calls that take longer than five minutes. */
export const postFromNode: PostForm = async (address, body, { headers, timeout, signal }) => {
  try {
    const answer = await exchange(address, { method: "POST", headers, body, timeoutMs: timeout, signal });
    const data = (await readWhole(answer)).toString();
    if (answer.status !== 200) throw new TransportError(answer.body.statusMessage ?? "", answer.status, data);
    return JSON.parse(data) as Reply;
  } catch (error) {
    // An answer other than 200 keeps its status and data; other failures, broken JSON among them,
    // keep only their text.
    throw error instanceof TransportError ? error : new TransportError(String(error));
  }
};
