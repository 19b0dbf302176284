import { pathToFileURL } from "node:url";
import type { IconPixels } from "@/desktop/chromium/iconPixels";
import type { ChromiumPage } from "@/desktop/chromium/page";
import type { XDrag } from "@/desktop/chromium/xDrag";
import type { AppWindow, Drag, DraggedFile } from "@/desktop/types";

const iconSize = 32;

/** Takes a file out of a page and into any program. One drag at a time: there is one pointer. */
export class FileDrag implements Drag {
  readonly native = true;
  private carrier: Promise<XDrag> | undefined;
  private isUnderWay = false;

  constructor(
    private readonly display: string,
    private readonly icons: IconPixels,
    private readonly programIcon: string,
    /** Whether a window on the display is one of the program's. */
    private readonly isOwn: (xWindow: number) => boolean,
  ) {}

  async start(window: AppWindow, { file, icon = this.programIcon, data = {} }: DraggedFile): Promise<void> {
    if (this.isUnderWay) return;
    this.isUnderWay = true;
    try {
      const { process } = await (window.page as ChromiumPage).opened;
      this.carrier ??= this.connect().catch((error: unknown) => {
        this.carrier = undefined; // the next drag tries again
        throw error;
      });
      const [carrier, picture] = await Promise.all([this.carrier, this.icons.draw(icon, process, [iconSize])]);
      const offers = new Map<string, Buffer>([["text/uri-list", Buffer.from(`${pathToFileURL(file).href}\r\n`)]]);
      if (Object.keys(data).length > 0) offers.set("chromium/x-web-custom-data", packPageData(data));
      await carrier.carry(offers, picture);
    } finally {
      this.isUnderWay = false;
    }
  }

  /** Loaded late: the start does not wait for it. */
  private async connect(): Promise<XDrag> {
    const { XDrag } = await import("@/desktop/chromium/xDrag");
    return XDrag.connect(this.display, this.isOwn);
  }

  async close(): Promise<void> {
    (await this.carrier)?.close();
  }
}

/** As the browser packs what pages give to a drag: all numbers of 32 bits, texts filled up to whole ones. */
function packPageData(data: Readonly<Record<string, string>>): Buffer {
  const pairs = Object.entries(data);
  const body = Buffer.concat([number(pairs.length), ...pairs.flat().map(packText)]);
  return Buffer.concat([number(body.length), body]);
}

const number = (value: number): Buffer => Buffer.from(Uint32Array.of(value).buffer);

function packText(text: string): Buffer {
  const characters = Buffer.from(text, "utf16le");
  return Buffer.concat([number(text.length), characters, Buffer.alloc(-characters.length & 3)]);
}
