import { computed, onMounted, onScopeDispose, shallowRef } from "vue";
import type { FileAuthSetting as Answer, SavedFileAuth } from "@/common/contract/fileAuthManager";
import type { RoleInfo } from "@/common/contract/rights";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { getErrorMsg } from "@/common/error/getErrorMsg";
import { DriveResult } from "@/common/wire/results";
import { RoleCodes, SpaceType } from "@/common/wire/spaces";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { AuthType, OperationCodes } from "@/renderer/items/DriveConstants";
import { formatFileAuthSetting, writeFileAuthSetting } from "@/renderer/permissions/fileAuth/FileAuthSetting";
import type { SettingChange } from "@/renderer/permissions/fileAuth/settingChanges";
import { useContacts } from "@/renderer/permissions/fileAuth/useContacts";
import { useFileAuthReports } from "@/renderer/permissions/fileAuth/useFileAuthReports";
import { useTeamWording } from "@/renderer/permissions/useTeamWording";
import { Logger } from "@/renderer/platform/Logger";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";

/** Whose rights are shown: a file or folder by its id, an online document by its own. */
export type FileAuthObject = {
  readonly docId: string;
  readonly fileId: string;
  readonly fileInfo: Pick<UIFileItem, "name"> & Partial<Pick<UIFileItem, "shareAuth" | "roleInfo">>;
  readonly spaceInfo?: SpaceItem;
  /** Also of a folder. */
  readonly isNormalFile: boolean;
  readonly isDir: boolean;
  readonly from: "spaceFileList" | "lettrioFileList" | "lettrioDeatail" | "preview";
};

type Saved = SavedFileAuth["body"];
type Doing = {
  readonly change: SettingChange;
  readonly action?: "addMember" | "restoreParentInherit";
  readonly onSaved?: (saved: Saved) => void;
  /** The member has been told why. */
  readonly onFailed?: () => void;
};

/** What the member does within this time, in milliseconds, is saved together. */
const quietMs = 1_000;
const spaceRoles: readonly number[] = [
  RoleCodes.kSpaceInternalMember,
  RoleCodes.kSpaceInternalParty,
  RoleCodes.kSpaceCircleOrGroup,
  RoleCodes.kSpaceExternalMember,
  RoleCodes.kSpaceTkMember,
  RoleCodes.kSpaceOwner,
];
const logger = new Logger("useFileAuthSetting");

/**
 * Who may open a file, folder or document. What the member does is kept as changes and laid over what the server says: a
 * save carries all rights as they were read, with those changes alone, and goes out only after they were read completely.
 */
