/*
 * Builds an object of subscribe functions, one for each channel it lists, through which page code
 * adds or removes a typed handler. The channel is bound when the object is built, and the bridge
 * is not touched until a page calls a member with "on" or "off". That call goes straight to the
 * bridge with the caller's own handler. No list of handlers is kept here, so a page must hold on
 * to the function it added in order to remove it later.
 */
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { WindowMessages } from "@/common/constants/windowMessages";
import type { BridgeListener, PageBridge } from "@/common/contract/pageBridge";

/**
 * A channel that is no key of WindowMessages does not compile, where a misspelt string would wait
 * for a message that never comes. A new message therefore needs its entry there before it can get
 * a member below.
 */
type Channel = keyof WindowMessages;

/** "on" adds the handler, "off" removes that same handler. */
export type Subscribe<Name extends Channel = Channel> = (
  mode: "on" | "off",
  handler: (event: object, ...args: Parameters<WindowMessages[Name]>) => void,
) => void;
/**
 * Taken from what the factory returns, so a member added below joins the type by itself. For
 * example, missionAdded has the type Subscribe<"MissionManagerAdd">, and its handler gets an event
 * object followed by the parameters declared under that key.
 */
export type EventsCenter = ReturnType<typeof createEventsCenter>;

/** What the shell tells pages, by name, so that no page spells a channel. */
export function createEventsCenter(bridge: PageBridge) {
  // Works in two steps: the first call fixes the channel and registers nothing, the second, made
  // by a page, reaches the bridge. Name is inferred from the literal, so channel("didLogin") gives
  // Subscribe<"didLogin">. Without the type parameter the members would share one wide type and
  // lose the arguments of their own message.
  const channel =
    <Name extends Channel>(name: Name): Subscribe<Name> =>
    (mode, handler) => {
      // The bridge takes one general listener type, hence the cast. Nothing checks the arguments
      // at run time, so the types hold as long as the sender keeps to WindowMessages. The handler
      // is passed on unwrapped: a wrapper made here would be a new function on each call, and
      // "off" could not point to the one that "on" added.
      if (mode === "on") bridge.on(name, handler as BridgeListener);
      else bridge.off(name, handler as BridgeListener);
    };
  // The keys are for pages and the strings are for the bridge, and they often differ:
  // missionTransformChanged listens on "MissionManagerSyncing". A key can be renamed together with
  // its users, but a string must stay equal to what the sender uses. The members of LETTRIO_TYPE
  // used here must keep literal types that are keys of WindowMessages, or their entries stop
  // compiling.
  return {
    // ---- transfers
    missionAdded: channel("MissionManagerAdd"),
    missionDelete: channel("MissionManagerDelete"),
    missionSigning: channel("MissionManagerSigning"),
    missionPend: channel("MissionManagerPend"),
    missionStart: channel("MissionManagerStart"),
    missionStop: channel("MissionManagerStop"),
    missionCancel: channel("MissionManagerCancel"),
    missionComplete: channel("MissionManagerComplete"),
    missionError: channel("MissionManagerError"),
    /** Bytes have moved. */
    missionTransformChanged: channel("MissionManagerSyncing"),
    missionConflict: channel("MissionManagerConflict"),

    // ---- files and notices
    fileChange: channel("1"),
    fileOpen: channel("MSG_FILE_OPEN"),
    recentFilesChanged: channel("RecentFileItemUpdate"),
    previewReceiveNotice: channel("MainOrDrive_NoticeTo_Preview"),
    receiveNotice: channel("receiveNoticeInfo"),
    /** Notices flow again after a break. */
    noticesConnected: channel("nimbra_ws_connected"),
    reloadFilelist: channel("file_reloadFilelist"),
    updateDragMoveFileInfos: channel("nimbra_updateDragMoveFileInfos"),
    lettrioNotice: channel("receiveLettrioNoticeInfo"),
    notifyCenterNotice: channel("receiveNotifyCenterNoticeInfo"),
    docPathInDriveChange: channel("docPathInDriveChange"),
    refreshHomeTopFile: channel("refreshHomeTopFile"),
    refreshSpaceListIncrement: channel("refreshSpaceListIncrement"),
    receiveRecentNoticeInfo: channel("receiveRecentNoticeInfo"),
    receiveAuthFlagChange: channel("receiveAuthFlagChange"),
    changeDocDefaultPathHandler: channel("changeDocDefaultPathHandler"),
    getPartySuccess: channel("GETPARTY_SUCCESS"),
    getPartyError: channel("GETPARTY_ERROR"),

    // ---- the program
    nodeSvrRestart: channel("node_svr_restart"),
    appDidLogin: channel("didLogin"),
    halyxLanguageChange: channel("UpdateHalyxLangConfig"),
    unreadCountChange: channel("halyx_unreadCountChange"),
    closeDiscussWindow: channel("halyx_closeDiscussWindow"),
    halyxAppOnlineChange: channel("HalyxAppOnlineChange"),
    hotUpdate: channel("hotUpdate"),
    autoUpdateMessage: channel("autoUpdateMessage"),
    showSetting: channel("MSG_MENU_SETTING"),
    updateTollan: channel("updateTollan"),

    // ---- commands that came by an address
    schemaCreateLettrio: channel("create_lettrio"),
    schemaOpenLettrioListPage: channel("open_lettrio_list_page"),
    schemaOpenLettrio: channel("open_lettrio"),
    schemaChange: channel("schema_change"),
    schemaOpen: channel("open_schema_url"),

    // ---- what the main window is asked to show
    jumpToSpaceOrFileFromHalyx: channel("jumpToSpaceOrFileFromHalyx"),
    jumpToSpaceOrFileFromPreview: channel("jumpToSpaceOrFileFromPreview"),
    jumpToFilePosByOtherWindow: channel("jumpToFilePosByOtherWindow"),
    jumpToSpaceFromFileAuthDialog: channel("jumpToSpaceFromFileAuthDialog"),
    jumpToHomepage: channel("jumpToHomepage"),
    jumpToNimbraHomepageFromOtherAccount: channel("jumpToNimbraHomepageFromOtherAccount"),
    jumpToLettrioHomepageFromOtherAccount: channel("jumpToLettrioHomepageFromOtherAccount"),
    showErrorMessageFromMainProcess: channel("showErrorMessageFromMainProcess"),
    insufficientDiskSpace: channel("insufficientDiskSpace"),
    updateWhiteBoard: channel("updateWhiteBoard"),

    // ---- boards
    blackboardPush: channel("receiveBlackboardNoticeInfo"),
    blackboardConnected: channel("blackboard_ws_connected"),
    blackboardWindowShow: channel("blackboard_win_show"),
    blackboardWindowFocus: channel("blackboard_win_focus"),
    blackboardWindowClose: channel("blackboard_win_close"),
    openBlackboard: channel("open_blackboard"),
    openBlackboardMain: channel("open_blackboard_main"),
    openTasklist: channel("open_tasklist"),
    tasklistReady: channel("tasklist_win_ready"),

    // ---- windows
    nimbraWindowShow: channel("MSG_WINDOW_NIMBRA_SHOW"),
    nimbraWindowFocus: channel("MSG_WINDOW_NIMBRA_FOCUS"),
    maximize: channel("MSG_WINDOW_NIMBRA_MAXIMIZE"),
    unmaximize: channel("MSG_WINDOW_NIMBRA_UNMAXIMIZE"),
    enterFullScreen: channel("MSG_WINDOW_NIMBRA_ENTERFULLSCREEN"),
    leaveFullScreen: channel("MSG_WINDOW_NIMBRA_LEAVEFULLSCREEN"),
    lettrioWindowShow: channel("MSG_WINDOW_LETTRIO_SHOW"),
    lettrioWindowEnterFullScreen: channel("MSG_WINDOW_LETTRIO_ENTERFULLSCREEN"),
    lettrioWindowLeaveFullScreen: channel("MSG_WINDOW_LETTRIO_LEAVEFULLSCREEN"),
    documentReady: channel(LETTRIO_TYPE.DOCREADY),
    documentUrlChange: channel(LETTRIO_TYPE.URL_CHANGE),
    documentNetworkChange: channel(LETTRIO_TYPE.NETWORK_CHANGE),
    screenUnlocked: channel(LETTRIO_TYPE.APP_UNLOCK_SCREEN),
    documentWindowMax: channel(LETTRIO_TYPE.WINDOW_MAX),
    documentWindowMin: channel(LETTRIO_TYPE.WINDOW_MIN),
    redirectRouter: channel("redirectRouter"),
    showFormWindow: channel("showFormWindow"),
    browserLoadUrl: channel("MSG_WINDOW_BROWSER_LOAD_URL"),
    windowUrlAdpter: channel("MSG_WINDOW_HANDLE_URL_ADPTER"),
  };
}
