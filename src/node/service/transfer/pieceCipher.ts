import { createCipheriv, createDecipheriv } from "node:crypto";
import { storedSizeOf } from "@/common/wire/storedFile";
import { SM4 } from "@/node/vsm/sm4";

/** How a company's clients encipher the pieces of their files. */
export type PieceCipher = "aes" | "sm4";

type Key = { readonly key: string; readonly cipher: PieceCipher };

const readKey = (key: string): Buffer => {
  const bytes = Buffer.from(key, "base64");
  if (bytes.length !== 16) throw new Error(`a content key has 16 bytes, not ${bytes.length}`);
  return bytes;
};

const smOf = (key: Buffer): SM4 => new SM4({ key, iv: key, mode: "cbc", cipherType: "bytes" });

const sealings = { aes: "aes-128-cbc", sm4: "sm4-cbc" } as const;

/**
 * Each piece is a message of its own, with the key as its vector. It lies at the start of `room`, which has place for its padding: the
 * cipher would give the end apart, and joining the two copies large pieces once more.
 */
export function sealPiece(room: Buffer, plainBytes: number, { key, cipher }: Key): Buffer {
  const bytes = readKey(key);
  const storedBytes = storedSizeOf(plainBytes);
  room.fill(storedBytes - plainBytes, plainBytes, storedBytes);
  const sealing = createCipheriv(sealings[cipher], bytes, bytes).setAutoPadding(false);
  const sealed = sealing.update(room.subarray(0, storedBytes));
  sealing.final();
  return sealed;
}

/** Nothing when it does not open to that length: another key, another cipher, or spoiled. */
export function openPiece(stored: Uint8Array, plainBytes: number, { key, cipher }: Key): Buffer | undefined {
  const bytes = readKey(key);
  try {
    const plain = cipher === "sm4" ? Buffer.from(smOf(bytes).decrypt(stored)) : openAes(stored, bytes);
    return plain.length === plainBytes ? plain : undefined;
  } catch {
    return undefined; // the padding is none
  }
}

function openAes(stored: Uint8Array, key: Buffer): Buffer {
  const opening = createDecipheriv("aes-128-cbc", key, key);
  const start = opening.update(stored);
  const end = opening.final();
  return end.length === 0 ? start : Buffer.concat([start, end]);
}
