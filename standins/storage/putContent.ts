/*
 * Writes a content into the storage folder without any upload and returns the description needed
 * to read it again. The source passes through piece by piece, so a large file is not held in
 * memory: each piece goes into the digests plain and into the file sealed.
 */
import { createHash, randomBytes } from "node:crypto";
import { open } from "node:fs/promises";
import { plainPieceBytes, storedSizeOf } from "@/common/wire/storedFile";
import { pathOf, sealPiece, type Cipher, type Content } from "./content";

/** Stores a local file, or the bytes themselves, as a client would. */
export async function putContent(folder: string, storeId: string, source: string | Uint8Array, cipher: Cipher): Promise<Content> {
  // 16 bytes suit both ciphers, and sealPiece uses them as initialisation vector too. An empty key
  // marks the content as plain for its readers.
  const key = cipher === "none" ? "" : randomBytes(16).toString("base64");
  const [md5, sha] = [createHash("md5"), createHash("sha1")];
  const target = await open(pathOf(folder, storeId), "w", 0o600);
  let sizeBytes = 0;
  try {
    for await (const piece of piecesOf(source)) {
      md5.update(piece);
      sha.update(piece);
      sizeBytes += piece.length;
      // Each piece is sealed and padded by itself, so that a download can open one without those
      // before it.
      await target.appendFile(cipher === "none" ? piece : sealPiece(piece, key, cipher));
    }
  } finally {
    await target.close();
  }
  const digests = { md5: md5.digest("hex"), sha: sha.digest("hex") };
  return { storeId, sizeBytes, storedBytes: key ? storedSizeOf(sizeBytes) : sizeBytes, ...digests, key };
}

async function* piecesOf(source: string | Uint8Array): AsyncGenerator<Buffer> {
  if (typeof source !== "string") {
    for (let at = 0; at < source.length; at += plainPieceBytes) yield Buffer.from(source.subarray(at, at + plainPieceBytes));
    return;
  }
  const file = await open(source);
  try {
    for (let at = 0; ; at += plainPieceBytes) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(plainPieceBytes), { position: at });
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}
