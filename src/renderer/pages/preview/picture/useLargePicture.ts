/*
 * Holds the smaller copy of a large picture and, on top of it, a sharp cut of the part on view. A
 * change of view, angle or picture drops the cut at once and, if the copy is too coarse, starts a
 * timer for a new one. Both bitmaps are owned here and closed when they are replaced by nothing or
 * the scope ends.
 */
import { onScopeDispose, shallowRef, watch, type Ref } from "vue";
import { openLargePicture, partBelow, type LargePicture, type Part } from "@/renderer/pages/preview/picture/largePicture";
import { turned, type PictureView, type Size, type Sizes } from "@/renderer/pages/preview/picture/pictureView";

const restMs = 300;

/** What is seen of the picture, whichever way it is turned. */
function partOnView({ scale, left, top }: PictureView, { area, picture }: Sizes, angle: number): Part {
  const [width, height] = [picture.width * scale, picture.height * scale];
  const [from, to] = [
    { x: Math.max(0, -left / width), y: Math.max(0, -top / height) },
    { x: Math.min(1, (area.width - left) / width), y: Math.min(1, (area.height - top) / height) },
  ];
  // The shares so far refer to the picture as it is seen; this maps them to the picture before the
  // member's turn, which is what a cut expects.
  return partBelow({ left: from.x, top: from.y, width: to.x - from.x, height: to.y - from.y }, angle);
}

/**
 * Pictures that are too large for the browser to zoom show as a smaller copy. Where that is no longer sharp, the part on view
 * is cut from the original as soon as the member rests.
 */
export function useLargePicture(view: Ref<PictureView>, sizes: () => Sizes, angle: Ref<number>) {
  const large = shallowRef<LargePicture>();
  const detail = shallowRef<{ readonly bitmap: ImageBitmap; readonly part: Part }>();
  // Raised by each drop and each cut, so that a cut which ends late can tell that it is outdated.
  let wanted = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function dropDetail(): void {
    wanted++;
    clearTimeout(timer);
    detail.value?.bitmap.close();
    detail.value = undefined;
  }

  async function cutDetail(): Promise<void> {
    const now = ++wanted;
    const { value: picture } = large;
    if (!picture) return;
    const part = partOnView(view.value, sizes(), angle.value);
    const natural = turned(sizes().picture, angle.value);
    // Held at 1 because more pixels than the original has would add no detail: scale 0.5 on a
    // screen with ratio 2 already gives 1.
    const share = Math.min(1, view.value.scale * devicePixelRatio);
    const pixels = { width: part.width * natural.width * share, height: part.height * natural.height * share };
    const bitmap = await picture.cut(part, pixels).catch(() => undefined); // the copy stays
    // An outdated bitmap reaches nobody else, so it has to be closed here to free its memory.
    if (now !== wanted) return bitmap?.close();
    if (bitmap) detail.value = { bitmap, part };
  }

  watch([view, angle, large], () => {
    dropDetail();
    const { value: picture } = large;
    const copied = picture && picture.copy.width / turned(sizes().picture, angle.value).width;
    // With a copy of half the original width, a cut is made only above 0.525 screen pixels per
    // picture pixel.
    if (copied && view.value.scale * devicePixelRatio > copied * 1.05) timer = setTimeout(() => void cutDetail(), restMs);
  });

  function close(): void {
    dropDetail();
    large.value?.close();
    large.value = undefined;
  }
  onScopeDispose(close);

  return {
    large,
    detail,
    close,
    async open(url: string, natural: Size, signal: AbortSignal): Promise<void> {
      const opened = await openLargePicture(url, natural, signal);
      if (signal.aborted) opened.close();
      else large.value = opened;
    },
  };
}
