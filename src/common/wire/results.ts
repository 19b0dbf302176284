/**
 * `head.ret` of refused requests that somebody acts on. What a member reads of a code stands in `errorMsgConfig.ts`, what transfers make
 * of it in `MissionErrorCode.ts`; that of a session which has run out stands beside the session.
 */
export const DriveResult = {
  /** A code can't be sent there. */
  wrongPhone: -5002,
  noSuchSpace: -9006,
  noSuchFile: -9007,
  /** The same of a transfer: its file or folder is gone. */
  nothingToTransfer: -9010,
  noExternalContacts: -9020,
  documentDeleted: -9042,
  bannedByAdministrator: -9048,
  memberListChanged: -9055,
  memberNotAddable: -9069,
  /** Something below the folder is out of the member's reach. */
  holdsForbidden: -9073,
  /** The page of a document is being made, or will be. */
  converting: -9200,
  waitingForConversion: -9204,
  /** Of a document that is to be shown as a page. */
  needsPassword: -9205,
  tooLargeToConvert: -9206,
  notAllowed: -28010,
  /** Its owner signs in with the mobile number. */
  mobileInUse: -8010,
  mobileTaken: -28020,
  emailTaken: -28021,
  accountTaken: -28022,
  wrongMobile: -28023,
  wrongPhoneCode: -28029,
  tooManyMembers: -28031,
  /** It belongs to another account. */
  phoneTaken: -28032,
  departmentNotKept: -28033,
  departmentNameTaken: -28035,
  phoneCodeExpired: -28036,
  phoneCodeTooOften: -28037,
} as const;
