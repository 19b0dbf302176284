import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { Logger } from "@/common/logsink";
import { fieldMutations } from "@/common/store/fieldMutations";
import type { AccountState } from "@/common/store/modules/account";
import { defineModule } from "@/common/store/Store";
import { SpaceType } from "@/common/wire/spaces";

const focusAreas = ["leftBar", "fileList", "lettrio", "other"] as const;
const fileListStatuses = ["normal", "rename", "drag", "select"] as const;
const focusViews = ["normalSpace", "recent", "search"] as const;

/** What the main window shows, and the file that the preview shows beside it, apart for each kind of view. */
export type FocusView = {
  readonly type: (typeof focusViews)[number];
  readonly normalSpace: Readonly<Record<"curSpaceId" | "curSpaceSortType" | "previewParentId" | "previewFileId", string>>;
  readonly recent: { readonly previewFileId: string };
  readonly search: { readonly previewFileId: string; readonly preivewFocusColumn: string };
};

export type FolderState = {
  spaceList: readonly SpaceItem[];
  curSpaceId: string;
  copyFileIdList: readonly string[];
  copyFileList: readonly UIFileItem[];
  /** Where their copies lay on this machine: other programs are given them. */
  copiedPaths: readonly string[];
  cutFileIdList: readonly string[];
  cutFileList: readonly UIFileItem[];
  globalSearchKeyword: string;
  searchFolderId: string;
  searchRoomId: string;
  searchContactVid: string;
  /** What the keyboard acts on. */
  focusArea: (typeof focusAreas)[number];
  fileListStatus: (typeof fileListStatuses)[number];
  docDefaultPath: string;
  filehubPath: string;
  /** Seconds. */
  filehubExpireTime: number;
  spaceListSortStatus: boolean;
  spaceListDragStatus: boolean;
  lettrioTmlCreateSpaceInfo: object | null;
  lettrioTmlFocusTab: unknown;
  dragMoveFileInfoForLettrio: { readonly dragStartTime: number; readonly fileList: readonly UIFileItem[] };
  curFocusView: FocusView;
  fileListPosMap: Readonly<Record<string, number>>;
};

export const firstFocusView: FocusView = {
  type: "normalSpace",
  normalSpace: { curSpaceId: "", curSpaceSortType: "", previewParentId: "", previewFileId: "" },
  recent: { previewFileId: "" },
  search: { previewFileId: "", preivewFocusColumn: "global" },
};

const defaults = (): FolderState => ({
  spaceList: [],
  curSpaceId: "",
  copyFileIdList: [],
  copyFileList: [],
  copiedPaths: [],
  cutFileIdList: [],
  cutFileList: [],
  globalSearchKeyword: "",
  searchFolderId: "",
  searchRoomId: "",
  searchContactVid: "",
  focusArea: "leftBar",
  fileListStatus: "normal",
  docDefaultPath: "",
  filehubPath: "",
  filehubExpireTime: 15 * 86_400,
  spaceListSortStatus: false,
  spaceListDragStatus: false,
  lettrioTmlCreateSpaceInfo: null,
  lettrioTmlFocusTab: undefined,
  dragMoveFileInfoForLettrio: { dragStartTime: 0, fileList: [] },
  curFocusView: firstFocusView,
  fileListPosMap: {},
});
const { fields, reset } = fieldMutations(defaults);
const logger = new Logger("renderer/store/modules/folder");

type RootState = { readonly account: Readonly<AccountState> };

/** The company's space for all its members. */
const isTeamShareSpace = ({ id }: SpaceItem, { account }: RootState): boolean => id === `s.${account.corpItem.corpid}.t`;

type SpaceListChange =
  | { readonly action: "add"; readonly params: { readonly space: SpaceItem } }
  | { readonly action: "delete"; readonly params: { readonly spaceId: string } }
  | { readonly action: "updateSpaceAttr"; readonly params: { readonly spaceId: string; readonly attrs: Partial<SpaceItem> } }
  | { readonly action: "updateSpace"; readonly params: { readonly spaceId: string; readonly space: SpaceItem } };

