/*
 * Describes answers as data, so that the code that decides on one does not write to the connection
 * itself. A refusal is thrown from any depth and carries its finished Reply; misbehave turns a
 * misdeed into such a refusal or a Reply.
 */
import type { Misdeed } from "../faults";

export type Reply = {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string | number>>;
  readonly body?: Iterable<Uint8Array> | AsyncIterable<Uint8Array>;
  /** It ends there. */
  readonly stop?: { readonly kind: "cut" | "silence"; readonly afterBytes: number };
  /** For the record. */
  readonly answer: string;
  readonly sent: object;
};

export class StorageRefusal extends Error {
  readonly reply: Reply;

  /** `code` is told as "User-ReturnCode". */
  constructor(status: number, message: string, sent: object = {}, code?: number) {
    super(message);
    const headers = { "content-type": "text/plain", ...(code !== undefined && { "User-ReturnCode": code }) };
    this.reply = { status, headers, body: [Buffer.from(message)], answer: String(code ?? `status ${status}`), sent };
  }
}

/** What becomes of a request that is not carried out; nothing when it is. */
export function misbehave(misdeed: Misdeed | undefined, sent: object): Reply | undefined {
  switch (misdeed?.kind) {
    case "ret":
      throw new StorageRefusal(400, "failed on demand", sent, misdeed.ret);
    case "status":
      throw new StorageRefusal(misdeed.status, "failed on demand", sent);
    case "runOut":
      throw new StorageRefusal(403, "the key or cookie has run out", sent);
    case "text":
      return { status: 200, body: [Buffer.from(misdeed.text)], answer: "text", sent };
    case "cut":
    case "silence":
      // Status 0 stands for no answer at all: it ends before the first byte.
      return { status: 0, stop: { kind: misdeed.kind, afterBytes: 0 }, answer: misdeed.kind, sent };
    default:
      // Kinds such as "half", "next", "lost" or "stale" end up here too: the request is carried
      // out, and the caller bends the result.
      return undefined;
  }
}
