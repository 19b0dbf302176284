import { extname } from "node:path";

/** Lies hidden in every folder that the program makes, and is never synced. */
export const markerName = ".Nimbra";

/** All that the disks in use take for one name, in UTF-8. */
const mostBytes = 255;
/** A longer one is no ending but a name with a full stop in it. */
const longestEnding = 32;

const forbidden = /[\p{Cc}/]/gu;
const forbiddenOnWindows = /[\p{Cc}?"/\\<>*|:]/gu;
const windowsDevice = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³])(?= *(?:\.|$))/i;

/** A name from the server as the name of one file or folder on this machine's disks. An encoded name stays as it is. */
export function encodeFileName(name: string, platform = process.platform): string {
  const isWindows = platform === "win32";
  let encoded = name.replace(isWindows ? forbiddenOnWindows : forbidden, "_");
  if (isWindows) encoded = encoded.replace(windowsDevice, "$&_");
  encoded = markFileName(encoded, "");
  if (isWindows) encoded = encoded.replace(/[. ]$/, "_"); // Windows drops them
  if (encoded === "") return "_";
  // "." and ".." would lead out of the folder.
  if (encoded === "." || encoded === "..") return `${encoded.slice(0, -1)}_`;
  return encoded.toLowerCase() === markerName.toLowerCase() ? `_${encoded.slice(1)}` : encoded;
}

/** The mark stands before the name's ending, which stays; what is too long is cut before the mark, and before a number that it has. */
export function markFileName(name: string, mark: string): string {
  const ending = Buffer.byteLength(extname(name)) > longestEnding ? "" : extname(name);
  const stem = ending === "" ? name : name.slice(0, -ending.length);
  const number = /(?: ?\(\d{1,9}\))?$/.exec(stem)![0];
  const end = number + mark + ending;
  return cutName(stem.slice(0, stem.length - number.length), mostBytes - Buffer.byteLength(end)) + end;
}

/** Without a sign that would be cut in two. */
export function cutName(name: string, bytes: number): string {
  const encoded = Buffer.from(name);
  return encoded.length > bytes
    ? encoded
        .subarray(0, bytes)
        .toString()
        .replace(/\uFFFD+$/, "")
    : name;
}
