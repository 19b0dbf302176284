/*
 * Makes small but real files of several kinds in code, or decodes them from inlined media, and
 * puts them into a folder of one named space. The picture and the tone are assembled byte by byte,
 * the document is a zip made in memory. addSampleFiles writes each content to storage first, then
 * registers it as an upload, then creates the entry on behalf of the space's creator.
 */
import { crc32, deflateSync } from "node:zlib";
import { strToU8, zipSync } from "fflate";
import { Vldiskfilecomm_EntryType as EntryType } from "@/common/wire/files";
import film from "../sample/film.mp4?inline";
import photo from "../sample/photo.jpg?inline";
import type { World } from "../world";
import { storeIdOf } from "./entryFacts";

const spaceName = "品牌与视觉素材";
const folderName = "可预览的文件";
/**
 * An inlined file arrives as a data address, "data:image/jpeg;base64,...". What follows the first
 * comma is the base64 text.
 */
const bytesOf = (address: string): Buffer => Buffer.from(address.slice(address.indexOf(",") + 1), "base64");
export const photoBytes = (): Buffer => bytesOf(photo);

/** Squares in black and white, a bit for each pixel: a hundred megapixels are quickly made. */
export function drawPicture(width: number, height: number): Buffer {
  // With a bit for each pixel, 12,000 pixels take 1,500 bytes, so a line has 1,501; 9,000 lines
  // make about 13.5 MB before deflating.
  const bytesPerLine = Math.ceil(width / 8) + 1; // the first one names the filter
  const lines = Buffer.alloc(bytesPerLine * height);
  for (let y = 0; y < height; y++) {
    const at = y * bytesPerLine;
    // Starts at 1 so that the filter byte stays 0, which means no filter. Twenty bytes are 160
    // pixels, the same as the 160 lines, hence squares; the first column is 8 pixels narrower, as
    // x begins at 1.
    for (let x = 1; x < bytesPerLine; x++) lines[at + x] = (Math.floor(x / 20) + Math.floor(y / 160)) % 2 === 0 ? 0xff : 0x00;
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // One bit per sample. The bytes after it stay 0: greyscale, the standard compression and filter
  // methods, no interlacing.
  header[8] = 1;
  // A PNG chunk is length, type, data and checksum. The length counts the data alone, while the
  // checksum covers the type as well.
  const chunk = (type: string, data: Buffer): Buffer => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(lines, { level: 1 })),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

/** A tone that swells and fades. */
function playTone(seconds: number): Buffer {
  const rate = 8_000;
  const samples = Buffer.alloc(rate * seconds);
  for (let at = 0; at < samples.length; at++) {
    // Half a sine wave over the whole length: 0 at the start, 1 in the middle, back towards 0 at
    // the end.
    const loudness = Math.sin((at / samples.length) * Math.PI);
    // Samples of 8 bits are unsigned with silence at 128, so values stay between 68 and 188 and
    // cannot overflow a byte.
    samples[at] = 128 + Math.round(60 * loudness * Math.sin((at / rate) * 2 * Math.PI * 440));
  }
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  // The size without the first 8 bytes: for 8 seconds 64,000 samples, so 64,036.
  head.writeUInt32LE(36 + samples.length, 4);
  head.write("WAVEfmt ", 8);
  // Pairs of offset and value. The byte rate at 28 equals the sample rate at 24, because there is
  // one channel with one byte per sample.
  for (const [place, value] of [[16, 16], [24, rate], [28, rate], [40, samples.length]] as const) head.writeUInt32LE(value, place); // prettier-ignore
  for (const [place, value] of [[20, 1], [22, 1], [32, 1], [34, 8]] as const) head.writeUInt16LE(value, place); // prettier-ignore
  head.write("data", 36);
  return Buffer.concat([head, samples]);
}

const writeDocument = (paragraphs: readonly string[]): Uint8Array =>
  zipSync({
    "word/document.xml": strToU8(
      `<w:document><w:body>${paragraphs.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join("")}</w:body></w:document>`,
    ),
  });

/** Files with contents of their kinds, to be looked at. All others hold bytes that mean nothing. */
export async function addSampleFiles({ company, files, storage }: World): Promise<void> {
  // Without a first member who sees the space, or without its creator in the directory, nothing is
  // added and nothing fails.
  const [first] = company.members;
  const space = first && company.spacesOf(first).find(({ name }) => name === spaceName);
  const by = space && company.member(space.creator);
  if (!by) return;
  const folder = files.create(by, { spaceId: space.id, folderId: space.id }, folderName, EntryType.kEntryDir, 0);
  const contents: Readonly<Record<string, Uint8Array>> = {
    "山谷.jpg": photoBytes(),
    "传到一半的照片.jpg": photoBytes().subarray(0, 10_000),
    "一亿像素.png": drawPicture(12_000, 9_000),
    "发布会片段.mp4": bytesOf(film),
    "录音.wav": playTone(8),
    "旧格式的影片.avi": Buffer.from("RIFF\u0010\0\0\0AVI LIST"),
    "说明.txt": Buffer.from("第一行\n第二行：标点、English and Zahlen 123\n"),
    "价目表.csv": Buffer.from("物料,供应商,单价\n电池模组 3800 mAh,屿能电子,86.50\n触摸屏 5.5″,明栅光电,112.00\n"),
    "会议纪要.docx": writeDocument(["项目周会", "一、上周的问题都已解决。", "二、下周开始试产。"]),
  };
  for (const [name, content] of Object.entries(contents)) {
    // The upload must be registered under its store id, because Company.contentOf grows made-up
    // bytes for ids it does not find among the uploads.
    const put = await storage.put(storeIdOf(company.newId()), content, "aes-128-cbc");
    company.uploads.add({ content: put, by: by.vid });
    files.upload(by, { spaceId: space.id, folderId: folder.id }, name, put);
  }
}
