/*
 * Sorts file names into preview classes by extension and styles the small picture of a file. A
 * name goes through getFileExt and lower case into a map built once from the class table; the
 * exported checks compare the class found there with the ones they want. The thumbnail style
 * doesn't use that table: it asks the extension checks of fileClasses, so the two can judge one
 * name differently.
 */
import type { CSSProperties } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isImageFile, isVideoFile } from "@/renderer/items/fileClasses";
import { getFileExt } from "@/renderer/items/fileNames";

const code = "json js asp aspx cs css cxx h hpp cpp c java jsp log php vbs py plist ini md";
const word = "doc docx wps wpt docm dot dotm rtf";
const excel = "xls xlsx xlsm et ett csv";
const ppt = "ppt pptx pptm dps dpt";

/** Kinds of files as the preview tells them apart: by what shows them, not by their picture in a list. Of two the later counts. */
const previewClasses = {
  txt: `txt xml ${code}`,
  html: "html htm shtml shtm mht",
  image: "jpg jpeg jpe png bmp gif tiff tif",
  audio: "ac3 aif amr au kar m3u mid midi mp2 mp3 mpeg ra ram rmi snd wav",
  video: "3gp avi flv m4u mov movie mp4 mpe mpeg mpg mxu qt wmv",
  zip: "zip 7z rar bz2 gz tar tbz tgz cab gzip bzip2 deb xz wim lzh iso",
  font: "ttf ttc otf eot woff woff2",
  mail: "eml",
  xmind: "xmind mmap",
  exe: "exe msi scr cmd bat com",
  excel,
  ppt,
  word,
  numbers: "numbers",
  key: "key",
  pages: "pages",
  cdr: "cdr",
  ai: "ai",
  pdf: "pdf",
  sketch: "sketch",
  cad: "dwg dxf dws dwt",
  sw: "sldprt step slddrw",
  psd: "psd psb",
  svg: "eps svg svgz",
  android: "apk",
  mac: "dmg pkg",
} as const;
type PreviewClass = keyof typeof previewClasses | "other";

/**
 * Turned round to extension → class. A repeated key replaces the earlier one, so "mpeg", listed
 * under audio and then video, ends as video; reordering the table can change such results.
 */
const classOf: ReadonlyMap<string, PreviewClass> = new Map(
  Object.entries(previewClasses).flatMap(([name, extensions]) =>
    extensions.split(" ").map((extension) => [extension, name as PreviewClass] as const),
  ),
);
const getFileClass = (name: string): PreviewClass => classOf.get(getFileExt(name).toLowerCase()) ?? "other";

const isOfClass =
  (...wanted: readonly PreviewClass[]) =>
  (name: string): boolean =>
    wanted.includes(getFileClass(name));
export const isPdf = isOfClass("pdf");
/**
 * Wider than isWordFile of fileClasses: "a.rtf" is true here and false there.
 */
export const isWord = isOfClass("word");
export const isExcel = isOfClass("excel");
export const isPpt = isOfClass("ppt");
/**
 * Source code is in the txt class, so "main.cpp" passes, while "a.html" has a class of its own and
 * doesn't.
 */
export const isOfficeOrText = isOfClass("word", "excel", "ppt", "txt");

type Size = { readonly width: number; readonly height: number };

/** How the small picture of a file fills a box. */
export function getThumbnailStyle(
  { name, thumbFileId }: Pick<UIFileItem, "name" | "thumbFileId">,
  { width, height }: Size,
  box: Size = { width: 230, height: 120 },
): CSSProperties {
  // JSON.stringify puts the address in quotation marks and escapes those inside it, so a bracket
  // or quote in it can't end url() early.
  const picture: CSSProperties = { visibility: "visible", backgroundImage: `url(${JSON.stringify(thumbFileId)})` };
  // Asked before the image check and regardless of the size: the whole frame stays visible, with
  // black bars beside it.
  if (isVideoFile(name))
    return { ...picture, backgroundPosition: "center center", backgroundColor: "#000", backgroundSize: "contain" };
  if (!isImageFile(name)) return { ...picture, backgroundPosition: "center top", backgroundSize: "cover" };
  // Both sides must fit, the limits included: with the default box 200×100 is shown unscaled,
  // while 200×150 goes on to be cropped.
  if (width <= box.width && height <= box.height)
    return { ...picture, backgroundPosition: "center center", backgroundSize: "auto" };
  // Too large for the box, so it is cropped: 400×300 keeps its middle, 300×400 keeps its top.
  return { ...picture, backgroundPosition: width >= height ? "center center" : "center top", backgroundSize: "cover" };
}