/** The list after the change; the same one when nothing changes. */
function changeSpaceList(list: readonly SpaceItem[], { action, params }: SpaceListChange): readonly SpaceItem[] {
  if (action === "add") {
    const { space } = params;
    if (list.some(({ id }) => id === space.id)) {
      logger.error("folder_updateSpaceList duplicate space item => ", space.name, space.id);
      return list;
    }
    // A new space stands first in the normal group.
    return [...list.map((one) => (one.position === 0 ? one : { ...one, position: one.position + 1, topPosition: 0 })), space];
  }
  if (action === "delete") return list.filter(({ id }) => id !== params.spaceId);
  if (action === "updateSpaceAttr") return changeSpace(list, params.spaceId, params.attrs);
  const known = list.find(({ id }) => id === params.spaceId);
  if (known) {
    // Places hold within one list: once another space has gone, the record of a single one counts them anew.
    const { position, topPosition } = known;
    return changeSpace(list, params.spaceId, { ...params.space, position, topPosition });
  }
  logger.error("updateSpace err:", params.space);
  return list;
}

const changeSpace = (list: readonly SpaceItem[], spaceId: string, attrs: Partial<SpaceItem>): readonly SpaceItem[] =>
  list.map((space) => (space.id === spaceId ? { ...space, ...attrs } : space));

type FocusViewChanges = { readonly [View in keyof FocusView]?: Partial<FocusView[View]> };

const focusViewSteps = {
  setCurFocusViewType(view, { type = "normalSpace" }) {
    const known = focusViews.find((name) => name === type);
    return known ? { ...view, type: known } : view;
  },
  updateNormalSpaceAttr: (view, { normalSpace }) => ({ ...view, normalSpace: { ...view.normalSpace, ...normalSpace } }),
  updateRecentAttr: (view, { recent }) => ({ ...view, recent: { ...view.recent, ...recent } }),
  updateSearchAttr: (view, { search }) => ({ ...view, search: { ...view.search, ...search } }),
} as const satisfies Record<string, (view: FocusView, changes: FocusViewChanges) => FocusView>;
type FocusViewStep = keyof typeof focusViewSteps;

