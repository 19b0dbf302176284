/** A small file can hold a picture that unpacks to gigabytes: the window would stand still for as long as it is drawn. */
const mostPixels = 120_000_000;

/** Of a picture that has come and is not on view yet: nothing has been drawn of it. */
export const isDrawable = ({ naturalWidth, naturalHeight }: HTMLImageElement): boolean =>
  naturalWidth * naturalHeight <= mostPixels;

/** Fails for what can't be shown, whatever its name says. */
export async function measurePicture(address: string): Promise<{ readonly width: number; readonly height: number }> {
  const image = new Image();
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error("it is no picture"));
    image.src = address;
  });
  if (!isDrawable(image)) throw new Error("the picture is too large to be drawn");
  await image.decode(); // it may break off in the middle
  return { width: image.naturalWidth, height: image.naturalHeight };
}
