/** What the drive server tells of its own accord. Numbers and paths are the server's. */

export const noticeSocketPath = "/cgi-bin/diskws/socket";

/** Requests that the server carries out for the member on the socket. */
export const SocketRequest = { hello: "/online/socket_check", keepAlive: "/online/socket_keep" } as const;

/** `cid` of a keep-alive's answer. */
export const keptAliveCid = "104";

/** `notify_type`: whom a notice is for. */
export const NotifyType = { drive: 0, documents: 2, notifyCenter: 20011 } as const;

/** `type` within `msg_detail`: what has happened. From 200 to 299 to files, below that to spaces. */
export const NoticeType = {
  spaceAdded: 101,
  spaceDisbanded: 102,
  spaceMembersAdded: 103,
  spaceRightsChanged: 104,
  spaceHandedOver: 105,
  spaceTakenAway: 106,
  spaceMemberLeft: 107,
  spaceRenamed: 108,
  spacePinned: 109,
  spaceUnpinned: 110,
  addressBookChanged: 111,
  /** Halyx has to be installed or renewed. */
  halyxNeeded: 112,
  signedOut: 113,
  announcementChanged: 114,
  fileUpdated: 201,
  fileRenamed: 202,
  fileMoved: 203,
  fileDeleted: 204,
  fileRestored: 205,
  fileUploaded: 222,
  fileCopied: 223,
  documentTemplatesChanged: 301,
  /** Until the program ends, documents are asked of the server alone. */
  offlineDocumentsOff: 3005,
  /** What was kept of documents for the time without a network has to go. */
  offlineDocumentsCleared: 3006,
  logsWanted: 19999,
  docDefaultPathChanged: 20003,
  recentFilesChanged: 20004,
  authFlagsChanged: 20005,
  /** The places of documents that the member has made, and of those that they have opened. */
  createdDocumentsChanged: 20006,
  openedDocumentsChanged: 20007,
  spaceListChanged: 20008,
  spaceListIncrement: 20009,
  pinsChanged: 20012,
} as const;
