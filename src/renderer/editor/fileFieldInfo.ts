import type { UIFileItem } from "@/common/contract/uiFileItem";
import { isCollectTableType, isDirType, isExcelDocType, isFileType } from "@/renderer/items/entryTypes";
import { getFileExt } from "@/renderer/items/fileNames";

export type FileKind = "Nimbra" | "Lettrio";

/** A file or folder of the drive, or an online document, that stands in a text. */
export type FileFieldInfo = {
  readonly fileName: string;
  readonly fileType: FileKind;
  /** "folder", for documents "doc", "xls" or "form", else the name's. */
  readonly fileExt: string;
  readonly fileId: string;
  readonly spaceId: string;
  /** The folder that it lies in: without it only files at the top of a space are found. */
  readonly folderId?: string;
  readonly fileUrl: string;
};

export type DriveFile = Pick<UIFileItem, "id" | "name" | "type" | "topId"> &
  Partial<Pick<UIFileItem, "parentId" | "doc_id" | "doc_url">>;

/** `shareUrl` leads those to it who are not in its space. */
export function fileFieldInfoOf({ id, name, type, topId, parentId, ...file }: DriveFile, shareUrl = ""): FileFieldInfo {
  const place = { fileName: name, spaceId: topId, folderId: parentId ?? "" };
  if (isDirType(type)) return { ...place, fileType: "Nimbra", fileExt: "folder", fileId: id, fileUrl: shareUrl };
  if (isFileType(type)) return { ...place, fileType: "Nimbra", fileExt: getFileExt(name), fileId: id, fileUrl: shareUrl };
  const fileExt = isCollectTableType(type) ? "form" : isExcelDocType(type) ? "xls" : "doc";
  return { ...place, fileType: "Lettrio", fileExt, fileId: file.doc_id || id, fileUrl: file.doc_url || shareUrl };
}
