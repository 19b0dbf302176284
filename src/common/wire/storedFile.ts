/**
 * How a drive file with a key lies in storage: plain pieces, each enciphered alone and padded to whole blocks of the cipher. A full
 * piece fills its place; an empty file has none.
 */
export const plainPieceBytes = 1_048_560;
export const storedPieceBytes = 1_048_576;
const cipherBlockBytes = 16;

/** The length of what storage holds of a file with a key. */
export function storedSizeOf(sizeBytes: number): number {
  const rest = sizeBytes % plainPieceBytes;
  const last = rest === 0 ? 0 : (Math.floor(rest / cipherBlockBytes) + 1) * cipherBlockBytes;
  return Math.floor(sizeBytes / plainPieceBytes) * storedPieceBytes + last;
}

/** How much of the plain file lies in its first so many stored bytes. */
export function plainSizeOf(storedBytes: number): number {
  const rest = Math.min(storedBytes % storedPieceBytes, plainPieceBytes);
  return Math.floor(storedBytes / storedPieceBytes) * plainPieceBytes + rest;
}
