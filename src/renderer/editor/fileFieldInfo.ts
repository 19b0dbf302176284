/** A file, folder, document or link that stands in a text. */
export type FileFieldInfo = {
  readonly fileName: string;
  /** Of the drive, an online document, or an address. */
  readonly fileType: "Nimbra" | "Lettrio" | "Link";
  /** "folder", for documents "doc", "xls" or "form", else the name's. */
  readonly fileExt: string;
  readonly fileId: string;
  readonly spaceId: string;
  /** The folder that it lies in: without it only files at the top of a space are found. */
  readonly folderId?: string;
  readonly fileUrl: string;
};

export type FileKind = "Nimbra" | "Lettrio";
