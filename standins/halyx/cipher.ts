import { createCipheriv, createDecipheriv } from "node:crypto";

/** AES-256, ECB, as the host app enciphers for its neighbours; the key's 32 characters are its bytes. */
export function encipher(text: string, key: string): string {
  const cipher = createCipheriv("aes-256-ecb", Buffer.from(key, "latin1"), null);
  return Buffer.concat([cipher.update(text), cipher.final()]).toString("base64");
}

export function decipher(text: string, key: string): string {
  const decipherer = createDecipheriv("aes-256-ecb", Buffer.from(key, "latin1"), null);
  return Buffer.concat([decipherer.update(text, "base64"), decipherer.final()]).toString();
}
