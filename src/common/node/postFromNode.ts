import { once } from "node:events";
import { request, type IncomingMessage } from "node:http";
import { text } from "node:stream/consumers";
import type { PostForm, Reply } from "@/common/invoke/API";
import { TransportError } from "@/common/invoke/Error";

/** Node's own `fetch` gives up calls that take longer than five minutes. */
export const postFromNode: PostForm = async (address, form, { headers, timeout, signal }) => {
  const post = request(address, { method: "POST", headers, signal });
  post.setTimeout(timeout, () => post.destroy(new Error(`timeout of ${timeout}ms exceeded`)));
  post.on("error", () => {}); // once the response has begun, that is where the failure shows
  post.end(form);
  try {
    const [response] = (await once(post, "response")) as [IncomingMessage];
    const data = await text(response);
    if (response.statusCode !== 200) throw new TransportError(response.statusMessage ?? "", response.statusCode, data);
    return JSON.parse(data) as Reply;
  } catch (error) {
    throw error instanceof TransportError ? error : new TransportError(String(error));
  }
};
