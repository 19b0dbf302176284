/** Files and folders: lists, changes, transfers. Names and numbers are the server's. */

export const Vorlix_NewFileMgrFunc = {
  kGetFileListWithSpace: 1,
  kGetFileListWithDir: 2,
  kGetFileInfo: 3,
  kFileDelete: 4,
  kFileDeletePermanently: 5,
  kFileRename: 6,
  kFileMove: 7,
  kFileCopy: 8,
  kFileStar: 9,
  kFileRestore: 10,
  kGetFileRestorePath: 11,
  kGetFileFullPath: 12,
  kGetDocPathList: 13,
  kGetFileRecord: 14,
  kGenSchemeCode: 15,
  kChangeHxStoreId: 16,
  kChangeHxFileCard: 17,
  kReportFileMarkNotSync: 18,
  kReportFileMarkSync: 19,
  kGetFileFullPathForDetail: 20,
} as const;

/**
 * These numbers are not those of `Vldiskfilecomm_EntryType`: a Word document is 2 here and 20
 * there, where 2 is a plain file. Both are bare number literals, so the compiler does not notice a
 * mix-up.
 */
export const Vorlix_FileCreateFunc = {
  kNewCreateDir: 1,
  kCreateWordV2: 2,
  kCreateExcelV2: 3,
  kNewCreateFile: 4,
  kNewUploadResult: 5,
} as const;

export const Vorlix_DownloadFunc = { kOldDownload: 1, kNewDownload: 2, kFileCheckVirus: 3 } as const;

/**
 * JSON is 2 here but 1 in the directory's `Vorlix_PartyReturnType`, so the two tables can't stand
 * in for each other.
 */
export const Vorlix_ReturnType = { kReturn302: 1, kReturnJson: 2 } as const;

/**
 * A link has the number of its target plus two: 2 and 4, 10 and 12, 21 and 23. Folders break the
 * pattern, since 3 is the recycle entry, and the collect tables have no link kind.
 */
export const Vldiskfilecomm_EntryType = {
  kEntryUnknow: 0,
  kEntryDir: 1,
  kEntryFile: 2,
  kEntryRecycle: 3,
  kEntryLinkFile: 4,
  kEntryWordV1: 10,
  kEntryExcelV1: 11,
  kEntryLinkWordV1: 12,
  kEntryLinkExcelV1: 13,
  kEntryWordV2: 20,
  kEntryExcelV2: 21,
  kEntryLinkWordV2: 22,
  kEntryLinkExcelV2: 23,
  kEntryCollectTable: 30,
  kEntryCollectTableV2: 31,
} as const;

export const Vldiskfilecomm_StoreType = { kStoreNormal: 0 } as const;

/**
 * Compare with `kObjectLive` itself: a test for truth would let deleted objects through as well,
 * as 2 is truthy too.
 */
export const Vldiskfilecomm_ObjectStatus = { kObjectUnknown: 0, kObjectLive: 1, kObjectDeleted: 2 } as const;

/** What a member did with a file. */
export const Vldiskfilecomm_OpType = {
  kOpUnknow: 0,
  kOpUpload: 1,
  kOpVisit: 2,
  kOpCopy: 3,
  kOpMove: 4,
  kOpLink: 5,
  kOpModifyAuth: 6,
  kOpRename: 7,
  kOpDelete: 8,
  kOpDownload: 9,
  kOpStar: 10,
  kOpShare: 11,
  kOpUpdate: 13,
  kOpOpen: 14,
  kOpUnstar: 15,
  kOpModifyShare: 16,
  kOpCreate: 17,
  kOpDeletePermanently: 18,
  kOpRestore: 19,
} as const;

/**
 * The normal kind is 0, so a test for truth can't tell it from a field that is absent.
 */
export const Vldiskfilecomm_SpecialFileType = { kNormalFile: 0 } as const;

export const Vorlix_GetFileLocationFunc = { kGetIpList: 1, kGetFileToken: 2 } as const;

export const Vorlix_ReportAddrFunc = { kReportAddr: 1, kReportDownloadFile: 2, kReportRemoveFile: 3 } as const;

export const Vorlix_ReportForwardType = { kForwardDocToHalyx: 1, kGenShareCodeFromDisk: 2 } as const;

/** `flag` of a virus check. */
export const VirusFlag = { clean: 0, suspect: 1, infected: 2 } as const;