/** The spaces of the main window, what is on view there, and what its files are waiting for. Each page has its own. */
export const folder = defineModule({
  state: defaults,
  getters: {
    folder_curSpace: ({ spaceList, curSpaceId }): Partial<SpaceItem> => spaceList.find(({ id }) => id === curSpaceId) ?? {},
    folder_teamShareSpace: ({ spaceList }, root: RootState): Partial<SpaceItem> =>
      spaceList.find((space) => isTeamShareSpace(space, root)) ?? {},
    folder_spaceListWithoutPersonalSpace: ({ spaceList }, root: RootState): readonly SpaceItem[] =>
      spaceList.filter((space) => space.type === SpaceType.spaceNormal && !isTeamShareSpace(space, root)),
    folder_curFocusView: (state) => state.curFocusView,
    folder_focusArea: (state) => state.focusArea,
    folder_spaceListSortStatus: (state) => state.spaceListSortStatus,
    folder_spaceListDragStatus: (state) => state.spaceListDragStatus,
    folder_lettrioTmlCreateSpaceInfo: (state) => state.lettrioTmlCreateSpaceInfo,
    folder_lettrioTmlFocusTab: (state) => state.lettrioTmlFocusTab,
    folder_dragMoveFileInfoForLettrio: (state) => state.dragMoveFileInfoForLettrio,
  },
  mutations: {
    folder_setFolderMap: fields("fileListPosMap"),
    /** Areas that have no keys of their own leave it as it is. */
    folder_setFocusArea(state, { focusArea }: { focusArea: string }) {
      state.focusArea = focusAreas.find((area) => area === focusArea) ?? state.focusArea;
    },
    folder_getSpaceRedPoint(state, { redPointList }: { redPointList: ReadonlyArray<{ room_id: string; new_num: number }> }) {
      const counts = new Map(redPointList.map(({ room_id, new_num }) => [room_id, new_num]));
      state.spaceList = state.spaceList.map((space) =>
        counts.has(space.id) ? { ...space, redPointCount: counts.get(space.id) } : space,
      );
    },
    folder_updateRouteFromFile(state, { roomId, routeFromFile }: { roomId: string; routeFromFile: boolean }) {
      state.spaceList = state.spaceList.map((space) => ({ ...space, routeFromFile: space.id === roomId && routeFromFile }));
    },
    folder_updateRedPointByRoomId(state, { roomId, redPointCount }: { roomId: string; redPointCount: number }) {
      state.spaceList = changeSpace(state.spaceList, roomId, { redPointCount });
    },
    folder_setCopyFileList: fields("copyFileIdList", "copyFileList"),
    folder_setCopiedPaths: fields("copiedPaths"),
    folder_setCutFileList: fields("cutFileIdList", "cutFileList"),
    folder_setSpaceList: fields("spaceList"),
    folder_updateSpaceList(state, change: SpaceListChange) {
      state.spaceList = changeSpaceList(state.spaceList, change);
    },
    folder_setCurSpaceId: fields("curSpaceId"),
    folder_setDragMoveFileInfoForLettrio(state, { fileList = [] }: { fileList?: readonly UIFileItem[] }) {
      state.dragMoveFileInfoForLettrio = {
        fileList: JSON.parse(JSON.stringify(fileList)) as readonly UIFileItem[],
        dragStartTime: Date.now(),
      };
    },
    folder_updateGlobalSearchKeyword(
      state,
      {
        keyword = "",
        folderId = "",
        roomId = "",
        contactVid = "",
      }: Partial<Record<"keyword" | "folderId" | "roomId" | "contactVid", string>> = {},
    ) {
      state.globalSearchKeyword = keyword;
      state.searchFolderId = folderId;
      state.searchRoomId = roomId;
      state.searchContactVid = contactVid;
    },
    folder_updateFileListStatus(state, { status }: { status: string }) {
      state.fileListStatus = fileListStatuses.find((known) => known === status) ?? state.fileListStatus;
    },
    folder_updateDocDefaultPath(state, { path }: { path: string }) {
      state.docDefaultPath = path;
    },
    /** What is missing stays as it was. An empty path: no folder serves as hub any more. */
    folder_updateFileHubInfo(state, { path, time }: { path?: string; time?: number }) {
      if (path !== undefined) state.filehubPath = path;
      if (time !== undefined) state.filehubExpireTime = time;
    },
    /** What was copied or cut, and the view, stay. */
    folder_clear(state) {
      const { spaceList, copyFileIdList, curSpaceId, searchContactVid, globalSearchKeyword, focusArea } = defaults();
      Object.assign(state, { spaceList, copyFileIdList, curSpaceId, searchContactVid, globalSearchKeyword, focusArea });
    },
    account_clear: reset,
    folder_setSpaceListSortStatus(state, { status }: { status: boolean }) {
      state.spaceListSortStatus = status;
    },
    folder_setSpaceListDragStatus(state, { status }: { status: boolean }) {
      state.spaceListDragStatus = status;
    },
    folder_setLettrioTmlCreateSpaceInfo(state, { info }: { info: object | null }) {
      state.lettrioTmlCreateSpaceInfo = info;
    },
    folder_setLettrioTmlFocusTab(state, { tab }: { tab: unknown }) {
      state.lettrioTmlFocusTab = tab;
    },
    /** One step, or several in their order. */
    folder_updateCurFocusView(
      state,
      {
        action,
        params,
      }: { action: FocusViewStep | readonly FocusViewStep[]; params: Omit<FocusViewChanges, "type"> & { type?: string } },
    ) {
      const steps = typeof action === "string" ? [action] : action;
      state.curFocusView = steps.reduce(
        (view, step) => focusViewSteps[step](view, params as FocusViewChanges),
        state.curFocusView,
      );
    },
  },
});
