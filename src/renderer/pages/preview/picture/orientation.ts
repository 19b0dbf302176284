/** Where a photo says how the camera was held. */
type Tag = { readonly value: number; readonly at: number; readonly isLittleEndian: boolean };

const headBytes = 65_536;
const [startOfImage, appSegment, exif, orientationTag] = [0xffd8, 0xffe1, 0x45786966, 0x0112];

function findTag(head: DataView): Tag | undefined {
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

/**
 * The same photo as the camera has stored it, and by how many degrees it has to be turned clockwise. Browsers turn photos by
 * themselves, but cut them at the wrong place then (tried in Chromium 2026). Mirrored ones, which no camera makes, fail.
 */
export async function withoutOrientation(photo: Blob): Promise<{ readonly photo: Blob; readonly angle: number }> {
  let tag: Tag | undefined;
  try {
    tag = findTag(new DataView(await photo.slice(0, headBytes).arrayBuffer()));
  } catch {} // broken or very long notes: the browser finds no tag there either
  if (!tag || tag.value === 1) return { photo, angle: 0 };
  const angle = new Map([
    [3, 180],
    [6, 90],
    [8, 270],
  ]).get(tag.value);
  if (angle === undefined) throw new Error("the photo is mirrored");
  const upright = new DataView(new ArrayBuffer(2));
  upright.setUint16(0, 1, tag.isLittleEndian);
  return { photo: new Blob([photo.slice(0, tag.at), upright, photo.slice(tag.at + 2)], { type: photo.type }), angle };
}
