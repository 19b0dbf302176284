/*
 * Checks the cipher layer from the bottom up against fixed values: one block, the counter mode
 * with its tag, whole messages as text, then the bit and byte helpers below them. Small helpers
 * turn hexadecimal into bits and back so that expectations can be written as hexadecimal text.
 */
import { expect, test } from "vitest";
import { bitLength, bitSlice, byteswapM, bytesFromBits, bytesToBits, clamp, concat, equal } from "@/node/vsm/sm4/bitArray";
import * as gcm from "@/node/vsm/sm4/gcm";
import { SM4 } from "@/node/vsm/sm4";
import { byteArrayToHex, hexToByteArray, utf8ByteArrayToString } from "@/node/vsm/utils";

const key = hexToByteArray("0123456789abcdeffedcba9876543210");
const bitsOf = (hex: string) => bytesToBits(hexToByteArray(hex));
const hexOf = (bits: readonly number[]): string => byteArrayToHex(bytesFromBits(bits));

test("the block cipher agrees with the example of its standard", () => {
  const cipher = new SM4({ key, iv: key, mode: "cbc", cipherType: "bytes" });
  expect(hexOf(cipher.doBlockCrypt(bytesToBits(key)))).toBe("681edf34d206965e86b3e94f536e4246");
});

test("GCM agrees with the published example; with a changed tag it gives nothing", () => {
  const cipher = new SM4({ key, iv: key, mode: "gcm", cipherType: "bytes" });
  // Each byte is repeated 8 times, which makes 64 bytes or four full blocks.
  const plain = bitsOf(["aa", "bb", "cc", "dd", "ee", "ff", "ee", "aa"].map((byte) => byte.repeat(8)).join(""));
  // The vector of 12 bytes takes the short way to the start counter. The added data of 20 bytes
  // leaves a last block that must be filled up with zeros.
  const [iv, added] = [bitsOf("00001234567800000000abcd"), bitsOf("feedfacedeadbeeffeedfacedeadbeefabaddad2")];
  const { tag, data } = gcm.encrypt(cipher, plain, iv, added);
  expect(hexOf(data)).toBe(
    "17f399f08c67d5ee19d0dc9969c4bb7d5fd46fd3756489069157b282bb200735" +
      "d82710ca5c22f0ccfa7cbf93d496ac15a56834cbcf98c397b4024a2691233b8d",
  );
  expect(hexOf(tag)).toBe("83de3541e4c2b58177e065a9bf7b62ec");
  expect(gcm.decrypt(cipher, concat(data, tag), iv, added)).toEqual(plain);
  // `with` returns a copy with one bit turned, so `tag` itself stays right. A single bit must be
  // enough to fail.
  const changed = tag.with(-1, (tag.at(-1) as number) ^ 1);
  expect(() => gcm.decrypt(cipher, concat(data, changed), iv, added)).toThrow("gcm: tag doesn't match");
});

test.each(["cbc", "gcm"] as const)("text goes through Base64 and back in %s, call after call", (mode) => {
  const options = { key, iv: key, mode };
  // In UTF-8 this is 19 bytes, no whole number of blocks or words, so padding in CBC and cutting
  // in GCM both matter. The vector of 16 bytes also takes the hashed way in GCM.
  const text = "全部文件 & more";
  const sealed = new SM4({ ...options, cipherType: "base64" }).encrypt(text);
  const opening = new SM4({ ...options, cipherType: "text" });
  // Opening twice with one object shows that no state is carried from one message to the next.
  expect([opening.decrypt(sealed), opening.decrypt(sealed)]).toEqual([text, text]);
});

test("bits that fill no word are cut, joined and compared as they stand", () => {
  const bits = bitsOf("0123456789");
  const [start, end] = [bitSlice(bits, 0, 13), bitSlice(bits, 13)];
  expect([bitLength(start), bitLength(end)]).toEqual([13, 27]);
  // Joining must shift the second part by 13 bits to close the gap in the last word.
  expect(equal(concat(start, end), bits)).toBe(true);
  expect(equal(clamp(bits, 32), bitsOf("01234567"))).toBe(true);
  expect(equal(clamp(bits, 33), bits)).toBe(false);
  // 0x84 at the top makes the word negative, and it must still count as 32 full bits. The copy is
  // needed because the swap works in place.
  expect(hexOf(byteswapM([...bitsOf("01020384")]))).toBe("84030201");
});

test("converters take what is no text for what it is", () => {
  expect([...hexToByteArray("0affzz")]).toEqual([10, 255, 0]);
  expect(() => hexToByteArray("abc")).toThrow(RangeError);
  expect(() => hexToByteArray(1 as never)).toThrow(TypeError);
  expect(byteArrayToHex([10, 255, 256])).toBe("0aff00");
  // The first two bytes of a sequence of three give one replacement character, not an error.
  expect(utf8ByteArrayToString([0xe4, 0xb8])).toBe("\ufffd");
});
