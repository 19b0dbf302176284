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
