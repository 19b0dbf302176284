import type { UpdateInfo } from "@/common/contract/auxiliaryServices";
import type { Calls } from "@/common/contract/calls";
import type { InvokeClient } from "@/common/invoke";
import type { NotifyQuery } from "@/common/contract/notifyManager";
import type { FoundFiles } from "@/common/contract/searchFileListFetcher";
import { invokeLocalThenRemote, pass, pick, type OnAnswer } from "@/renderer/platform/api/reach";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";
import { moniter } from "@/renderer/platform/moniter";

type SearchMethod = Extract<keyof Calls, `SearchFileListFetcher.${string}`>;
type Report = Extract<keyof Calls, `ReportManager.${string}`>;
type StoreOperation = keyof Calls extends infer M ? (M extends `LettrioLevelDB.${infer Name}` ? Name : never) : never;

const logger = new Logger("api/services");

/** What has no area of its own: searches, the company's directory, links, reports and the smaller windows' services. */
export function createServiceMembers(invoke: InvokeClient, getGlobal: GetGlobal) {
  /** A newer search ends an older one, but for those that ask twice. */
  const search =
    <M extends SearchMethod>(method: M) =>
    (
      query: Parameters<Calls[M]>[0] & { readonly updateLocalDbFirst?: boolean },
      onAnswer: OnAnswer<FoundFiles> = () => {},
    ): Promise<FoundFiles | undefined> => {
      type Ask = (method: SearchMethod, query: object, isLocal?: boolean) => Promise<FoundFiles | undefined>;
      if (!query.updateLocalDbFirst) return (invoke.invokeWillCancelPreviousSameMethod as Ask)(method, query);
      return invokeLocalThenRemote(method, (isLocal) => (invoke as Ask)(method, query, isLocal), onAnswer);
    };

  /** Nobody waits for a report, and none stops what it tells of. */
  const report =
    <M extends Report>(method: M) =>
    async (...args: Parameters<Calls[M]>): Promise<void> => {
      await invoke(method, ...args).catch(() => {}); // logged by the client
    };

  return {
    getsearchListByKey: search("SearchFileListFetcher.searchFilesByFilename"),
    getsearchListByCreatorVid: search("SearchFileListFetcher.searchFilesByCreateVid"),
    getSearchForRecentFileItem: search("SearchFileListFetcher.searchForRecentFileItemByText"),
    getSearchForRecentFileItemByCreatorVid: search("SearchFileListFetcher.searchForRecentFileItemByCreatorVid"),

    forceInitDownloadAddressBook: async (): Promise<void> => {
      await invoke("PartyManager.forceInitDownloadAddressBookV3");
      moniter.physical("afterDownloadAddressBook");
    },
    getDepartments: pick(invoke, "PartyManager.getDepartments", "departmentParentId"),
    getUsers: pick(invoke, "PartyManager.getUsers", "userPartyId"),
    getUsersMap: pick(invoke, "PartyManager.getUsersMap", "partyListMap"),
    searchUsersMap: pick(invoke, "PartyManager.searchUsersMap", "searchContent", "partyListMap"),
    getUsersCount: pick(invoke, "PartyManager.getUsersCount", "userPartyId"),
    getUsersCountAndUserInfoList: pick(invoke, "PartyManager.getUsersCountAndUserInfoList", "userPartyId", "options"),
    getUserDetail: pick(invoke, "PartyManager.getUserDetail", "userUin", "partyId"),
    getUserProfile: pick(invoke, "PartyManager.getUserProfile", "uin"),
    getPartyIdListByUin: pick(invoke, "PartyManager.getPartyIdListByUin", "uin"),
    getPartyDaulIdListByUin: pick(invoke, "PartyManager.getPartyDaulIdListByUin", "uin"),
    getPartyListByUin: pick(invoke, "PartyManager.getPartyListByUin", "uin"),
    getPartyIdMapByUinList: pick(invoke, "PartyManager.getPartyIdMapByUinList", "uinList"),
    searchDepartment: pick(invoke, "PartyManager.searchDepartment", "searchContent"),
    searchUserDepartmentByPartyId: pick(
      invoke,
      "PartyManager.searchUserDepartmentByPartyId",
      "partyId",
      "searchContent",
      "parentIdToPartyIdMap",
    ),
    updateUserInfo: pick(invoke, "PartyManager.updateUserInfo", "nodeList"),

    getShareUrlByFileId: pick(invoke, "ShareManager.getShareUrlByFileId", "fileId", "fileType", "shareCode"),
    getShareCodeByFileId: ({
      fileId,
      fileType,
    }: Pick<Parameters<Calls["ShareManager.getShareCodeAndUrl"]>[0], "fileId" | "fileType">) =>
      invoke("ShareManager.getShareUrlByFileId", fileId, fileType),
    getShareUrlsByFileIds: pick(invoke, "ShareManager.getShareUrlsByFileIds", "fileIds"),
    add2Drive: pick(invoke, "ShareManager.add2Drive", "shareCode", "docId", "spaceId", "fatherId"),
    changeAuth: pick(invoke, "ShareManager.changeAuth", "fileId", "auth"),
    getDownloadRecordList: pick(invoke, "ShareManager.getDownloadRecordList", "fileId"),

    oss: report("ReportManager.oss"),
    ossNoAuth: report("ReportManager.ossNoAuth"),
    moniter: report("ReportManager.moniter"),
    moniterNoAuth: report("ReportManager.moniterNoAuth"),
    reportAdminLog: pick(invoke, "ReportAdminLogManager.reportAdminLog", "logType", "vid", "corpId", "fileId", "docId"),
    reportForward: pick(invoke, "ReportAdminLogManager.reportForward", "docId", "docTitle", "shareCode"),

    closeAdConfig: pass(invoke, "ConfigManager.closeAd"),
    checkoutForUpdate: pass(invoke, "autoUpdateManager.debounceCheckoutForUpdate"),
    getAutoUpdateInfo: async (product = "nimbra"): Promise<UpdateInfo> => {
      const { updateInfo, force } = (await invoke("autoUpdateManager.getAutoUpdateInfo", product)) ?? {};
      logger.info("getAutoUpdateInfo", updateInfo, force);
      return { updateInfo, force };
    },
    /** Nothing in the page can hold it back any more. */
    closeCurrentWindow: async (): Promise<void> => {
      window.onbeforeunload = null;
      await getGlobal("mainProcessModule").windowManager.closeWindow();
    },

    getNotifyCenterList: (query: NotifyQuery = {}) => invoke("NotifyManager.getList", query),
    getNotifyCenterRedPoint: (query: { readonly read_id?: string } = {}) => invoke("NotifyManager.getRedPoint", query),
    invokeNativeLevelDB: <Name extends StoreOperation>(
      operation: Name,
      ...request: Parameters<Calls[`LettrioLevelDB.${Name}`]>
    ) => invoke(`LettrioLevelDB.${operation}`, ...request),
    copyDoc: (docId: string, second = "") => invoke("DocManager.copyDoc", docId, second),
    blackboardLogin: pass(invoke, "BlackboardManager.login"),

    feedbackGetList: (query: Parameters<Calls["FeedbackManager.getList"]>[0] = {}) => invoke("FeedbackManager.getList", query),
    feedbackGetUnreadCount: (query: Parameters<Calls["FeedbackManager.getUnreadCount"]>[0] = {}) =>
      invoke("FeedbackManager.getUnreadCount", query),
    feedbackAddCase: pass(invoke, "FeedbackManager.addcase"),
    feedbackAdd: pass(invoke, "FeedbackManager.addFeedback"),
    feedbackList: pass(invoke, "FeedbackManager.getFeedbackList"),
    feedbackUpload: pass(invoke, "FeedbackManager.upload"),
    feedbackUploadLogFile: pass(invoke, "FeedbackManager.uploadLog"),
    feedbackUploadSubLog: pass(invoke, "FeedbackManager.uploadLog"),
    feedbackGetImage: pass(invoke, "FeedbackManager.getImage"),
    feedbackSendAjax: pass(invoke, "FeedbackManager.sendAjax"),
    feedbackUploadLog: pick(invoke, "LoggerUploaderServer.upload", "url", "reportLogDay", "isNeedReportDb"),
  };
}
