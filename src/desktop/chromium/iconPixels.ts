import { readFile } from "node:fs/promises";
import type { BrowserProcess } from "@/desktop/chromium/browserProcess";

/** For alt+tab, docks, window lists and title bars, also on scaled screens. All together still fit into one request to X. */
const windowSizes = [128, 96, 64, 48, 32, 24, 16];

/** Pictures as window managers and trays want them: for each size width, height, and then a number for each pixel. */
export class IconPixels {
  private readonly drawn = new Map<string, Promise<Buffer | undefined>>();

  constructor(private readonly reportFault: (error: unknown) => void) {}

  /** Of an SVG or PNG file, which the browser draws once. Nothing when it can't. */
  draw(file: string, browser: BrowserProcess, sizes = windowSizes): Promise<Buffer | undefined> {
    const key = `${sizes.join()} ${file}`;
    const drawn =
      this.drawn.get(key) ??
      this.drawAnew(file, browser, sizes).catch((error: unknown) => {
        this.drawn.delete(key);
        if (!browser.anchor.isDetached()) this.reportFault(error);
        return undefined;
      });
    this.drawn.set(key, drawn);
    return drawn;
  }

  private async drawAnew(file: string, browser: BrowserProcess, sizes: readonly number[]): Promise<Buffer> {
    const type = file.endsWith(".svg") ? "svg+xml" : "png";
    const address = `data:image/${type};base64,${await readFile(file, "base64")}`;
    const pictures = await (
      await browser.lastingAnchor()
    ).run<readonly string[]>(`(async () => {
      const image = Object.assign(new Image(), { src: "${address}" });
      await image.decode();
      return ${JSON.stringify(sizes)}.map((size) => {
        const canvas = new OffscreenCanvas(size, size).getContext("2d");
        canvas.drawImage(image, 0, 0, size, size);
        return new Uint8Array(canvas.getImageData(0, 0, size, size).data.buffer).toBase64();
      });
    })()`);
    return Buffer.concat(
      pictures.flatMap((data, at) => [numbers(sizes[at]!, sizes[at]!), blueFirst(Buffer.from(data, "base64"))]),
    );
  }
}

const numbers = (...values: readonly number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer);

/** A canvas gives red first. */
function blueFirst(pixels: Buffer): Buffer {
  for (let at = 0; at < pixels.length; at += 4) {
    const red = pixels[at]!;
    pixels[at] = pixels[at + 2]!;
    pixels[at + 2] = red;
  }
  return pixels;
}
