/*
 * Finds a file's short type label by testing the special kinds first, then falling back to its
 * class or extension.
 */
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { getFileClassByName } from "@/renderer/items/fileClasses";
import { isDir, isLettrio, isPollaro } from "@/renderer/items/fileItemRules";
import { getFileExt } from "@/renderer/items/fileNames";

/** What kind of thing it is; to be translated. */
export function fileTypeWord(file: Pick<UIFileItem, "type" | "name">): string {
  if (isDir(file)) return "目录";
  if (isLettrio(file)) return "Lettrio";
  if (isPollaro(file)) return "Lettrio·收集表";
  const known = getFileClassByName(file.name);
  const word = known === "other" ? getFileExt(file.name) : known;
  // "docx" becomes "DOCX" and "sheet" becomes "Sheet"; an empty extension gives "-".
  return word.length > 4 ? word.charAt(0).toUpperCase() + word.slice(1) : word.toUpperCase() || "-";
}
