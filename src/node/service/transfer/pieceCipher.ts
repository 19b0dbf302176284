import { type Cipher, createCipheriv, createDecipheriv, type Decipher } from "node:crypto";
import { MessageChannel } from "node:worker_threads";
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

/** Leads nowhere: memory that is handed over here is free at once. Collectors would let 32 MB of it pile up in every thread. */
const { port1: nowhere } = new MessageChannel();
nowhere.close();

function convert(cipher: Cipher | Decipher, source: Uint8Array, room: Buffer): Buffer {
  let length = 0;
  for (const part of [cipher.update(source), cipher.final()]) {
    if (part.length === 0) continue;
    room.fill(part, length, length + part.length); // a plain copy: `copy` goes byte by byte into shared memory
    length += part.length;
    nowhere.postMessage(undefined, [part.buffer as ArrayBuffer]);
  }
  return room.subarray(0, length);
}

/** Each piece is a message of its own, with the key as its vector. It may lie at the beginning of `room`, where the result will be. */
export function sealPiece(plain: Uint8Array, room: Buffer, { key, cipher }: Key): Buffer {
  const bytes = readKey(key);
  return convert(createCipheriv(sealings[cipher], bytes, bytes), plain, room);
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
  convert(createDecipheriv("aes-128-cbc", key, key), stored, room);
