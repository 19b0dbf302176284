/** A small file can hold a picture that unpacks to gigabytes: the window would stand still for as long as it is drawn. */
const mostPixels = 120_000_000;

/** Fails for what can't be shown, whatever its name says. */
export async function measurePicture(address: string): Promise<{ readonly width: number; readonly height: number }> {
  const image = new Image();
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error("it is no picture"));
    image.src = address;
  });
  const { naturalWidth: width, naturalHeight: height } = image;
  if (width * height > mostPixels) throw new Error("the picture is too large to be drawn");
  await image.decode(); // it may break off in the middle
  return { width, height };
}
