/*
 * Reads pictures from disk for pages and writes new ones into the folders for posts. Both ways of
 * reading go through read, which checks kind, size and first bytes before anything is handed on.
 * Writing checks the final path first, and touches the disk only afterwards.
 */
import { constants } from "node:fs";
import { mkdir, open, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { ServiceOf } from "@/common/contract/calls";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { LogicError } from "@/common/error/LogicError";
import { encodeFileName } from "@/common/node/encodeFileName";
import { findOrientation, photoHeadBytes } from "@/common/photoOrientation";
import { boardPictureFolders } from "@/common/wire/boards";
import { pathBelow } from "@/node/service/disk/FileUtils";

type Service = ServiceOf<"BlackboardManager">;
type Picture = { readonly content: Buffer; readonly fileType: string };

/**
 * 10,485,760 bytes; a file of exactly this size still passes.
 */
const mostBytes = 10 * 2 ** 20;

/** How pictures begin, in hexadecimal. */
const beginnings = {
  png: /^89504e470d0a1a0a/,
  jpg: /^ffd8ff/,
  gif: /^474946383[79]61/,
  webp: /^52494646.{8}57454250/,
  bmp: /^424d/,
  tiff: /^(?:49492a00|4d4d002a)/,
};

/** Pictures of posts on this machine's disk. Pages name the paths, so nothing else can be read or written here. */
export class PictureFiles implements Pick<Service, "getImageExif" | "getBase64ByPath" | "writeFileBase64Str"> {
  constructor(private readonly userData: string) {}

  async read(path: string): Promise<Picture> {
    const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)); // a pipe would wait for a writer
    try {
      // Asked of the open handle, not of the path, so the checks concern the very file that is
      // read below.
      const stats = await file.stat();
      if (!stats.isFile()) throw new Error("a picture is a file");
      if (stats.size > mostBytes) throw new LogicError({ code: ErrorCode.PictureTooLarge });
      const content = Buffer.alloc(stats.size);
      const { bytesRead } = await file.read(content, 0, content.length, 0);
      // Twelve bytes give 24 digits, just enough for the longest pattern: webp needs four bytes,
      // skips four that hold the size, and needs four more.
      const head = content.toString("hex", 0, 12);
      const [fileType] = Object.entries(beginnings).find(([, beginning]) => beginning.test(head)) ?? [];
      // An empty file matches no beginning and ends here. Fewer bytes than stat told mean that the
      // file has shrunk since, and the rest of the buffer would be zeros.
      if (!fileType || bytesRead < content.length) throw new Error("the file is no picture");
      return { content, fileType };
    } finally {
      await file.close();
    }
  }

  async getBase64ByPath({ path }: { readonly path: string }): Promise<string> {
    return (await this.read(path)).content.toString("base64");
  }

  async getImageExif({ path }: { readonly path: string }): ReturnType<Service["getImageExif"]> {
    const { content, fileType } = await this.read(path);
    // A Buffer can be a window into a larger ArrayBuffer, so the view has to start at byteOffset.
    const { buffer, byteOffset, length } = content;
    try {
      const tag = findOrientation(new DataView(buffer, byteOffset, Math.min(length, photoHeadBytes)));
      // Without a tag the spread adds nothing, and the Orientation field is absent rather than
      // undefined.
      return { fileType, ...(tag && { Orientation: tag.value }) };
    } catch {
      return { fileType }; // its notes are broken: browsers find nothing there either
    }
  }

  async writeFileBase64Str(path: string, content: string): Promise<string> {
    // The path is resolved before it is compared, so "posts/../x.png" counts as "x.png" beside
    // posts, not as a file within it.
    const target = join(dirname(resolve(path)), encodeFileName(basename(path)));
    const isOurs = boardPictureFolders.some((folder) => pathBelow(join(this.userData, folder), target) !== undefined);
    // Thrown before mkdir, so a refused path leaves no new folder behind.
    if (!isOurs) throw new Error("pictures of posts are written nowhere else");
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, Buffer.from(content, "base64"));
    // The name may have changed in encoding, so callers must go on with this path and not with the
    // one they sent.
    return target;
  }
}
