/*
 * Builds the inline node for a file, folder or online document with the shared `inlineAtom`, which
 * supplies attributes, parsing and the outer element. Here stand only its fields, its look and its
 * plain text.
 */
import { inlineAtom } from "@/renderer/editor/shared/inlineAtom";
import { FileType } from "@/renderer/items/DriveConstants";
import { getDocIconClass, getFileClassOfExt } from "@/renderer/items/fileClasses";

const documentTypes: Readonly<Record<string, number>> = {
  doc: FileType.kEntryWordV2,
  xls: FileType.kEntryExcelV2,
  form: FileType.kEntryCollectTableV2,
};

/**
 * "Lettrio" documents go by the table above, and others by extension: "folder" with size 16 gives
 * `nb_file_folder16`, an extension without a class `nb_file_other16`.
 */
export const iconClassOf = ({ fileType, fileExt }: Readonly<Record<"fileType" | "fileExt", string>>, size: number): string =>
  fileType === "Lettrio"
    ? getDocIconClass(documentTypes[fileExt] ?? FileType.kEntryWordV2, size)
    : `nb_file nb_file_${fileExt === "folder" ? "folder" : getFileClassOfExt(fileExt) || "other"}${size}`;

/** A file, folder or document within a line. `uploadId` stands there while it goes up. */
export const fileField = inlineAtom({
  name: "fileField",
  fields: ["fileName", "fileType", "fileExt", "fileId", "spaceId", "folderId", "fileUrl", "uploadId"],
  draw: ({ fileName, ...info }) => [
    "span",
    { class: "nb_fileField", title: fileName },
    ["i", { class: iconClassOf(info, 16) }],
    fileName,
  ],
  // Gets the name as stored, whereas `draw` gets it after `markDirectionSigns`.
  text: ({ fileName }) => `[文件] ${fileName}`,
});
