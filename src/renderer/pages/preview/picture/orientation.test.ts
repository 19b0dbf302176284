/*
 * Builds the head of a photo in memory to check that its orientation is read and neutralised, and
 * that shares of a turned picture are mapped back to the stored one.
 */
import { expect, test } from "vitest";
import { partBelow } from "@/renderer/pages/preview/picture/largePicture";
import { withoutOrientation } from "@/renderer/pages/preview/picture/orientation";

/** The beginning of a photo: one foreign segment, then the notes of the camera. */
const photo = (orientation: number): Blob => {
  const notes = new TextEncoder().encode("Exif\0\0II*\0\b\0\0\0\u0001\0");
  const entry = [0x12, 0x01, 3, 0, 1, 0, 0, 0, orientation, 0, 0, 0];
  const segment = [...notes, ...entry];
  // The length of a segment counts its own two bytes, hence the + 2. The bytes after the segment
  // let the comparison below notice a lost or shifted tail.
  return new Blob([new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 0, 4, 1, 2, 0xff, 0xe1, 0, segment.length + 2, ...segment, 7, 7])]);
};
const bytesOf = async (blob: Blob): Promise<readonly number[]> => [...new Uint8Array(await blob.arrayBuffer())];

test("a photo is found as the camera has stored it", async () => {
  const { photo: stored, angle } = await withoutOrientation(photo(6));
  expect(angle).toBe(90);
  // Only the orientation value may change, from 6 to 1, with the rest equal byte for byte.
  expect(await bytesOf(stored)).toEqual(await bytesOf(photo(1)));
  await expect(withoutOrientation(photo(5))).rejects.toThrow("mirrored");
  const broken = new Blob(["no picture"]);
  expect(await withoutOrientation(broken)).toEqual({ photo: broken, angle: 0 });
});

test("a part of a turned picture is the same part of the stored one", () => {
  const part = { left: 0.1, top: 0.2, width: 0.3, height: 0.4 };
  expect(partBelow(part, 90)).toMatchObject({ left: 0.2, width: 0.4, height: 0.3 }); // its top edge was the left one
  expect(partBelow(part, 90).top).toBeCloseTo(0.6);
  // 90 and 270 degrees make a full turn, so the second call must undo the first.
  const back = partBelow(partBelow(part, 90), 270);
  for (const [key, value] of Object.entries(part)) expect(back[key as "left"]).toBeCloseTo(value);
});
