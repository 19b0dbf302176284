/*
 * Asks a feed for the newest release, checks its signature and stores the package it names. What
 * find answers is meant to be handed to download: find limits the feed's size and parses it, and
 * check holds it against the public key and makes its url absolute. From there on the sha256 ties
 * the bytes to that feed, since download itself looks at no signature. Both send their requests
 * through fetch, which lets only the statuses 200 and 204 pass.
 */
import { createHash, createPublicKey, verify, type KeyObject } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { giveUp } from "@/common/node/exchange";
import { isLoopback } from "@/common/node/isLoopback";
import { signedText, type UpdateFeed } from "@/common/wire/updateFeed";

type Answer = {
  readonly statusCode: number;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  readonly body: AsyncIterable<Uint8Array>;
};

const mostFeedBytes = 65_536;

/** Fetches packages of new versions. Only what the maker has signed gets a name on the disk. */
export class SignedPackages {
  private readonly key: KeyObject;

  constructor(
    private readonly request: (request: { readonly url: string }) => Promise<Answer>,
    publicKey: string,
    private readonly folder: string,
  ) {
    this.key = createPublicKey({ key: Buffer.from(publicKey, "base64"), format: "der", type: "spki" });
  }

  /** The newest one that a feed names; nothing when it has none. */
  async find(feed: string, kind: UpdateFeed["kind"]): Promise<UpdateFeed | undefined> {
    const { protocol, hostname } = new URL(feed);
    if (protocol !== "https:" && !isLoopback(hostname)) throw new Error(`updates don't come from ${feed}: it is not https`);
    const { statusCode, body } = await this.fetch(feed);
    if (statusCode === 204) return undefined;
    const parts: Uint8Array[] = [];
    let size = 0;
    for await (const part of body) {
      parts.push(part);
      size += part.length;
      // Counted as the parts arrive, so a body without end is stopped just past 65,536 bytes;
      // throwing out of the loop also ends the iterator.
      if (size > mostFeedBytes) throw new Error(`${feed} is no feed`);
    }
    return this.check(JSON.parse(Buffer.concat(parts).toString("utf8")) as UpdateFeed, feed, kind);
  }

  /** Answers the file. */
  async download({ url, sha256, kind }: UpdateFeed, onBytes = (_bytes: number, _total: number): void => {}): Promise<string> {
    // Both names depend on the kind alone, so a new package replaces the last one of its kind.
    // They share a folder, which lets a plain rename put the checked file in place.
    const [part, file] = [join(this.folder, `${kind}.part`), join(this.folder, kind)];
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    try {
      const { headers, body } = await this.fetch(url);
      const total = Number(headers["content-length"] ?? 0);
      const hash = createHash("sha256");
      const pass = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          hash.update(chunk);
          onBytes(chunk.length, total);
          done(null, chunk);
        },
      });
      await pipeline(body, pass, createWriteStream(part, { mode: 0o600 }));
      if (hash.digest("hex") !== sha256) throw new Error("the downloaded package is not the one that was signed");
      await rename(part, file);
      return file;
    } finally {
      // After the rename there is no part left, which force lets pass; after a failure this
      // removes what was written so far.
      await rm(part, { force: true });
    }
  }

  private check(update: UpdateFeed, feed: string, kind: UpdateFeed["kind"]): UpdateFeed {
    // The version becomes a folder's name.
    if (update.kind !== kind || !/^\d+(?:\.\d+)*$/.test(update.version)) throw new Error("the update feed is of another kind");
    // No digest is named: with null, the type of the key decides, as Ed25519 needs it.
    if (!verify(null, signedText(update), this.key, Buffer.from(update.signature, "base64")))
      throw new Error(`version ${update.version} does not carry the maker's signature`);
    return { ...update, url: new URL(update.url, feed).href };
  }

  private async fetch(url: string): Promise<Answer> {
    const answer = await this.request({ url });
    if (answer.statusCode === 200 || answer.statusCode === 204) return answer;
    void giveUp(answer.body);
    throw new Error(`${url} was answered with status ${answer.statusCode}`);
  }
}
