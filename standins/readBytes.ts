/*
 * Collects a request's body part by part and gives up once the running total passes the limit;
 * exactly the limit still passes.
 */
import type { IncomingMessage } from "node:http";

/** The whole body of a request. */
export async function readBytes(request: IncomingMessage, mostBytes: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  let sizeBytes = 0;
  for await (const part of request as AsyncIterable<Buffer>) {
    sizeBytes += part.length;
    if (sizeBytes > mostBytes) throw new Error("the request is too large");
    parts.push(part);
  }
  return Buffer.concat(parts);
}
