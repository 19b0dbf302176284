import { createCipheriv, createDecipheriv, createHash, randomBytes, type Cipher, type Decipher } from "node:crypto";

const algorithm = "aes-256-cfb";
const [keyBytes, vectorBytes] = [32, 16];

/** As OpenSSL makes key and vector of a password, without salt and in one round: the other side does the same. */
function readToken(token: string): readonly [Buffer, Buffer] {
  if (token === "") throw new Error("everybody knows the key of an empty token");
  let made = Buffer.alloc(0);
  for (let last = made; made.length < keyBytes + vectorBytes; made = Buffer.concat([made, last]))
    last = createHash("md5").update(last).update(token).digest();
  return [made.subarray(0, keyBytes), made.subarray(keyBytes)];
}

/** Of one chunk. What comes out is as long as what goes in. */
export const createEncryptPipeWithToken = (token: string): Cipher => createCipheriv(algorithm, ...readToken(token));
export const createDecryptPipeWithToken = (token: string): Decipher => createDecipheriv(algorithm, ...readToken(token));

export const encryptKeyWithToken = (text: string, token: string): string =>
  createEncryptPipeWithToken(token).update(text, "utf8").toString("base64");
export const decryptKeyWithToken = (base64: string, token: string): string =>
  createDecryptPipeWithToken(token).update(base64, "base64").toString();

export const createChallenge = (): string => Array.from(randomBytes(32), (byte) => (byte % 36).toString(36)).join("");

/** Nothing else is deciphered for others: chunks have the same key, and one that is sent back as a challenge would be read so. */
export const isChallenge = (text: string): boolean => /^[\da-z]{8,64}$/.test(text);