export function useFileAuthSetting(object: FileAuthObject) {
  const adapter = usePreloadAdapter();
  const bus = useBus();
  const messages = useMessages();
  const of = { id: object.isNormalFile ? object.fileId : object.docId, isNormalFile: object.isNormalFile };

  const corp = shallowRef({ vid: "", corpId: "", isPersonalCorp: false });
  adapter
    .asyncGetCorpInfo()
    .then((info) => info && (corp.value = info))
    .catch((error: unknown) => logger.error("asyncGetCorpInfo err:", error))
    .finally(() => reportOpening());
  const { tValue } = useTeamWording(() => corp.value.isPersonalCorp);

  // ---- what is known

  const answer = shallowRef(firstPicture(object));
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  const failure = shallowRef(0);
  /** Sent and not yet answered, then those that wait. */
  const doings = shallowRef<readonly Doing[]>([]);
  const read = computed(() => formatFileAuthSetting(answer.value ?? { auth: 0, from_share_space: false }, object.isNormalFile));
  /** Nothing is written that has not been read. */
  const isEditable = computed(() => state.value === "ready" && answer.value?.share_auth !== undefined);
  const setting = computed(() => doings.value.reduce((changed, { change }) => change(changed), read.value));

  /** What nobody changes here. */
  const facts = computed(() => {
    const { auth = 0, from_share_space, share_auth = {}, role_info: roleInfo, space_info: space } = answer.value ?? {};
    const operatorAuth = auth || AuthType.kDownload;
    const { role, allow_operations: allowOperations = [OperationCodes.kOperation_ObjModifyMemberAuthOnlyAddedByOper] } =
      roleInfo ?? {};
    return {
      operatorAuth,
      isManager: operatorAuth === AuthType.kManage,
      operatorIsFromShareSpace: from_share_space ?? false,
      allowOperations,
      /** The member's right as one of the space; 0 for others. */
      authInSpace: role && spaceRoles.includes(role.type) ? role.auth : 0,
      spaceId: space?.space_id ?? "",
      spaceName: space?.name ?? "",
      isPersonalSpace: space?.type === SpaceType.spaceSelf,
      createCorpId: space?.create_corp_id ?? "",
      spaceManagerVid: String(space?.auth_list?.info.find((entry) => entry.auth === AuthType.kManage)?.id ?? ""),
      spaceSetting: space?.auth_list?.secure_setting,
      manageAllowDiffCorpAccess: share_auth.enable_corp_external_admin ?? false,
      manageAllowDiffCorpAccessDay: share_auth.external_expire_admin ?? 0,
      manageShowWaterMark: share_auth.show_water_mark_admin ?? false,
      manageShareExternalWhiteList: share_auth.in_share_external_white_list ?? false,
    };
  });

  const { report, newReport, reportOpening, reportTime } = useFileAuthReports(object, () => ({ ...corp.value, ...facts.value }));
  onMounted(() => reportTime("fileAuth_showPageTime"));

  const contacts = useContacts(
    object.docId,
    () => {
      const ids = (name: "vidList" | "partyList" | "roomList" | "applyTkList" | "applyInnerVidList" | "applyExternalVidList") =>
        read.value[name].map(({ id }) => id);
      const { authInSpace, spaceManagerVid } = facts.value;
      const others = [authInSpace ? corp.value.vid : "", spaceManagerVid].filter((id) => id !== "");
      return {
        vidList: [...new Set([...ids("vidList"), ...others])],
        partyList: ids("partyList"),
        roomList: ids("roomList"),
        applyTkList: ids("applyTkList"),
        applyInnerVidList: ids("applyInnerVidList"),
        applyExternalVidList: ids("applyExternalVidList"),
      };
    },
    (askedAt) => reportTime("fileAuth_fetchFromHalyxTime", askedAt),
  );

  // ---- reading

  let newestLoad = 0;
  /** What nobody has answered yet is laid over the new state; when that can't be had, it is given up. */
  async function fetchLastDataFromCGI(): Promise<void> {
    const thisLoad = ++newestLoad;
    state.value = "loading";
    try {
      const latest = await adapter.getFileAuthSetting(of);
      if (thisLoad !== newestLoad) return;
      if (!latest) throw new Error("no answer");
      reportTime("fileAuth_fetchDataFromCGITime");
      answer.value = latest;
      state.value = "ready";
      tellFileList();
      newReport("page_exposure/file_permission");
    } catch (error) {
      if (thisLoad !== newestLoad) return;
      logger.error("fetchLastDataFromCGI err:", error);
      doings.value = [];
      failure.value = codeOf(error);
      state.value = "failed";
    }
  }
  void fetchLastDataFromCGI();

  function tellFileList(): void {
    if (object.from !== "preview") bus.emit("file_reloadFilelist", object.fileId);
  }

  // ---- saving, one at a time

  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDue = false;
  let saving: Promise<void> | undefined;
  /** How many of them a save has taken along that is not answered yet. */
  let underWay = 0;

  function saveAuthSetting(): Promise<void> {
    clearTimeout(timer);
    isDue = true;
    return (saving ??= saveAll().finally(() => (saving = undefined)));
  }
  async function saveAll(): Promise<void> {
    while (isDue && doings.value.length > 0) {
      isDue = false;
      await saveOnce(doings.value);
    }
    isDue = false;
  }

  async function saveOnce(sent: readonly Doing[]): Promise<void> {
    const { value: changed } = setting;
    underWay = sent.length;
    const settle = (): void => {
      doings.value = doings.value.slice(sent.length);
      underWay = 0;
    };
    try {
      const text = writeFileAuthSetting(changed, contacts.contactOf);
      const saved = (await adapter.setFileAuth({ ...of, setting: text, lastMtime: changed.lastMtime }))?.body;
      if (!saved) throw new Error("no answer");
      settle();
      if (saved.share_auth && answer.value) answer.value = { ...answer.value, share_auth: saved.share_auth };
      else await fetchLastDataFromCGI();
      tellFileList();
      void followUp(sent, saved);
    } catch (error) {
      logger.error("saveAuthSetting err:", error);
      settle();
      tellFailure(error);
      for (const { onFailed } of sent) onFailed?.();
      await fetchLastDataFromCGI();
    }
  }

  async function followUp(sent: readonly Doing[], saved: Saved): Promise<void> {
    const told = sent.filter(({ action }) => action !== "restoreParentInherit");
    if (saved.notify_add_member === false && told.length > 0) {
      const notice = told.some(({ action }) => action === "addMember") ? tooManyAdded : tooManyChanged;
      await messages.alert({ ...notice, confirmButtonText: "我知道了" });
    }
    for (const { onSaved } of sent) onSaved?.(saved);
  }

  function tellFailure(error: unknown): void {
    const code = codeOf(error);
    const text = ownTexts.get(code) ?? getErrorMsg({ errCode: code, defaultDesc: "修改失败" });
    messages.toast({ type: "error", message: `${tValue(text)} ${code || ""}`.trim() });
  }

  /** Shows at once what the member does, and saves it. Nothing happens until the rights have been read. */
  function change(doing: Doing, when: "soon" | "now" = "soon"): void {
    if (!isEditable.value) return;
    doings.value = [...doings.value, doing];
    clearTimeout(timer);
    if (when === "now") void saveAuthSetting();
    else timer = setTimeout(() => void saveAuthSetting(), quietMs);
  }

  /** Nobody waits for the quiet time any more. */
  const leave = (): void => void (doings.value.length > 0 && saveAuthSetting());
  /** Nor for the answer to a save that is under way. */
  function end(): void {
    if (!saving) return leave();
    const { value: changed } = setting;
    if (doings.value.length === underWay) return;
    const text = writeFileAuthSetting(changed, contacts.contactOf);
    adapter.setFileAuth({ ...of, setting: text, lastMtime: changed.lastMtime, follows: true }).catch(() => {}); // nobody is left to tell
  }
  window.addEventListener("beforeunload", leave);
  window.addEventListener("pagehide", end);
  onScopeDispose(() => {
    window.removeEventListener("beforeunload", leave);
    window.removeEventListener("pagehide", end);
    leave();
  });

  return {
    object,
    corp,
    tValue,
    answer,
    state,
    failure,
    setting,
    facts,
    contacts,
    /** The server's word; not what waits to be saved. */
    read,
    isEditable,
    fetchLastDataFromCGI,
    debounceSaveAuthSetting: (...changes: readonly SettingChange[]): void => {
      for (const one of changes) change({ change: one });
    },
    changeNow: (doing: Doing): void => change(doing, "now"),
    report,
    newReport,
  };
}

