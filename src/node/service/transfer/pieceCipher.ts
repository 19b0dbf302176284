import { createCipheriv, createDecipheriv } from "node:crypto";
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

/** Each piece is a message of its own, with the key as its vector. */
export function sealPiece(plain: Uint8Array, { key, cipher }: Key): Buffer {
  const bytes = readKey(key);
  if (cipher === "sm4") return Buffer.from(smOf(bytes).encrypt(plain));
  const sealing = createCipheriv("aes-128-cbc", bytes, bytes);
  return Buffer.concat([sealing.update(plain), sealing.final()]);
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
