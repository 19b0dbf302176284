import type { ShownDocument } from "@/common/contract/documentWindows";
import type { MissionRecord } from "@/common/contract/missionManager";
import type { Language } from "@/common/contract/shellModules";
import type { AdvertFace } from "@/common/store/modules/advert";

type None = () => void;
type Missions = (missions: readonly MissionRecord[]) => void;

/** What a member sees change because a colleague, or the member elsewhere, has done something. */
export type Notice = {
  readonly notify_type: number | string;
  readonly corp_id: string;
  readonly room_id: string;
  readonly new_num: number;
  readonly silent: boolean;
  /** "1": this member has done it. */
  readonly self_op?: string;
  /** JSON text; its `type` says what has happened. */
  readonly msg_detail: string;
};

type NoticeDetail = Readonly<Record<string, unknown>>;
/** A row of a list, a step of a path, or a space alone. `action` says what is to happen there. */
type Jump = (place: { readonly topId: string }, action?: string) => void;
type Route = { readonly name: string; readonly query?: Readonly<Record<string, unknown>> };

/** What a link to a board names; all of it is text. */
export type BoardPlace = Readonly<Partial<Record<"type" | "blackboardId" | "postId" | "replyId", string>>>;
export type TasklistPlace = Readonly<
  Partial<Record<"type" | "blackId" | "listId" | "taskId" | "id" | "listid" | "taskid", string>>
>;

/** One of two files that came of an edit on both sides. */
export type ConflictFile = Readonly<
  Record<"file_id" | "store_id" | "father_id" | "space_id" | "name" | "update_vid" | "update_name", string>
>;

/**
 * What windows hear, by channel: from the shell, from the local service through "mainService.broadcast", and from one another.
 * Both ends name a channel by a key of this table, so that neither can misspell it or send something else.
 */
