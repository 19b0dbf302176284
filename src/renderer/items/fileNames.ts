import { machineFacts } from "@/common/machineFacts";

/** Of a path of any system; "" for what is no text. */
export const getFileBaseName = (path: unknown): string => (typeof path === "string" ? path.replace(/^.*[\\/:]/s, "") : "");

export function getFileNameWithoutExt(name: string): string {
  const end = name.lastIndexOf(".");
  return end < 0 ? name : name.slice(0, end);
}

/** In the letter case of the name. */
export function getFileExt(name: unknown): string {
  if (typeof name !== "string") return "";
  const end = name.lastIndexOf(".");
  return end < 0 ? "" : name.slice(end + 1);
}

/** Where an entry lies: the folders of its stored path, below `root`. The path is one of this machine. */
export function getRelativeDirPath(relativePath = "", root: string): string {
  const separator = machineFacts().platform === "win32" ? "\\" : "/"; // elsewhere a name may hold a backslash
  const folders = relativePath.slice(0, Math.max(relativePath.lastIndexOf(separator), 0));
  return folders === "" ? root : root + separator + folders;
}
