import { findOrientation, photoHeadBytes } from "@/common/photoOrientation";

/**
 * The same photo as the camera has stored it, and by how many degrees it has to be turned clockwise. Browsers turn photos by
 * themselves, but cut them at the wrong place then (tried in Chromium 2026). Mirrored ones, which no camera makes, fail.
 */
export async function withoutOrientation(photo: Blob): Promise<{ readonly photo: Blob; readonly angle: number }> {
  let tag: ReturnType<typeof findOrientation>;
  try {
    tag = findOrientation(new DataView(await photo.slice(0, photoHeadBytes).arrayBuffer()));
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
