import type { TreeMember } from "@/common/contract/partyManager";
import type { InvokeClient } from "@/common/invoke";
import type { StandAlone } from "@/common/standAlone";
import { pictureAddress } from "@/renderer/platform/pictureAddress";
import { isVersionFrom } from "@/renderer/platform/api/isVersionFrom";
import type { AppIPC } from "@/renderer/platform/AppIPC";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";
import type { Logic } from "@/renderer/platform/Logic";

/** A member, or a department, which has no `userId`. */
export type DirectoryEntry = Partial<TreeMember> & {
  readonly name: string;
  readonly departmentId?: string;
  readonly shortName?: string;
  readonly corpName?: string;
  readonly userType?: number;
};

/** `type` 1: members; 2: departments. */
type DirectoryQuery = {
  readonly type: 1 | 2;
  readonly list: readonly string[];
  readonly groupList?: ReadonlyArray<Readonly<Record<"id" | "groupId" | "groupPartyId", string>>>;
};

type Person = { readonly vid: string; readonly name: string; readonly imageUrl: string };

type Road = {
  readonly invoke: InvokeClient;
  readonly AppIPC: AppIPC;
  readonly getGlobal: GetGlobal;
  readonly Logic: Logic;
  readonly standAlone: StandAlone;
};

/** In milliseconds: pages don't wait longer for names and counts. */
const patience = { timeout: 2_000 };

const logger = new Logger("api/halyx");

/** What Halyx knows of colleagues and of itself. */
export function createHalyxMembers({ invoke, AppIPC, getGlobal, Logic, standAlone }: Road) {
  const shell = () => getGlobal("mainProcessModule");

  async function askEntries({ type, list, groupList }: DirectoryQuery): Promise<readonly DirectoryEntry[]> {
    const fields = { type, list, ...(groupList && { groupList }) };
    const name = "halyx/getPartyListOrUserListForNimbra";
    return (await AppIPC.request<{ result?: DirectoryEntry[] }>(name, fields, patience)).result ?? [];
  }

  /** With pictures that this machine can reach. */
  async function withPictures<Entry extends { readonly iconurl?: string }>(entries: readonly Entry[]): Promise<readonly Entry[]> {
    if (entries.length === 0) return entries;
    const driveServer = (await invoke("RestManager.getAdminServerConfigBashUrl").catch(() => "")) ?? ""; // logged there
    return entries.map((entry) => (entry.iconurl ? { ...entry, iconurl: pictureAddress(entry.iconurl, driveServer) } : entry));
  }

  async function searchUsers({ searchContent }: { readonly searchContent: string }): Promise<readonly TreeMember[]> {
    const { persons = [] } = await AppIPC.request<{ persons?: Person[] }>("halyx/searchContacts", { keyword: searchContent });
    return withPictures(persons.map(({ vid, name, imageUrl }) => ({ userId: vid, name, iconurl: imageUrl, leaf: true })));
  }

  /** Nothing while it can't be told. */
  async function getHalyxVersion(): Promise<string | undefined> {
    if (await standAlone.checkIsStandalongLogin()) return undefined;
    try {
      const version = Logic.isWindows() ? await shell().ThirdPartyAppChecker.getHalyxVersion() : await askMacVersion();
      logger.info("getHalyxVersion version=", version);
      return version;
    } catch (error) {
      logger.error("getHalyxVersion error", error);
      return undefined;
    }
  }

  /** There the last number only counts builds. */
  async function askMacVersion(): Promise<string | undefined> {
    const answer = await AppIPC.request<{ version?: string }>("halyx/getHalyxVersion", { is_encrypted: 0 }, patience);
    return answer.version?.slice(0, Math.max(answer.version.lastIndexOf("."), 0));
  }

  const isGteHalyxVersion = async (wanted: string): Promise<boolean> => isVersionFrom(wanted, await getHalyxVersion());

  return {
    /** By name. Halyx is asked, without it the directory on this machine; a failure gives an empty list. */
    getMemberInfoList: async (query: DirectoryQuery): Promise<readonly DirectoryEntry[]> => {
      if (await standAlone.checkIsStandalongLogin()) {
        const { type, list: memberList } = query;
        return (await invoke("PartyManager.getMemberInfoList", { type, memberList })) ?? [];
      }
      try {
        const entries = await askEntries(query);
        if (entries.length === 0) return [];
        const [{ zh2pinyin }, known] = await Promise.all([import("@/renderer/utils/zh2pinyin"), withPictures(entries)]);
        return zh2pinyin.sort([...known], { sortField: "name" });
      } catch (error) {
        logger.error("getPartyListOrUserListForNimbra error", error);
        return [];
      }
    },
    getMemberInfoListByIPC: (query: DirectoryQuery): Promise<readonly DirectoryEntry[]> =>
      askEntries(query).catch((error: unknown) => {
        logger.error("getMemberInfoListByIPC error", error);
        return [];
      }),
    searchUsers,
    searchUserDepartment: searchUsers,
    getRecentContacts: () => AppIPC.request<{ persons?: readonly Person[] }>("halyx/getRecentContacts"),
    /** The member's card, beside the given point of the screen. */
    viewProfile: async (
      vid: string,
      { positionX = 0, positionY = 0 }: { readonly positionX?: number; readonly positionY?: number } = {},
      docId = "",
    ): Promise<void> => {
      AppIPC.request("halyx/viewProfile", { docId, vid, positionX, positionY, type: 2 }).catch(() => {}); // logged there
    },
    openWebAdmin: async (): Promise<void> => {
      await AppIPC.request("halyx/openWebAdmin");
    },

    isHalyxInstalled: () => shell().ThirdPartyAppChecker.isHalyxInstalled(),
    isSupportFowardToHalyx: async () => true,
    isSupportContactByHalyx: async () => true,
    getHalyxVersion,
    isGteHalyxVersion,
    isSelectContactSupportDisabledUserIds: () => isGteHalyxVersion("3.0.2"),
    getWindowsPlatformApi: async () => shell().windowsPlatformApi,
  };
}
