import { createHash } from "node:crypto";
import { plainPieceBytes, storedPieceBytes } from "@/common/wire/storedFile";
import { readPlain, WrongKey, type Content } from "./content";

/** Of a plain file; empty when it does not open with its key. */
export type Digests = { readonly md5: string; readonly sha: string };

/** Reads contents while they arrive, in a thread of its own: a large one is known soon after its last block. */
export class Checker {
  private readonly readings = new Map<string, Reading>();

  constructor(private readonly folder: string) {}

  /** So much of it has arrived. */
  follow(content: Content, heldBytes: number): void {
    const pieces = Math.floor(heldBytes / storedPieceBytes);
    const plainBytes = pieces * (content.key ? plainPieceBytes : storedPieceBytes);
    this.readingOf(content)
      .readTo(plainBytes)
      .catch(() => {}); // whoever asks for the digests hears of it
  }

  async digest(content: Content): Promise<Digests> {
    const reading = this.readingOf(content);
    this.readings.delete(content.storeId);
    try {
      await reading.readTo(content.sizeBytes);
    } catch (error) {
      if (error instanceof WrongKey) return { md5: "", sha: "" };
      throw error;
    }
    return { md5: reading.md5.digest("hex"), sha: reading.sha.digest("hex") };
  }

  private readingOf(content: Content): Reading {
    const reading = this.readings.get(content.storeId) ?? new Reading(this.folder, content);
    this.readings.set(content.storeId, reading);
    return reading;
  }
}

class Reading {
  readonly md5 = createHash("md5");
  readonly sha = createHash("sha1");
  private readBytes = 0;
  private last: Promise<void> = Promise.resolve();

  constructor(
    private readonly folder: string,
    private readonly content: Content,
  ) {}

  readTo(plainBytes: number): Promise<void> {
    return (this.last = this.last.then(async () => {
      for await (const part of readPlain(this.folder, this.content, this.readBytes, plainBytes)) {
        this.md5.update(part);
        this.sha.update(part);
        this.readBytes += part.length;
      }
    }));
  }
}