export type FileAuthControl = ReturnType<typeof useFileAuthSetting>;

const codeOf = (error: unknown): number => (error as { readonly code?: number } | undefined)?.code ?? 0;

const ownTexts: ReadonlyMap<number, string> = new Map([
  [DriveResult.notAllowed, "无权限操作"],
  [DriveResult.memberListChanged, "修改失败，成员列表已发生变更"],
]);
const tooManyAdded = {
  title: "添加成员",
  message: "本次添加人数过多，为减少打扰，将不会向被添加者发送消息通知",
};
const tooManyChanged = {
  title: "修改权限",
  message: "本次修改人数过多，为减少打扰，将不会向被修改者发送消息通知",
};

/** From an earlier opening. What lists of files bring of rights names no people: it would show that there are none. */
function firstPicture({ fileInfo, spaceInfo }: FileAuthObject): Answer | undefined {
  const { shareAuth, roleInfo } = fileInfo;
  if (!shareAuth?.extra_auth_list || !shareAuth.father_auth_info?.co_auth_list) return undefined;
  const role = roleInfo?.role ? (roleInfo as RoleInfo) : undefined;
  return {
    auth: role?.role.auth ?? AuthType.kDownload,
    from_share_space: false,
    share_auth: shareAuth,
    role_info: role,
    ...(spaceInfo?.id && {
      space_info: {
        space_id: spaceInfo.id,
        name: spaceInfo.name,
        type: spaceInfo.type,
        create_corp_id: spaceInfo.createCorpId,
        auth_list: spaceInfo.secureSetting && {
          info: spaceInfo.authList,
          quit_vid: spaceInfo.quitList,
          version: spaceInfo.authListVersion ?? 0,
          secure_setting: spaceInfo.secureSetting,
        },
      },
    }),
  };
}
