import { type Cipher, createCipheriv, createDecipheriv, type Decipher } from "node:crypto";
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

/** A cipher copies what it gives out once more. Parts of this length do that within the processor's cache, in a fifth of the time. */
const partBytes = 32 * 1024;

/** Answers how many bytes lie in `target` then. */
function convert(cipher: Cipher | Decipher, source: Uint8Array, target: Buffer): number {
  let done = 0;
  for (let at = 0; at < source.length; at += partBytes)
    done += cipher.update(source.subarray(at, at + partBytes)).copy(target, done);
  return done + cipher.final().copy(target, done);
}

/** Each piece is a message of its own, with the key as its vector. The result has its memory for itself, so that it can be handed over. */
export function sealPiece(plain: Uint8Array, { key, cipher }: Key): Buffer {
  const bytes = readKey(key);
  const sealed = Buffer.allocUnsafeSlow(storedSizeOf(plain.length));
  convert(createCipheriv(sealings[cipher], bytes, bytes), plain, sealed);
  return sealed;
}

/** In `room`, if it can be. Nothing when it does not open to that length: another key, another cipher, or spoiled. */
export function openPiece(stored: Uint8Array, room: Buffer, plainBytes: number, { key, cipher }: Key): Buffer | undefined {
  const bytes = readKey(key);
  try {
    const plain = cipher === "sm4" ? Buffer.from(smOf(bytes).decrypt(stored)) : openAes(stored, room, bytes);
    return plain.length === plainBytes ? plain : undefined;
  } catch {
    return undefined; // the padding is none
  }
}

const openAes = (stored: Uint8Array, room: Buffer, key: Buffer): Buffer =>
  room.subarray(0, convert(createDecipheriv("aes-128-cbc", key, key), stored, room));
