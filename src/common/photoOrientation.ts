/** Where a photo says how the camera was held. */
type Tag = { readonly value: number; readonly at: number; readonly isLittleEndian: boolean };

/** It stands among the first bytes. */
export const photoHeadBytes = 65_536;
const [startOfImage, appSegment, exif, orientationTag] = [0xffd8, 0xffe1, 0x45786966, 0x0112];

/** Fails where the notes are broken, or longer than the head. */
export function findOrientation(head: DataView): Tag | undefined {
  if (head.getUint16(0) !== startOfImage) return undefined;
  for (let segment = 2; segment + 10 < head.byteLength; segment += 2 + head.getUint16(segment + 2)) {
    if (head.getUint16(segment) !== appSegment || head.getUint32(segment + 4) !== exif) continue;
    const start = segment + 10;
    const isLittleEndian = head.getUint16(start) === 0x4949;
    const table = start + head.getUint32(start + 4, isLittleEndian);
    for (let left = head.getUint16(table, isLittleEndian), entry = table + 2; left > 0; left--, entry += 12)
      if (head.getUint16(entry, isLittleEndian) === orientationTag)
        return { value: head.getUint16(entry + 8, isLittleEndian), at: entry + 8, isLittleEndian };
  }
  return undefined;
}
