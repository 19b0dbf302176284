/*
 * Decides whether a member may do something by looking the action up in a table of levels. A
 * space's level comes from the store, and from the server only while the store has it as unknown;
 * the answer is then committed to the store. `mx_authList` and `mx_hasAuth` answer at once for the
 * space on view and ask nobody, whereas the asynchronous checks may wait for the server. New
 * documents are judged by rights fetched for the document itself, other files by their space.
 */
import { computed } from "vue";
import type { FileAuth } from "@/common/contract/fileAuthManager";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { AuthType } from "@/renderer/items/DriveConstants";
import { isCollectTableType, isDocType, isNewDocType, isOldDocType } from "@/renderer/items/entryTypes";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** What pages offer a member. */
export const mx_AUTHACTIONS = {
  OPEN: "open",
  DOWNLOAD: "download",
  DRAGSEND: "dragSend",
  STAR: "star",
  UPLOAD: "upload",
  COPY: "copy",
  MOVE: "move",
  SHARE: "share",
  RENAME: "rename",
  EDIT: "edit",
  DELETE: "delete",
  SYNC: "sync",
  UPLOADFOLDER: "uploadFolder",
  NEWFOLDER: "newFolder",
  SETTINGSYNCDISK: "setting:syncDisk",
  SETTINGSECURITY: "setting:security",
  SETTINGAUTH: "setting:auth",
  DISBANDSPACE: "disbandSpace",
  RENAMESPACE: "renameSpace",
  SWITCHSPACETOP: "switchSpaceTop",
  ADDMEMBER: "addMember",
  INVITEMEMBER: "inviteMember",
  OPENAUTOSYNC: "openAutoSync",
  EXITSPACE: "exitSpace",
  RESTORE: "restore",
  DELETECOMPLETELY: "deleteCompletely",
  FILEAUTHMANAGE: "fileAuthManage",
  EDITV2LETTRIO: "editV2Lettrio",
  PREVIEW: "preview",
  FILEHISTORY: "fileHistory",
  FILEINFO: "fileInfo",
  SHIELD: "shield",
} as const;
type AuthAction = (typeof mx_AUTHACTIONS)[keyof typeof mx_AUTHACTIONS];

const previewer: readonly AuthAction[] = [
  "dragSend",
  "share",
  "fileAuthManage",
  "fileHistory",
  "fileInfo",
  "preview",
  "exitSpace",
  "switchSpaceTop",
  "shield",
];
/**
 * A new entry in `mx_AUTHACTIONS` lands here by itself and so goes to managers and editors at
 * once, unless it is also listed in `managersOnly`.
 */
const all = Object.values(mx_AUTHACTIONS);
const managersOnly: readonly AuthAction[] = ["setting:syncDisk", "setting:security", "setting:auth", "disbandSpace"];

/**
 * Levels without a row, such as `kNoAuth`, allow nothing. For example, `disbandSpace` is filtered
 * out for `kEdit` while `delete` stays, and `kPreviewOnly` has `preview` but not `open`.
 */
const AuthActionTable: Readonly<Partial<Record<number, readonly AuthAction[]>>> = {
  [AuthType.kPreviewOnly]: previewer,
  [AuthType.kDownload]: [...previewer, "open", "download", "star"],
  [AuthType.kEdit]: all.filter((action) => !managersOnly.includes(action)),
  [AuthType.kManage]: all,
};

/** Without an id the space on view. */
type OfSpace = { readonly spaceId?: string };
type Checked = Pick<UIFileItem, "id" | "type" | "topId" | "doc_id">;

/**
 * Both an undefined level and one without a row end in false, so what isn't known is refused.
 */
const hasAction = (action: AuthAction, level: number | undefined): boolean =>
  (level !== undefined && AuthActionTable[level]?.includes(action)) ?? false;

/** What the member may do in a space, by the one level that they have there. */
export function useSpaceAuth() {
  const { Api } = usePlatform();
  const store = useStore();
  const mx_authList = computed(() => AuthActionTable[store.getters.folder_curSpace.operatorAuth ?? AuthType.kNoAuth]);

  /** Nothing for a space that is not in the list, and while the server doesn't tell. */
  async function mx_getOperatorAuth({ spaceId }: OfSpace = {}): Promise<number | undefined> {
    const { spaceList } = store.state.folder;
    const space: Partial<SpaceItem> | undefined =
      spaceId === undefined ? store.getters.folder_curSpace : spaceList.find(({ id }) => id === spaceId);
    // Only `kUnknowAuth` leads to a question; any other level, or none, is handed back as it
    // stands.
    if (!space?.id || space.operatorAuth !== AuthType.kUnknowAuth) return space?.operatorAuth;
    const operatorAuth = await Api.getOperatorAuthBySpaceId(space.id);
    // An undefined answer is not stored, so the level stays unknown and the next call asks again.
    if (operatorAuth !== undefined)
      store.commit("folder_updateSpaceList", {
        action: "updateSpaceAttr",
        params: { spaceId: space.id, attrs: { operatorAuth } },
      });
    return operatorAuth;
  }

  const mx_hasAuthToAction = async (action: AuthAction, space?: OfSpace): Promise<boolean> =>
    hasAction(action, await mx_getOperatorAuth(space));

  // New documents and collect tables are asked for by `doc_id`, all else by the item's own `id`,
  // and `isNormalFile` says which of the two was sent.
  const mx_getFileAuth = ({ id, type, doc_id }: Checked): Promise<FileAuth | undefined> =>
    Api.getFileAuth(
      isNewDocType(type) || isCollectTableType(type) ? { isNormalFile: false, id: doc_id } : { isNormalFile: true, id },
    );

  return {
    mx_AUTHACTIONS,
    mx_authList,
    mx_hasAuth: (action: AuthAction): boolean => mx_authList.value?.includes(action) ?? false,
    mx_hasAuthToActionByAuth: hasAction,
    mx_hasAuthToAction,
    mx_isManager: async (space?: OfSpace) => (await mx_getOperatorAuth(space)) === AuthType.kManage,
    mx_getOperatorAuth,
    mx_getFileAuth,
    /** Documents of the present kind have rights of their own, all else those of its space. */
    async mx_hasAuthToActionAccordingToFileAuth(action: AuthAction, file: Checked): Promise<boolean> {
      // Without a `topId` the space on view decides.
      if (!isNewDocType(file.type)) return mx_hasAuthToAction(action, file.topId ? { spaceId: file.topId } : undefined);
      const rights = await mx_getFileAuth(file);
      // This action and `share` go by flags of the document and not by its level: `kPreviewOnly`
      // has `share` in the table, yet it is refused here when `can_get_share_url` is false.
      if (action === "fileAuthManage") return rights?.can_modify_share_auth ?? false;
      if (action === "share") return rights?.can_get_share_url ?? false;
      return hasAction(action, rights?.auth);
    },
    isLettrio: ({ type }: Pick<UIFileItem, "type">): boolean => isDocType(type),
    isOldLettrio: ({ type }: Pick<UIFileItem, "type">): boolean => isOldDocType(type),
    isNewLettrio: ({ type }: Pick<UIFileItem, "type">): boolean => isNewDocType(type),
  };
}
