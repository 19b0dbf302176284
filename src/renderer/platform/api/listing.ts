import type { FolderListing, FolderRows } from "@/common/contract/fileListFetcher";
import type { FileRow } from "@/common/contract/fileRow";
import type { InvokeClient } from "@/common/invoke";
import type { SORT_KEYS_KV, SortType } from "@/renderer/items/sortKeys";
import { invokeLocalThenRemote, pick, type OnAnswer } from "@/renderer/platform/api/reach";

type Folder = { readonly spaceId: string; readonly fatherId: string };
/** Without a `pageSize`, or with 0, the whole folder. */
type Page = { readonly offset?: number; readonly pageSize?: number };
/** By name, the first one first. */
type Order = { readonly sortType?: number; readonly ascOrDesc?: boolean };

/** An order that is worked out from what is stored. */
type StoredOrder = { readonly sortKey: keyof typeof SORT_KEYS_KV; readonly sortType?: SortType };

const methodNames = {
  FileName: "FileName",
  FileSize: "FileSize",
  ModifyTime: "ModifyTime",
  CreateTime: "CreateTime",
  CreaterName: "CreaterName",
  open_time: "OpenTime",
} as const;

const listing = "FileListFetcher.listFileInDirByOrderType";
const storedRowsOf = ({ spaceId, fatherId, offset, pageSize, sortType = 1, ascOrDesc = true }: Folder & Page & Order) =>
  [spaceId, fatherId, true, offset, pageSize, sortType, ascOrDesc] as const;

/** Nobody presses a button for longer to open a folder. */
const longestPressMs = 1000;

