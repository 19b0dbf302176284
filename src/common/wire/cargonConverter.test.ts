/*
 * Checks both ends of the block messages: requests of `CargonConverter` are compared with fixed
 * bytes and read back by `parseCARGONRequest`, and replies of `genCARGONResponse`, whole or
 * damaged, go through `parseCARGONResponse`.
 */
import { expect, test } from "vitest";
import { CargonConverter, genCARGONResponse, parseCARGONRequest } from "./cargonConverter";

const sha = "00112233445566778899aabbccddeeff00112233";
const file = { size: 5_000_000_000 };
const data = Uint8Array.of(7, 8, 9);

const hexOf = (bytes: Uint8Array): string => Buffer.from(bytes).toString("hex");

test("a block beyond 4 GiB has every word where the storage service reads it", () => {
  // The key travels as bytes, so "ABcd" is read back as "abcd".
  const message = new CargonConverter().genCARGONRequestBody("ABcd", sha, file, data, 4_294_967_296, "store");
  // 5,000,000,000 is 1 × 2^32 + 0x2a05f200 and the offset is exactly 2^32, so the low words are
  // 2a05f200 and 0; the data length 3 stands between them and the two high words, both 1.
  const lowWords = "2a05f200" + "00000000" + "00000003";
  expect(hexOf(message)).toBe(
    `abcd9876000003ef00000000${(24 + 2 + 20 + 3).toString(16).padStart(8, "0")}0002abcd0014${sha}${lowWords}0000000100000001070809`,
  );
  expect(parseCARGONRequest(message)).toEqual({ fileKey: "abcd", sha, fileSize: file.size, offset: 4_294_967_296, data });
});

test("a key that is no hexadecimal text is refused, also where another one is known for the upload", () => {
  const converter = new CargonConverter();
  // All calls share one store id, so "0b" must replace the fields kept for "0a".
  const send = (fileKey: string) => converter.genCARGONRequestBody(fileKey, sha, file, data, 0, "store");
  expect(parseCARGONRequest(send("0a")).fileKey).toBe("0a");
  expect(parseCARGONRequest(send("0b")).fileKey).toBe("0b");
  // `Number.parseInt` alone would read "1g" and " 1" as 1.
  for (const fileKey of ["0", "1g", "0x", " 1"]) expect(() => send(fileKey)).toThrow("parse hex err");
});

const next = genCARGONResponse({ end: false, nextOffset: 5_000_000_001 });
/**
 * `with` returns a copy, so `next` stays intact for the other cases.
 */
const changed = (at: number, value: number): Uint8Array => next.with(at, value);
/**
 * Byte 7 ends the result code and byte 16 is the status. The page has 54 bytes, so it fails by its
 * first word and not by its length; 20 bytes reach the status but not the whole offset.
 */
const replies = [
  { name: "more is wanted", reply: next, want: { end: false, nextOffset: 5_000_000_001 } },
  { name: "the file is complete", reply: genCARGONResponse({ end: true, nextOffset: 0 }), want: { end: true, nextOffset: 0 } },
  {
    name: "a page in its place",
    reply: new TextEncoder().encode("<html>".repeat(9)),
    want: ["Unknow response", "Unknow response"],
  },
  { name: "nothing", reply: new Uint8Array(), want: ["Unknow response", "Unknow response"] },
  { name: "cut off before the offset ends", reply: next.subarray(0, 20), want: ["Unknow status 0", "Unknow status"] },
  { name: "a refusal", reply: changed(7, 5), want: ["return error code5", "cgi,5"] },
  { name: "an unknown status", reply: changed(16, 2), want: ["Unknow status 2", "Unknow status"] },
];
test.each(replies)("a reply: $name", ({ reply, want }) => {
  const read = () => new CargonConverter().parseCARGONResponse(reply, "store");
  if (!Array.isArray(want)) return expect(read()).toEqual(want);
  // A pair stands for a failure: part of the message, then the exact `pageMessage`.
  const [message, pageMessage] = want;
  return expect(read).toThrow(
    expect.objectContaining({ message: expect.stringContaining(message ?? "") as string, pageMessage }),
  );
});
