/*
 * Answers what an entry is from its type number or its id alone, without the entry itself. The
 * wider document checks are built from four narrow ones, one for each pair of a document type and
 * its link, so a new type added to a narrow check reaches the wider ones too.
 */
import { FileType } from "@/renderer/items/DriveConstants";

const oneOf =
  (...types: readonly number[]) =>
  (type: number): boolean =>
    types.includes(type);

// What the number of a `FileType` stands for. Collection forms are no documents.
export const isDirType = oneOf(FileType.kEntryDir);
export const isFileType = oneOf(FileType.kEntryFile);
const isWordV1Type = oneOf(FileType.kEntryWordV1, FileType.kEntryLinkWordV1);
const isExcelV1Type = oneOf(FileType.kEntryExcelV1, FileType.kEntryLinkExcelV1);
const isWordV2Type = oneOf(FileType.kEntryWordV2, FileType.kEntryLinkWordV2);
const isExcelV2Type = oneOf(FileType.kEntryExcelV2, FileType.kEntryLinkExcelV2);
export const isWordDocType = (type: number): boolean => isWordV1Type(type) || isWordV2Type(type);
export const isExcelDocType = (type: number): boolean => isExcelV1Type(type) || isExcelV2Type(type);
export const isOldDocType = (type: number): boolean => isWordV1Type(type) || isExcelV1Type(type);
export const isNewDocType = (type: number): boolean => isWordV2Type(type) || isExcelV2Type(type);
export const isDocType = (type: number): boolean => isOldDocType(type) || isNewDocType(type);
/**
 * A link is also a document: these four types pass isDocType as well.
 */
export const isDocLinkType = oneOf(
  FileType.kEntryLinkWordV1,
  FileType.kEntryLinkExcelV1,
  FileType.kEntryLinkWordV2,
  FileType.kEntryLinkExcelV2,
);
export const isCollectTableType = oneOf(FileType.kEntryCollectTable, FileType.kEntryCollectTableV2);
/**
 * The V2 form passes this and isCollectTableType; the older form passes only the latter.
 */
export const isFormLinkType = oneOf(FileType.kEntryCollectTableV2);

// What an id alone tells. The id of a space has no "_".
export const isDocId = (id: string): boolean => /_l?[wec]/.test(id);
/**
 * A space counts as a folder: "8" and "8_d3" are true, "8_f3" is false.
 */
export const isDirId = (id: string): boolean => !id.includes("_") || id.includes("_d");