/** Folders, and the member's own lists of files. */
export function createListingMembers(invoke: InvokeClient) {
  const { invokeWillCancelPreviousSameMethod: invokeNewest } = invoke;
  let newestListing = 0;
  let expected: { readonly asked: string; readonly until: number; readonly rows: Promise<FolderListing | undefined> } | undefined;

  async function readStored(folder: Folder & Page & Order): Promise<FolderListing | undefined> {
    const asked = storedRowsOf(folder);
    const ahead = expected;
    expected = undefined;
    const isMeant = ahead?.asked === JSON.stringify(asked) && performance.now() < ahead.until;
    return (isMeant ? await ahead.rows : undefined) ?? invokeNewest(listing, ...asked);
  }

  return {
    /** Somebody is about to open it: its stored rows are asked for, to be there when `listFileInDirByOrderType` wants them. */
    expectFolder: async (folder: Folder & Page & Order): Promise<void> => {
      const asked = storedRowsOf(folder);
      const rows = invoke(listing, ...asked).catch(() => undefined); // then they are asked for again
      expected = { asked: JSON.stringify(asked), until: performance.now() + longestPressMs, rows };
    },

    /** Brings what is stored of a folder up to date; nobody waits for it. */
    updateFilesInDir: async ({
      spaceId,
      fatherId,
      isActiveFetchList = true,
    }: Folder & { readonly isActiveFetchList?: boolean }): Promise<void> => {
      const { invokeWithoutRemoteAwait: begin } = invoke;
      begin("FileListFetcher.listFilesInDir", "", spaceId, fatherId, false, true, 0, 0, isActiveFetchList).catch(() => {}); // logged by the client
    },

    /**
     * The folder on view as it is stored. A second answer comes when the store has what the server has, with the first row alone:
     * who wants the others reads them there. A newer call ends an older one, which answers nothing.
     */
    listFileInDirByOrderType: async (
      folder: Folder & Page & Order & { readonly isActiveFetchList?: boolean; readonly isOnlyLocal?: boolean },
      onAnswer: OnAnswer<FolderListing> = () => {},
    ): Promise<FolderListing | undefined> => {
      const { spaceId, fatherId, sortType = 1, ascOrDesc = true, isActiveFetchList = true, isOnlyLocal = false } = folder;
      if (!spaceId) return undefined;
      const thisListing = ++newestListing;
      const { invokeWillCancelPreviousSameMethodAndWithLongTimeout: invokeLong } = invoke;

      const stored = await readStored(folder);
      if (thisListing !== newestListing) return undefined; // going on would end the newer call
      await onAnswer(stored, true);
      if (isOnlyLocal || thisListing !== newestListing) return stored;
      const answer = await invokeLong(listing, spaceId, fatherId, false, 0, 1, sortType, ascOrDesc, false, isActiveFetchList);
      await onAnswer(answer);
      return answer;
    },

    listFileInDirByOrderTypeInLocalDB: async ({
      spaceId,
      fatherId,
      offset,
      pageSize,
      sortType = 1,
      ascOrDesc = true,
    }: Folder & Page & Order): Promise<FolderListing | undefined> => {
      const method = "FileListFetcher.listFileInDirByOrderTypeInLocalDB";
      return spaceId ? invokeNewest(method, spaceId, fatherId, offset, pageSize, sortType, ascOrDesc) : undefined;
    },

    /** What the preview window steps through. */
    listFileInDirByOrderTypeAndFilterTypeInLocalDB: async ({
      spaceId,
      fatherId,
      offset,
      pageSize,
      sortType = 1,
      ascOrDesc = true,
    }: Folder & Page & Order): Promise<FolderRows | undefined> => {
      const method = "FileListFetcher.listFileInDirByOrderTypeAndFilterType";
      return spaceId ? invokeNewest(method, spaceId, fatherId, offset, pageSize, sortType, ascOrDesc) : undefined;
    },

    listFileForPopUpSelection: async (
      {
        spaceId,
        fatherId,
        isLocal,
        offset,
        pageSize,
        sortType = 1,
        ascOrDesc = true,
      }: Folder & Page & Order & { readonly isLocal: boolean },
      onAnswer: OnAnswer<FolderListing> = () => {},
    ): Promise<FolderListing | undefined> => {
      if (!spaceId) return undefined;
      const method = "FileListFetcher.listFileForPopUpSelection";
      const answer = await invoke(method, spaceId, fatherId, isLocal, offset, pageSize, sortType, ascOrDesc);
      void onAnswer(answer, true);
      return answer;
    },

    listFileInDirByOrderTypeAfterFileChange: ({
      spaceId,
      fatherId,
      isLocal,
      sortType = 1,
      ascOrDesc = true,
      loadedSize,
      targetFileId = "",
      isActiveFetchList = true,
    }: Folder &
      Order & {
        readonly isLocal: boolean;
        readonly loadedSize?: number;
        readonly targetFileId?: string;
        readonly isActiveFetchList?: boolean;
      }): Promise<FolderRows | undefined> => {
      const method = "FileListFetcher.listFileInDirByOrderTypeAfterFileChange";
      return invoke(method, spaceId, fatherId, isLocal, sortType, ascOrDesc, loadedSize, targetFileId, isActiveFetchList);
    },

    listFileRemoteIdByParentIdAndCondition: async ({
      fatherId,
      sortType = 1,
      ascOrDesc = true,
    }: Pick<Folder, "fatherId"> & Order): Promise<readonly string[]> =>
      (await invokeNewest("FileListFetcher.listFileRemoteIdByParentIdAndCondition", fatherId, sortType, ascOrDesc)) ?? [],

    /** Later pages come from the store alone. */
    listFilesByParentId: async (
      { corpId, spaceId, id, offset = 0, pageSize = 0 }: Page & Readonly<Record<"corpId" | "spaceId" | "id", string>>,
      onAnswer: OnAnswer<FolderRows> = () => {},
    ): Promise<FolderRows | undefined> => {
      if (!spaceId) return undefined;
      const ask = (isLocal: boolean): Promise<FolderRows | undefined> =>
        invoke("FileListFetcher.listFilesInDir", corpId, spaceId, id, isLocal, false, offset, pageSize);
      if (offset === 0 || pageSize === 0) return invokeLocalThenRemote("FileListFetcher.listFilesInDir", ask, onAnswer);
      const stored = await ask(true);
      void onAnswer(stored, true);
      return stored;
    },

    checkFilesRemovedInDir: pick(invoke, "FileListFetcher.checkFilesRemovedInDir", "fileIds", "dirId"),

    sort: ({ parentId, sortKey, sortType }: StoredOrder & { readonly parentId: string }) =>
      invoke(`FileLocalManager.listFilesByParentIdOrderBy${methodNames[sortKey]}`, parentId, sortType !== "down"),

    getRecentFiles: async ({ corpId }: { readonly corpId: string }, onAnswer: OnAnswer<readonly FileRow[]>): Promise<void> => {
      const ask = (isLocal: boolean) => invoke("RecentFileManager.getRecentFiles", corpId, isLocal);
      await invokeLocalThenRemote("RecentFileManager.getRecentFiles", ask, onAnswer);
    },
    getRecentFilesByLocal: ({ corpId, from }: { readonly corpId: string; readonly from?: string }) =>
      invoke("RecentFileManager.getRecentFiles", corpId, true, from),
    getRecentFilesByNetWork: ({ corpId }: { readonly corpId: string }) =>
      invoke("RecentFileManager.getRecentFiles", corpId, false),

    getStartFileList: async ({ corpid }: { readonly corpid: string }, onAnswer: OnAnswer<readonly FileRow[]>): Promise<void> => {
      const ask = (isLocal: boolean) => invoke("StarFileListFetcher.listStarFiles", corpid, isLocal);
      await invokeLocalThenRemote("StarFileListFetcher.listStarFiles", ask, onAnswer);
    },
    getSortedStartFileList: ({ corpid, sortKey, sortType }: StoredOrder & { readonly corpid: string }) =>
      invoke(`StarFileListFetcher.getStartFileItemsOrderBy${methodNames[sortKey]}`, corpid, sortType !== "down"),
  };
}
