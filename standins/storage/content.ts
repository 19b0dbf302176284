import { createCipheriv, createDecipheriv, createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { plainPieceBytes, storedPieceBytes } from "@/common/wire/storedFile";

/** What lies in storage under one id. */
export type Content = {
  readonly storeId: string;
  /** Of the plain file. */
  readonly sizeBytes: number;
  readonly storedBytes: number;
  /** Digests of the plain file; empty for grown content, whose bytes are worked out when they are asked for. */
  readonly md5: string;
  readonly sha: string;
  /** 16 bytes as Base64; empty for content that lies there plain. */
  readonly key: string;
};

export const grownContent = (storeId: string, sizeBytes: number): Content => ({
  storeId,
  sizeBytes,
  storedBytes: sizeBytes,
  md5: "",
  sha: "",
  key: "",
});

export const isGrown = ({ md5 }: Content): boolean => md5 === "";

export const pathOf = (folder: string, storeId: string): string => join(folder, storeId);

const ciphers = ["aes-128-cbc", "sm4-cbc"] as const;
type KeyedCipher = (typeof ciphers)[number];
/** How a client stores a file; with a key in all but old ones. */
export type Cipher = KeyedCipher | "none";

const chunkBytes = 256 * 1024;
const nothing = Buffer.alloc(chunkBytes);

/** The same bytes for the same id, from any offset on. */
function* growBytes(storeId: string, from: number, to: number): Generator<Buffer> {
  const key = createHash("md5").update(storeId).digest();
  const counter = Buffer.alloc(16);
  counter.writeBigUInt64BE(BigInt(Math.floor(from / 16)), 8);
  const stream = createCipheriv("aes-128-ctr", key, counter);
  stream.update(nothing.subarray(0, from % 16));
  for (let at = from; at < to; at += chunkBytes) yield stream.update(nothing.subarray(0, Math.min(chunkBytes, to - at)));
}

/** What lies there between two offsets. */
export async function* readStored(folder: string, content: Content, from: number, to: number): AsyncGenerator<Buffer> {
  if (isGrown(content)) {
    for (const part of growBytes(content.storeId, from, to)) {
      yield part;
      await nextTurn(); // other requests go on
    }
    return;
  }
  const file = await open(pathOf(folder, content.storeId));
  try {
    for (let at = from; at < to;) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(Math.min(storedPieceBytes, to - at)), { position: at });
      if (bytesRead === 0) throw new Error(`${content.storeId} ends at ${at}`);
      yield buffer.subarray(0, bytesRead);
      at += bytesRead;
    }
  } finally {
    await file.close();
  }
}

/** The plain file between two offsets. */
export async function* readPlain(folder: string, content: Content, from: number, to: number): AsyncGenerator<Buffer> {
  if (!content.key) {
    yield* readStored(folder, content, from, to);
    return;
  }
  let cipher: KeyedCipher | undefined;
  for (let piece = Math.floor(from / plainPieceBytes); piece * plainPieceBytes < to; piece++) {
    const start = piece * plainPieceBytes;
    const plain = openPiece(await readPiece(folder, content, piece), content, piece, cipher);
    cipher = plain.cipher;
    yield plain.bytes.subarray(Math.max(0, from - start), to - start);
  }
}

async function readPiece(folder: string, content: Content, piece: number): Promise<Buffer> {
  const start = piece * storedPieceBytes;
  const parts: Buffer[] = [];
  for await (const part of readStored(folder, content, start, Math.min(start + storedPieceBytes, content.storedBytes)))
    parts.push(part);
  return parts.length === 1 ? (parts[0] as Buffer) : Buffer.concat(parts);
}

export class WrongKey extends Error {}

/** Without a cipher it is found out: nobody tells the server which one the company uses. */
export function openPiece(
  stored: Buffer,
  { key, sizeBytes, sha }: Content,
  piece: number,
  known?: KeyedCipher,
): { readonly bytes: Buffer; readonly cipher: KeyedCipher } {
  const wanted = Math.min(plainPieceBytes, sizeBytes - piece * plainPieceBytes);
  const keyBytes = Buffer.from(key, "base64");
  for (const cipher of known ? [known] : ciphers) {
    const opening = createDecipheriv(cipher, keyBytes, keyBytes).setAutoPadding(false);
    const padded = Buffer.concat([opening.update(stored), opening.final()]);
    const padding = padded.subarray(wanted);
    const isPadded = padding.length > 0 && padding.length <= 16 && padding.every((byte) => byte === padding.length);
    const bytes = padded.subarray(0, wanted);
    // One byte of padding may be right by chance.
    const isWhole = sizeBytes <= plainPieceBytes;
    if (isPadded && (known || !isWhole || createHash("sha1").update(bytes).digest("hex") === sha)) return { bytes, cipher };
  }
  throw new WrongKey(`piece ${piece} does not open with its key`);
}

export function sealPiece(plain: Buffer, key: string, cipher: KeyedCipher): Buffer {
  const keyBytes = Buffer.from(key, "base64");
  const sealing = createCipheriv(cipher, keyBytes, keyBytes);
  return Buffer.concat([sealing.update(plain), sealing.final()]);
}