export type WindowMessages = {
  // ---- the program
  /** The local service has gone and is being started anew. */
  node_svr_restart: None;
  /** Once in a run: a sign-in is complete. */
  didLogin: (member: Readonly<Record<"vid" | "corpId" | "sid" | "uin" | "skey" | "nimbraUin", string>>) => void;
  /** The session has changed: read it anew. */
  cookieChanged: (cookies: Readonly<Record<string, unknown>>) => void;
  HalyxAppOnlineChange: (isOnline: boolean) => void;
  insufficientDiskSpace: None;
  updateTollan: None;

  // ---- the own window
  MSG_WINDOW_NIMBRA_SHOW: None;
  MSG_WINDOW_NIMBRA_FOCUS: None;
  MSG_WINDOW_NIMBRA_MAXIMIZE: None;
  MSG_WINDOW_NIMBRA_UNMAXIMIZE: None;
  MSG_WINDOW_NIMBRA_ENTERFULLSCREEN: None;
  MSG_WINDOW_NIMBRA_LEAVEFULLSCREEN: None;
  /** To the inner browser: the outside page that it shows. */
  MSG_WINDOW_BROWSER_LOAD_URL: (page: { readonly url: string; readonly urlOptions: { readonly userAgent?: string } }) => void;

  // ---- passed on from Halyx
  UpdateHalyxLangConfig: (language: Language) => void;
  halyx_completeComment: (record: object) => void;
  halyx_unreadCountChange: (record: object) => void;
  halyx_closeDiscussWindow: (record: object) => void;

  // ---- changes on the server
  receiveNoticeInfo: (spaceId: string, newCount: number, notice: Notice, isSilent: boolean) => void;
  receiveNotifyCenterNoticeInfo: (notice: Notice) => void;
  /** Of online documents. */
  receiveLettrioNoticeInfo: (notice: Notice) => void;
  docPathInDriveChange: (detail: NoticeDetail) => void;
  /** The pinned documents have changed. */
  refreshHomeTopFile: (detail: NoticeDetail) => void;
  receiveRecentNoticeInfo: (detail: NoticeDetail) => void;
  receiveAuthFlagChange: (detail: NoticeDetail) => void;
  changeDocDefaultPathHandler: (notice: Notice) => void;
  refreshSpaceListIncrement: (detail: NoticeDetail) => void;
  /** Notices flow again after a break: what is on view may be old. */
  nimbra_ws_connected: None;
  GETPARTY_SUCCESS: None;
  GETPARTY_ERROR: None;

  // ---- files
  /** The content of a file on view has changed. */
  "1": (file: unknown) => void;
  /** The member's list of recent files has changed. */
  RecentFileItemUpdate: (detail: unknown) => void;
  /** To the preview window, from the window that it was opened from. */
  MainOrDrive_NoticeTo_Preview: (notice: unknown) => void;
  /** The local path of a file that a program of the system has just been given. */
  MSG_FILE_OPEN: (path: string) => void;
  /** JSON text of the files being dragged or copied, or "". */
  nimbra_updateDragMoveFileInfos: (files: string) => void;
  /** Copied or moved into another space. */
  file_reloadFilelist: (fileId: string) => void;

  // ---- transfers
  MissionManagerAdd: Missions;
  MissionManagerDelete: Missions;
  /** They wait for their turn. */
  MissionManagerPend: Missions;
  MissionManagerStart: Missions;
  /** Paused. */
  MissionManagerStop: Missions;
  MissionManagerCancel: Missions;
  /** How far their content has been read before it is sent. */
  MissionManagerSigning: Missions;
  MissionManagerSyncing: Missions;
  /** The files are in their place. */
  MissionManagerComplete: Missions;
  MissionManagerError: Missions;
  /** An edit of the member's was kept beside a colleague's: the colleague's file, the member's, and the upload if there was one. */
  MissionManagerConflict: (other: ConflictFile, own: ConflictFile, mission?: MissionRecord) => void;

  // ---- what the main window is asked to do
  /** A command of a notice or message shown in another window, "AdUrlAdpter://…", with that window's face. */
  MSG_WINDOW_HANDLE_URL_ADPTER: (url: string, face: AdvertFace) => void;
  /** The settings are wanted. */
  MSG_MENU_SETTING: (isWanted: true) => void;
  jumpToSpaceOrFileFromHalyx: (place: Readonly<Record<"corpid" | "topId" | "id" | "folderid", string>>) => void;
  jumpToSpaceOrFileFromPreview: Jump;
  jumpToFilePosByOtherWindow: Jump;
  /** Its members are wanted. */
  jumpToSpaceFromFileAuthDialog: Jump;
  jumpToHomepage: None;
  jumpToNimbraHomepageFromOtherAccount: None;
  jumpToLettrioHomepageFromOtherAccount: None;
  showErrorMessageFromMainProcess: (title: string, message: string) => void;
  create_lettrio: None;
  open_lettrio_list_page: None;
  open_lettrio: (document: unknown) => void;
  /** The member has published the announcement of a space. */
  updateWhiteBoard: (published: { readonly curSpaceId: string; readonly isFromLeftBar: boolean }) => void;

  // ---- what other windows are asked to do
  /** To the sign-in window: the command that a link of the system has brought. */
  schema_change: (command: unknown) => void;
  /** To the blank window: the address to go to. */
  open_schema_url: (url: string) => void;
  /** To a document window: see `LETTRIO_TYPE`. */
  lettrio_docReady: (document: ShownDocument) => void;
  url_change: (change: { readonly url: string; readonly startTime: number }) => void;
  network_change: (isOnline: boolean) => void;
  lettrio_unlockScreen: None;
  /** Also into full screen and out of it. */
  lettrio_windowMax: (windowId: number) => void;
  lettrio_windowMin: (windowId: number) => void;
  /** To every window: a document's has the focus, or has lost it. */
  lettrio_windowFocus: (windowId: number) => void;
  lettrio_windowBlur: (windowId: number) => void;
  MSG_WINDOW_LETTRIO_SHOW: None;
  MSG_WINDOW_LETTRIO_ENTERFULLSCREEN: None;
  MSG_WINDOW_LETTRIO_LEAVEFULLSCREEN: None;
  /** To the main window of the documents: what to show. */
  redirectRouter: (route: Route) => void;
  showFormWindow: (route: Route) => void;

  // ---- boards
  /** A push of the board server: Base64 of a JSON document. */
  receiveBlackboardNoticeInfo: (push: { readonly "blackboard-message"?: string }) => void;
  /** The first answer on a new connection: what is on view may be old. */
  blackboard_ws_connected: None;
  blackboard_win_show: None;
  blackboard_win_focus: None;
  /** It is hidden, not gone. */
  blackboard_win_close: None;
  open_blackboard: (place: BoardPlace) => void;
  /** From Halyx's own entry; `newpost` "0" or "false": to what concerns the member. */
  open_blackboard_main: (entry?: { readonly from?: string; readonly newpost?: string }) => void;
  open_tasklist: (place: TasklistPlace) => void;
  /** To the window of a task list: which one, "<board>_<list>". */
  tasklist_win_ready: (list: { readonly id: string; readonly isFirstLaunch: boolean; readonly startTime: number }) => void;

  // ---- updates
  hotUpdate: (update: { readonly version: string; readonly updatePageUrl: string }) => void;
  autoUpdateMessage: (event: { readonly message: string; readonly data: unknown }) => void;
};

/** A channel with what it carries, for functions that pass any of them on. */
export type WindowMessage = {
  [Channel in keyof WindowMessages]: [channel: Channel, ...args: Parameters<WindowMessages[Channel]>];
}[keyof WindowMessages];
