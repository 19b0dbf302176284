import { computed } from "vue";
import type { RoleInfo } from "@/common/contract/rights";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { AuthType } from "@/renderer/items/DriveConstants";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { formatSpace } from "@/renderer/items/formatSpace";
import { useStore } from "@/renderer/platform/useStore";

/** `isLocal`, the usual: what is known already; else the server's word. */
type From = { readonly isLocal?: boolean };
/** Without an id the space on view. */
type SpaceQuery = From & { readonly spaceId?: string };
type FileQuery = From & { readonly fileId: string };
type Identified = Pick<UIFileItem, "id">;
type Role = RoleInfo | Record<string, never>;

const logger = new Logger("src/renderer/components/auth/BaseAuthControlMixin");
/** Files on their way up have none yet, and nobody knows rights of theirs. */
const idsOf = (files: readonly Identified[]): readonly string[] => files.flatMap(({ id }) => id || []);
/** Of a longer selection so many are looked at: all of them would keep the member waiting for seconds. */
const mostExamined = 500;
const longestMs = 1_500;
const isFolderId = (id: string): boolean => /^.+_d.+$/i.test(id);
const allows = (operations: readonly number[] | undefined, operation: number): boolean =>
  operations?.includes(operation) ?? false;

/** What the member may do, by the operations that the server's role records name. What can't be read grants nothing. */
export function useFileAuth() {
  const { Api } = usePlatform();
  const store = useStore();
  const curSpaceAllowOperations = computed(() => store.getters.folder_curSpace.roleInfo?.allow_operations ?? []);

  async function getSpaceInfo(isLocal = true, spaceId = ""): Promise<Partial<SpaceItem>> {
    const { spaceList, curSpaceId } = store.state.folder;
    const wantedId = spaceId || curSpaceId;
    const known = spaceList.find(({ id }) => id === wantedId);
    try {
      const answer = isLocal ? undefined : await Api.updateRoomInfoByRoomId(wantedId);
      if (!answer) return known ?? {};
      const space = formatSpace(answer, known);
      store.commit("folder_updateSpaceList", { action: "updateSpace", params: { spaceId: wantedId, space } });
      return space;
    } catch (error) {
      logger.error("getSpaceInfo err:", error);
      return known ?? {};
    }
  }

  /** The store knows the rights of an item only after the server was asked for them once: what it lacks is asked for. */
  async function readRoles(fileIds: readonly string[], isLocal = true): Promise<ReadonlyMap<string, RoleInfo>> {
    const roles = new Map<string, RoleInfo>();
    const ask = async (ids: readonly string[], from: Required<From>): Promise<void> => {
      for (const { file_id, role_info_simple_json } of (await Api.getFileRoleInfo(ids, from)) ?? [])
        roles.set(file_id, role_info_simple_json);
    };
    if (isLocal && fileIds.length > 0) await ask(fileIds, { isLocal: true });
    const unknown = fileIds.filter((id) => !roles.has(id));
    if (unknown.length === 0) return roles;
    try {
      await ask(unknown, { isLocal: false });
    } catch (error) {
      logger.warn("the stored rights of files count", error);
      if (!isLocal) await ask(fileIds, { isLocal: true });
      if (roles.size === 0) throw error;
    }
    return roles;
  }

  /** By the files' ids. Files that are closed to the member are not in it. */
  const mxAuth_getFileOperatorMapRoleInfoByFileList = (
    files: readonly Identified[],
    { isLocal }: From = {},
  ): Promise<ReadonlyMap<string, RoleInfo>> =>
    readRoles(idsOf(files), isLocal).catch((error: unknown) => {
      logger.error("mxAuth_getFileOperatorRoleInfo err:", error);
      return new Map<string, RoleInfo>();
    });

  /** A manager may have given rights since they were stored: what is stored allows at once, but only the server refuses. */
  const mayAct = async ({ isLocal = true }: From, ask: (from: Required<From>) => Promise<boolean>): Promise<boolean> =>
    (isLocal && (await ask({ isLocal }))) || ask({ isLocal: false });

  const mxAuth_getFileOperatorRoleInfo = async ({ fileId, ...from }: FileQuery): Promise<Role> =>
    (await mxAuth_getFileOperatorMapRoleInfoByFileList([{ id: fileId }], from)).get(fileId) ?? {};

  const mxAuth_getFileOperatorAllowOperation = async (query: FileQuery): Promise<readonly number[]> =>
    (await mxAuth_getFileOperatorRoleInfo(query)).allow_operations ?? [];

  const mxAuth_getSpaceOperatorRoleInfo = async ({ isLocal, spaceId }: SpaceQuery = {}): Promise<Role> =>
    (await getSpaceInfo(isLocal, spaceId)).roleInfo ?? {};

  const mxAuth_getSpaceOperatorAllowOperation = async (query?: SpaceQuery): Promise<readonly number[]> =>
    (await mxAuth_getSpaceOperatorRoleInfo(query)).allow_operations ?? [];

  const mxAuth_getSpaceOperatorAuth = async (query?: SpaceQuery): Promise<number> =>
    (await mxAuth_getSpaceOperatorRoleInfo(query)).role?.auth ?? AuthType.kDefaultAuth;

  /** Of a folder, or of the space itself when the id is a space's. */
  const mxAuth_getDirectoryAllowOperation = async ({
    directoryId,
    isLocal,
  }: From & { readonly directoryId: string }): Promise<readonly number[]> =>
    isFolderId(directoryId)
      ? mxAuth_getFileOperatorAllowOperation({ fileId: directoryId, isLocal })
      : mxAuth_getSpaceOperatorAllowOperation({ spaceId: directoryId });

  return {
    curSpaceAllowOperations,
    getSpaceInfo,
    mxAuth_hasAuthToActionByAllowOperation: allows,
    mxAuth_curSpaceAuthToAction: (operation: number) => allows(curSpaceAllowOperations.value, operation),
    mxAuth_hasSpaceAuthToAction: async (operation: number, query?: SpaceQuery) =>
      allows(await mxAuth_getSpaceOperatorAllowOperation(query), operation),
    mxAuth_getSpaceOperatorAllowOperation,
    mxAuth_getSpaceOperatorRoleInfo,
    mxAuth_getSpaceOperatorAuth,
    mxAuth_isSpaceManager: async (query?: SpaceQuery) => (await mxAuth_getSpaceOperatorAuth(query)) === AuthType.kManage,

    mxAuth_getFileOperatorRoleInfo,
    mxAuth_getFileOperatorRoleInfoByFile: ({ id }: Identified, from?: From) =>
      mxAuth_getFileOperatorRoleInfo({ fileId: id, ...from }),
    mxAuth_getFileOperatorAllowOperation,
    mxAuth_hasFileAuthToAction: (operation: number, { fileId, ...from }: FileQuery) =>
      mayAct(from, async (by) => allows(await mxAuth_getFileOperatorAllowOperation({ fileId, ...by }), operation)),
    mxAuth_hasFileAuthToActionByFile: (operation: number, { id }: Identified, from: From = {}) =>
      mayAct(from, async (by) => allows(await mxAuth_getFileOperatorAllowOperation({ fileId: id, ...by }), operation)),
    mxAuth_getFileOperatorMapRoleInfoByFileList,
    /** A file whose rights are not known, or not soon enough for the caller, does not stand in the way: the server decides. */
    mxAuth_hasFileAuthToActionByFileList: async (
      operation: number,
      files: readonly Identified[],
      { patienceMs = longestMs, ...from }: From & { readonly patienceMs?: number } = {},
    ): Promise<boolean> => {
      const ids = idsOf(files.slice(0, mostExamined));
      try {
        const answer = mayAct(from, async ({ isLocal }) =>
          [...(await readRoles(ids, isLocal)).values()].every(({ allow_operations }) => allows(allow_operations, operation)),
        );
        return await Promise.race([answer, new Promise<boolean>((resolve) => setTimeout(resolve, patienceMs, true))]);
      } catch (error) {
        logger.error("mxAuth_hasFileAuthToActionByFileList err:", error);
        return false;
      }
    },

    mxAuth_getDirectoryAllowOperation,
    mxAuth_hasDirectoryAuthToAction: (
      operation: number,
      { directoryId: id, ...from }: From & { readonly directoryId: string },
    ): Promise<boolean> =>
      mayAct(from, async ({ isLocal }) => {
        const operations = isFolderId(id)
          ? await mxAuth_getFileOperatorAllowOperation({ fileId: id, isLocal })
          : await mxAuth_getSpaceOperatorAllowOperation({ spaceId: id, isLocal });
        return allows(operations, operation);
      }),
  };
}
