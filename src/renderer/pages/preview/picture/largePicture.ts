import type { Undo } from "@/common/cleanup";
import { withoutOrientation } from "@/renderer/pages/preview/picture/orientation";
import { turned, type Size } from "@/renderer/pages/preview/picture/pictureView";

/** Above that, browsers stand still for seconds at each change of size. */
const mostPixels = 64e6;
const longestCopySide = 8_192;

export const isLarge = ({ width, height }: Size): boolean => width * height > mostPixels;

/** A part of a picture, as shares of its sides. */
export type Part = { readonly left: number; readonly top: number; readonly width: number; readonly height: number };

/** Where a part of a picture that is turned clockwise lies in the picture itself. */
export function partBelow({ left, top, width, height }: Part, angle: number): Part {
  const [right, bottom] = [1 - left - width, 1 - top - height];
  switch (angle % 360) {
    case 90:
      return { left: top, top: right, width: height, height: width };
    case 180:
      return { left: right, top: bottom, width, height };
    case 270:
      return { left: bottom, top: left, width: height, height: width };
    default:
      return { left, top, width, height };
  }
}

export type LargePicture = {
  /** A copy that zooms smoothly. */
  readonly copy: ImageBitmap;
  /** A part of the original, as large as the screen shows it. */
  readonly cut: (part: Part, pixels: Size) => Promise<ImageBitmap>;
  readonly close: Undo;
};

/** Fails for a picture that is cut off: a plain `img` shows what there is of it. */
export async function openLargePicture(url: string, natural: Size, signal: AbortSignal): Promise<LargePicture> {
  const content = await (await fetch(url, { signal })).blob();
  const share = Math.min(1, longestCopySide / Math.max(natural.width, natural.height));
  const copy = await createImageBitmap(content, { resizeWidth: Math.round(natural.width * share), resizeQuality: "medium" });
  return {
    copy,
    async cut(part, pixels) {
      const { photo, angle } = await withoutOrientation(content);
      const { left, top, width, height } = partBelow(part, angle);
      const stored = turned(natural, angle);
      const { width: resizeWidth, height: resizeHeight } = turned(pixels, angle);
      const bitmap = await createImageBitmap(
        photo,
        Math.round(left * stored.width),
        Math.round(top * stored.height),
        Math.max(1, Math.round(width * stored.width)),
        Math.max(1, Math.round(height * stored.height)),
        { resizeWidth: Math.round(resizeWidth), resizeHeight: Math.round(resizeHeight), resizeQuality: "medium" },
      );
      return angle === 0 ? bitmap : turn(bitmap, angle);
    },
    close: () => copy.close(),
  };
}

function turn(bitmap: ImageBitmap, angle: number): ImageBitmap {
  const { width, height } = turned(bitmap, angle);
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  context?.translate(width / 2, height / 2);
  context?.rotate((angle / 180) * Math.PI);
  context?.drawImage(bitmap, -bitmap.width / 2, -bitmap.height / 2);
  bitmap.close();
  return canvas.transferToImageBitmap();
}
