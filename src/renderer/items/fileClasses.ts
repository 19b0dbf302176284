/*
 * Tells from a file's extension which picture it gets and what can be done with it, and from an
 * entry's type which picture an online document gets. Pictures of files come from one table,
 * turned into a map at load, and end up as CSS class names. The checks below have lists of their
 * own, partly built from the same strings, so a change of a shared string alters both the picture
 * and the abilities.
 */
import { FileType } from "@/renderer/items/DriveConstants";
import { getFileExt } from "@/renderer/items/fileNames";

const code = "html htm xhtml mht shtml shtm h hpp m js jsp java c cpp stp json asp aspx cs css cxx php vbs py";
/**
 * Here rtf is plain text and gets the txt picture, though the preview classes of FileFormatUtils
 * count it as word.
 */
const text = "txt rtf plist ini xml log md";
const audio = "mp3 mp2 ac3 aif amr au kar m3u mid midi mpeg ra ram rmi snd wav wma m4a f4a ogg flac aac";
const video =
  "ape mkv rmvb wmv mp4 f4v flv avi mov qt m4v asf rm mpe mpeg mpg vob ts 3gp 3gpp 3gp2 ogv webm f4m fla swf m4u movie mxu";
const word = "doc docx wps wpt docm dot dotm";
const slides = "ppt pptx pptm dps dpt";

/** The kinds of files that have a picture of their own. Of a class that is listed twice the later one counts. */
export const FileClassTable = {
  txt: text,
  html: code,
  image: "jpg jpeg jpe png bmp gif tiff ico icns cr2",
  audio,
  video,
  zip: "zip 7z rar bz2 gz tar tbz tgz cab gzip bzip2 deb xz wim lzh iso",
  font: "ttf ttc otf eot woff woff2",
  mail: "eml",
  xmind: "xmind mmap",
  exe: "exe msi scr cmd bat com",
  excel: "xls xlsx xlsm et ett csv",
  ppt: slides,
  word,
  numbers: "numbers",
  key: "key",
  pages: "pages",
  cad: "dwg dxf dws dwt",
  cdr: "cdr",
  sw: "sldprt step slddrw",
  psd: "psd psb",
  ai: "ai",
  svg: "eps svg svgz",
  pdf: "pdf",
  sketch: "sketch",
  android: "apk",
  mac: "dmg pkg",
  other: "",
} as const;
/**
 * Each key becomes part of a CSS class name, so a new class needs a matching style.
 */
export type FileClass = keyof typeof FileClassTable;

/**
 * A Map and not a plain object, so an extension such as "constructor" finds no inherited member.
 */
const classes: ReadonlyMap<string, FileClass> = new Map(
  Object.entries(FileClassTable).flatMap(([name, extensions]) =>
    extensions.split(" ").map((extension) => [extension, name as FileClass] as const),
  ),
);

/** "" for an extension that is in no class. */
export const getFileClassOfExt = (extension: string): FileClass | "" => classes.get(extension.toLowerCase()) ?? "";
/**
 * Needs || because an unlisted extension yields "", which ?? would let through.
 */
export const getFileClassByName = (name: string): FileClass => getFileClassOfExt(getFileExt(name)) || "other";
export const getFileIconClass = (name: string, size = 24): string => `nb_file nb_file_${getFileClassByName(name)}${size}`;
export const getFilePreloadIconClass = (name: string): string => `nb_preload nb_preload_${getFileClassByName(name)}24`;

/**
 * The list is split once, when the check is made; each call then only looks up the lower-cased
 * extension.
 */
const isOneOf = (extensions: string): ((name: string) => boolean) => {
  const known = new Set(extensions.split(" "));
  return (name) => known.has(getFileExt(name).toLowerCase());
};

// What can be done with a file goes by its extension, and not by the class that its picture shows.
export const isDocumentPreviewable = isOneOf(`pdf ${word} xls xlsx ${slides} ${text} ${code}`);
/**
 * "a.heic" is an image here, yet has no class in the table and so gets the picture of "other".
 */
export const isImageFile = isOneOf("jpg jpeg png bmp gif tiff icon icns tif cr2 heic");
export const isPngFile = isOneOf("png");
export const isWordFile = isOneOf(word);
/**
 * Narrower than the excel class: "a.csv" has the excel picture but is false here.
 */
export const isExcelFile = isOneOf("xls xlsx");
export const isAudioFile = isOneOf(audio);
/**
 * Overlaps with isAudioFile: "a.wav" passes both, so where both are asked their order decides.
 */
export const isVideoFile = isOneOf(`wav mp2 ${video}`);

type DocIcon = { readonly base: "word" | "excel" | "form"; readonly link?: string };
/**
 * Types without an entry here, such as folders, fall back to "other" below.
 */
const docIcons: Readonly<Partial<Record<number, DocIcon>>> = {
  [FileType.kEntryWordV1]: { base: "word" },
  [FileType.kEntryWordV2]: { base: "word" },
  [FileType.kEntryExcelV1]: { base: "excel" },
  [FileType.kEntryExcelV2]: { base: "excel" },
  [FileType.kEntryLinkWordV1]: { base: "word", link: "lettrio_lnk" },
  [FileType.kEntryLinkWordV2]: { base: "word", link: "lettrio_lnk" },
  [FileType.kEntryLinkExcelV1]: { base: "excel", link: "gridda_lnk" },
  [FileType.kEntryLinkExcelV2]: { base: "excel", link: "gridda_lnk" },
  [FileType.kEntryCollectTable]: { base: "form" },
  [FileType.kEntryCollectTableV2]: { base: "form", link: "pollaro_lnk" },
};

/** The picture of an online document; `withPlaceholder` is the large pale one and has one size. */
export function getDocIconClass(
  type: number,
  size = 24,
  { useLinkIcon = false, withPlaceholder = false }: { readonly useLinkIcon?: boolean; readonly withPlaceholder?: boolean } = {},
): string {
  // The empty object keeps the destructuring from failing on an unlisted type.
  const { base, link }: Partial<DocIcon> = docIcons[type] ?? {};
  const name = base ?? "other";
  // Returns first, so size and useLinkIcon have no effect on the placeholder.
  if (withPlaceholder) return `nb_lettrio nb_lettrio_icon_with_placeholder nb_lettrio_${name}WithPlaceholder76`;
  // A link picture needs both the option and a type that has one. With the option set, type 22 at
  // 48 gives "lettrio_lnk48", while type 20 has no link and gives "word24".
  return `nb_lettrio nb_lettrio_${(useLinkIcon && link) || name}${size}`;
}
