// The call table: what pages and the shell may call of the local service. One line a file, the names are those that callers use.
export { loginAccount } from "@/common/contract/account";
export {
  ActiveHalyxManager,
  AdminManger,
  FormManager,
  TollanManager,
  MessageManager,
  ProxySettingManager,
} from "@/common/contract/accountServices";
export { autoUpdateManager, FeedbackManager } from "@/common/contract/auxiliaryServices";
export { BlackboardManager, WhiteBoardManager } from "@/common/contract/boardServices";
export { ConfigManager } from "@/common/contract/configManager";
export { CorpManager } from "@/common/contract/corpManager";
export { DocManager, LettrioLevelDB } from "@/common/contract/documentServices";
export { FileAuthManager } from "@/common/contract/fileAuthManager";
export { FileListFetcher, FileLocalManager } from "@/common/contract/fileListFetcher";
export { FileManager, MoveCompat } from "@/common/contract/fileManager";
export { FileOperationManager } from "@/common/contract/fileOperationManager";
export { FileOperator } from "@/common/contract/fileOperator";
export { LifeCycler } from "@/common/contract/lifeCycler";
export { LoginManager } from "@/common/contract/loginManager";
export { MissionManager } from "@/common/contract/missionManager";
export { NimbraPipeIpc } from "@/common/contract/nimbraPipeIpc";
export { RecentFileManager, StarFileListFetcher } from "@/common/contract/ownLists";
export { NotifyManager } from "@/common/contract/notifyManager";
export { PartyManager } from "@/common/contract/partyManager";
export { PerformanceDumper } from "@/common/contract/performanceDumper";
export { PreviewManager } from "@/common/contract/previewManager";
export { ReportManager, LoggerUploaderServer, ReportAdminLogManager } from "@/common/contract/reports";
export { RestManager } from "@/common/contract/restManager";
export { RoomManager } from "@/common/contract/roomManager";
export { SearchFileListFetcher } from "@/common/contract/searchFileListFetcher";
export { ShareManager } from "@/common/contract/shareManager";
export { ShortcutManager } from "@/common/contract/shortcutManager";
export { StatusManager } from "@/common/contract/statusManager";
export { TopFileManager } from "@/common/contract/topFileManager";
export { UserSettingManager } from "@/common/contract/userSettingManager";
export { windowManager } from "@/common/contract/windowManager";
