/** What the drive server tells of its own accord. Numbers and paths are the server's. */

export const noticeSocketPath = "/cgi-bin/diskws/socket";

/** Requests that the server carries out for the member on the socket. */
export const SocketRequest = { hello: "/online/socket_check", keepAlive: "/online/socket_keep" } as const;

/** `cid` of a keep-alive's answer. */
export const keptAliveCid = "104";

/** `notify_type`: whom a notice is for. */
export const NotifyType = { drive: 0, notifyCenter: 20011 } as const;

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
  logsWanted: 19999,
  docDefaultPathChanged: 20003,
  recentFilesChanged: 20004,
  authFlagsChanged: 20005,
  spaceListChanged: 20008,
  spaceListIncrement: 20009,
} as const;
