import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

const mark = "sealed:1:";
const cipher = "aes-256-gcm";
const keyBytes = 32;
const ivBytes = 12;
const tagBytes = 16;

/**
 * Seals credentials for the disk. This system has no protection of its own that works without a desktop session, so the
 * key is a file that only its user can read. Shell and local service share it.
 */
export class Sealer {
  private readonly keyFile: string;
  private key?: Buffer;

  constructor(userData: string) {
    this.keyFile = join(userData, "seal.key");
  }

  /** An empty text stays empty: callers ask by it whether there is a credential at all. */
  seal(text: string): string {
    if (text === "") return "";
    const iv = randomBytes(ivBytes);
    const sealing = createCipheriv(cipher, this.getKey(), iv);
    const sealed = Buffer.concat([sealing.update(text, "utf8"), sealing.final()]);
    return mark + Buffer.concat([iv, sealing.getAuthTag(), sealed]).toString("base64");
  }

  /** A text without our mark was stored before sealing and is the value. What can't be unsealed reads as empty. */
  unseal(stored: string): string {
    if (!stored.startsWith(mark)) return stored;
    const bytes = Buffer.from(stored.slice(mark.length), "base64");
    try {
      const opening = createDecipheriv(cipher, this.getKey(), bytes.subarray(0, ivBytes), { authTagLength: tagBytes });
      opening.setAuthTag(bytes.subarray(ivBytes, ivBytes + tagBytes));
      return Buffer.concat([opening.update(bytes.subarray(ivBytes + tagBytes)), opening.final()]).toString("utf8");
    } catch {
      return "";
    }
  }

  private getKey(): Buffer {
    return (this.key ??= this.readKey() ?? this.makeKey());
  }

  /** A key that was cut off opens nothing any more, and would keep all that follows from being stored. */
  private readKey(): Buffer | undefined {
    try {
      const key = readFileSync(this.keyFile);
      return key.length === keyBytes ? key : undefined;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw error;
    }
  }

  /** Whole or not at all, and never over another process's key: both may start on a new profile at once. */
  private makeKey(): Buffer {
    const draft = `${this.keyFile}.${process.pid}`;
    mkdirSync(dirname(this.keyFile), { recursive: true });
    try {
      writeFileSync(draft, randomBytes(keyBytes), { mode: 0o600, flush: true });
      linkSync(draft, this.keyFile);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      if (!this.readKey()) renameSync(draft, this.keyFile);
    } finally {
      rmSync(draft, { force: true });
    }
    return readFileSync(this.keyFile);
  }
}
