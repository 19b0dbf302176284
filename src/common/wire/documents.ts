/** Online documents, their templates and forms, and previews. Names and numbers are the server's. */

export const Vorlix_DocTplMgrFunc = { kOpenTplList: 1, kRecommendTplList: 2 } as const;

export const Vlformcomm_FormStatus = { kFormUnknown: 0 } as const;

export const Vlformcomm_FormQuestionStatus = { kFormQuestionUnknown: 0 } as const;

export const Vlformcomm_ReplyType = { kReplyUnknown: 0 } as const;

export const Vlformcomm_ExceptionQuestionType = { kEQuestionUnknow: 0 } as const;

/** Where a request comes from. */
export const Vorlix_FromType = { kWeb: 0, kPc: 1 } as const;

export const Vorlix_PreviewFunc = { kPreviewOutHtml: 1, kPreviewOutKey: 2 } as const;

export const Vorlix_ViewFileFunc = { kGetFileByKey: 1, kGetFileByPath: 2 } as const;

export const Vorlix_FileType = {
  kUnknown: 0,
  kWord: 1,
  kPPT: 2,
  kExcel: 3,
  kPDF: 4,
  kText: 5,
  kImage: 6,
  kAudio: 7,
  kVideo: 8,
  kArchive: 9,
} as const;

export const Vorlix_ConvertEngine = { kUnknowConvertEngine: 0, kOfficeEngine: 1, kCargonPreview: 2, kPdf2HtmlEx: 3 } as const;

export const Vorlix_ConvertInfo_ConvertStatus = { kConvertStart: 0, kConverting: 1, kConvertSuc: 2, kConvertFail: 3 } as const;
