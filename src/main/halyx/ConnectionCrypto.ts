import { createCipheriv, createDecipheriv } from "node:crypto";

/** The cipher that Halyx speaks: AES-256 without chaining. The key's 32 characters are its bytes. */
const algorithm = "aes-256-ecb";
const keyBytes = (key: string): Buffer => Buffer.from(key, "latin1");

export function encryptText(text: string, key: string): string {
  const cipher = createCipheriv(algorithm, keyBytes(key), null);
  return cipher.update(text, "utf8", "base64") + cipher.final("base64");
}

/** Fails on damaged text or another key. */
export function decryptText(text: string, key: string): string {
  const cipher = createDecipheriv(algorithm, keyBytes(key), null);
  return Buffer.concat([cipher.update(text, "base64"), cipher.final()]).toString("utf8");
}
