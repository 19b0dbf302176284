/*
 * Turns a Base64 text into the ids it holds, in their order, and refuses the whole text at the
 * first thing that does not fit.
 */
import { Refusal } from "../company/refusal";
import { notUnderstood } from "./form";

const idField = (1 << 3) | 2; // field 1, length-delimited

/** Reads the ids in a client's `IncrementalFileByDir`: one repeated text field, in Protocol Buffers as Base64. */
export function readKnownIds(base64: string): string[] {
  const bytes = Buffer.from(base64, "base64");
  // `Buffer.from` skips characters that are not Base64 instead of throwing, so only encoding again
  // shows them.
  if (bytes.toString("base64") !== base64) throw new Refusal(notUnderstood, '"incremental" is no Base64');
  const ids: string[] = [];
  let at = 0;
  // Seven bits to a byte, the lowest first: 0xAC 0x02 gives 44 + (2 << 7) = 300. A missing length
  // reads as 0 but still moves `at` past the end, so it is refused as cut off.
  const readLength = (): number => {
    let [length, shift] = [0, 0];
    for (; ((bytes[at] ?? 0) & 0x80) !== 0; shift += 7) length |= ((bytes[at++] as number) & 0x7f) << shift;
    return length | ((bytes[at++] ?? 0) << shift);
  };
  while (at < bytes.length) {
    if (bytes[at++] !== idField) throw new Refusal(notUnderstood, '"incremental" has another field than ids');
    const length = readLength();
    if (at + length > bytes.length) throw new Refusal(notUnderstood, '"incremental" is cut off');
    ids.push(bytes.toString("utf8", at, (at += length)));
  }
  return ids;
}
