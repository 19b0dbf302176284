/*
 * Keeps the list of the member's companies, with the settings of each, in the account's tables and
 * brings it up to date from the server. A fetched list is merged into the known rows inside one
 * transaction, which also settles the folder name of each company; answers are then built from
 * those rows. If the server can't be reached, the company list comes from the stored rows instead.
 * The single-column updates and the statistics go to the row of the company that is signed in to
 * at the time of the call.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { CorpList, CorpPermission } from "@/common/contract/corpManager";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import { Vorlix_FilehubFunc } from "@/common/wire/fileServices";
import type { InvokeShell } from "@/node/lib/invoke";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { CorpItem, type CorpItemLocalFields } from "@/node/model/db_model/user_domain_model/CorpItem";
import {
  disk,
  Vorlix_FilehubReq,
  Vorlix_GetCorpStatisticReq,
  type Vorlix_CorpInfo,
  type Vorlix_FilehubRsp,
  type Vorlix_HomeRsp,
} from "@/node/model/logic_model/disk";
import { fetchBrief } from "@/node/service/corp/fetchBrief";
import { readStatistic } from "@/node/service/corp/readStatistic";
import { chooseFolderName } from "@/node/service/disk/chooseFolderName";
import { tempFolderName } from "@/node/service/disk/DriveRoot";
import type { SignIn } from "@/node/service/login/SignIn";

/** Accounts and companies that have signed in on this machine. The stores' files are named by them. */
type Seen = { readonly key: string; readonly uin: string; readonly corpId: string; readonly vid: string };

type Needs = {
  readonly signIn: SignIn;
  readonly preference: Preference;
  readonly invokeShell: InvokeShell;
};

/** The companies in which the account is a member, and how it goes about them. What is known of them outlives the server. */
export class CorpManager implements Omit<ServiceOf<"CorpManager">, "getCorpListFromCGI"> {
  private readonly log = new Logger("node/service/CorpManager");
  private readonly corps: UserTables["corps"];
  /**
   * Goes up when a merge finds a folder with an outdated name and stays up through later merges,
   * until `setCorpNameChangeFlag` takes it down.
   */
  private isNameChanged = false;

  constructor(private readonly needs: Needs) {
    this.corps = needs.signIn.tables.corps;
  }

  /**
   * With `isLocal` the server isn't asked at all. Otherwise a failure while fetching or storing is
   * logged and the stored rows are the answer, so the caller can't tell from the result which of
   * the two it got.
   */
  async getCorpList(isLocal: boolean): Promise<CorpList> {
    if (!isLocal) {
      try {
        return this.describe(await this.fetchCorpList());
      } catch (error) {
        this.log.error("getCorpList network error:", error);
      }
    }
    return this.describe(await this.corps.getAll());
  }

  /** Writes the server's list into the account's store: with the companies that are new, without those that were left. */
  async saveAndUpdateCorpInfoList({ corp_list }: Pick<Vorlix_HomeRsp, "corp_list">): Promise<CorpItem[]> {
    const { corps } = this;
    const { corpId } = this.needs.signIn;
    const store = await corps.getSqliteHelper();
    // Reading the known rows, saving the merged ones and deleting the rest belong together: if one
    // step fails, the table keeps its former list.
    return await store.runInTransaction(async () => {
      // `mergeInto` adds to this map as it goes, so a company later in the list sees the folders
      // given to those before it.
      const known = new Map((await corps.getAll()).map((corp) => [corp.corpid, corp]));
      const rows = corp_list.map((corp) => this.mergeInto(known, corp));
      await corps.save(rows);
      // What is left in the map after this are the companies that the server no longer names.
      for (const { corpid } of rows) known.delete(corpid);
      // A list without the company that one is signed in to is not the whole one.
      if (rows.some(({ corpid }) => corpid === corpId)) await corps.deleteByCorpIds([...known.keys()]);
      return rows;
    });
  }

  /** Two companies of one name have two folders. A folder keeps its name until somebody renames it. */
  private mergeInto(known: Map<string, CorpItem>, { name, corpid, vid, logo, acct_type, is_personal_corp }: Vorlix_CorpInfo) {
    // A known row is reused so that its local columns, such as the focused room, survive; the
    // server's fields are laid over it.
    const row = known.get(corpid) ?? new CorpItem();
    // The row enters the map before the owners are gathered, and it is the same object that gets
    // its folder below. That is how the next company finds the name taken.
    known.set(corpid, Object.assign(row, { name, corpid, vid, logo, acct_type, is_personal_corp }));
    const owners = [...known.values()].map((corp) => ({ id: corp.corpid, folder: corp.encodedCorpName }));
    // The temporary folder's name is listed as if it had an owner, so that no company is given it.
    // The other owners carry their ids, by which a company's own folder can be told from somebody
    // else's.
    const folder = chooseFolderName(name, corpid, [...owners, { id: "", folder: tempFolderName }]);
    // Fills the name of a new company only. A known one keeps its folder, because the directory on
    // the disk still has that name.
    row.encodedCorpName ||= folder;
    // Has to follow the filling, or each new company would raise the flag. With the folder "云岭_科技"
    // kept and "云岭集团" chosen, the two differ and the flag goes up.
    this.isNameChanged ||= row.encodedCorpName !== folder;
    return row;
  }

  /** Whether a company's folder still has an earlier name. Who renames it writes the new one into the company's row. */
  getCorpNameChangeFlag(): boolean {
    return this.isNameChanged;
  }

  /** It has been seen to. */
  setCorpNameChangeFlag(): void {
    this.isNameChanged = false;
  }

  async updateCorpPermissionInfo(corpId: string, permission?: CorpPermission): Promise<CorpItem> {
    const { corps } = this;
    // The caller gets a CorpItem even when the store has no row for the company.
    const corp = (await corps.getCorpByCorpId(corpId)) ?? new CorpItem();
    if (permission) {
      // A permission that is left out counts as false: `{ isAppOpen: true }` also switches the
      // other two off. Without any `permission` object nothing is written.
      const { isAppOpen = false, enableCreateRoom = false, hasAppPermit = false } = permission;
      const columns = { isAppOpen, enableCreateRoom, hasAppPermit };
      await corps.updateColumnsByCorpId(corpId, columns);
      Object.assign(corp, columns);
    }
    return corp;
  }

  async updateCorpLoginTime(corpId: string): Promise<CorpItem | undefined> {
    const { corps } = this;
    const corp = await corps.getCorpByCorpId(corpId);
    if (!corp) {
      this.log.warn(`fail to find corpitem ${corpId}`);
      return undefined;
    }
    corp.loginTime = Date.now();
    // Writes the one column instead of saving the whole row, so that other columns changed in the
    // meantime aren't put back to what was read above.
    await corps.updateColumnsByCorpId(corpId, { loginTime: corp.loginTime });
    return corp;
  }

  async setCorpIdIntoCookie(corpId: string): Promise<void> {
    await this.needs.invokeShell("mainService.setCookie", [{ corpId }], true);
  }

  /**
   * Without a row the two ways answer differently: the local one with an empty object, the one
   * over the server with undefined.
   */
  async getCorpSetting(isLocal: boolean): Promise<CorpItem | Record<string, never> | undefined> {
    const { corps } = this;
    const { rest, corpId, identity } = this.needs.signIn;
    if (isLocal) return (await corps.getCorpByCorpId(corpId)) ?? {};
    const reply = await disk.getcorpstatistic(rest, new Vorlix_GetCorpStatisticReq(identity));
    // Read after the server has answered, so the result includes what was written to the row
    // during the wait.
    const corp = await corps.getCorpByCorpId(corpId);
    if (!corp) return undefined;
    const columns = readStatistic(reply);
    await corps.updateColumnsByCorpId(corpId, columns);
    // The returned row is the stored one with the same columns laid over it that were just
    // written, which saves a second read.
    return Object.assign(corp, columns);
  }

  async getLocalCorpInfoByCorpId(): Promise<CorpItem | undefined> {
    return (await this.corps.getCorpByCorpId(this.needs.signIn.corpId)) ?? undefined;
  }

  /**
   * Each of these writes a single column, so two that run at once don't overwrite each other's
   * value.
   */
  updateRecentTabViewType = (recentTabViewType: string) => this.updateCurrent({ recentTabViewType });
  updateDocDefaultPath = (docDefaultPath: string) => this.updateCurrent({ docDefaultPath });
  updateExtendSpaceListStatus = (extendSpaceListStatus: boolean) => this.updateCurrent({ extendSpaceListStatus });
  updateCurFocusRoom = (focusRoomId: string) => this.updateCurrent({ focusRoomId });
  updateFilehubPathByLocal = (filehubPath: string) => this.updateCurrent({ filehubPath });

  /**
   * The server comes first. If it refuses, the error goes to the caller and the row still has the
   * old time.
   */
  async updateFilehubTime(seconds: number): Promise<void> {
    await this.askFilehub(Vorlix_FilehubFunc.kSetExpireTime, seconds);
    await this.updateCurrent({ filehubExpireTime: seconds });
  }

  getFilehubExpiredFile(seconds: number): Promise<Vorlix_FilehubRsp> {
    return this.askFilehub(Vorlix_FilehubFunc.kGetExpiringFiles, seconds);
  }

  /**
   * `func` decides what `expire_time` means: the new time to be set, or the span for which
   * expiring files are asked.
   */
  private askFilehub(func: number, expire_time: number): Promise<Vorlix_FilehubRsp> {
    const { rest, identity } = this.needs.signIn;
    return disk.filehub(rest, new Vorlix_FilehubReq({ func, ...identity, expire_time }));
  }

  /**
   * The company's id is read at the moment of the call, not when the manager is built.
   */
  private updateCurrent(columns: Partial<CorpItemLocalFields>): Promise<void> {
    return this.corps.updateColumnsByCorpId(this.needs.signIn.corpId, columns);
  }

  private describe(companies: readonly CorpItem[]): CorpList {
    const { signIn } = this.needs;
    return {
      targetUser: signIn.describeUser(),
      targetCorpList: companies.map((corpInfo) => ({ corpid: corpInfo.corpid, corpInfo })),
      currentCorpId: signIn.corpId,
    };
  }

  private async fetchCorpList(): Promise<CorpItem[]> {
    const { signIn, invokeShell } = this.needs;
    // Taken before the request, so the answer is noted under the ids with which it was asked for.
    const { rest, vid, corpId: corpid } = signIn;
    const reply = await fetchBrief(rest, { vid, corpid });
    const companies = await this.saveAndUpdateCorpInfoList(reply);
    // The rows are already stored at this point. A reply without an account leaves the profile and
    // the list of accounts seen as they are.
    if (reply.account) {
      const { uin, nickname, avatar, mobile } = reply.account;
      await this.rememberSeen({ key: `${uin}_${corpid}`, uin, corpId: corpid, vid });
      await signIn.updateProfile({ nickname, avatar, mobile });
    }
    // Not awaited, so the company list doesn't wait for the shell.
    if (DebugHost.getDebugConfigFlag()) void invokeShell("mainService.toggleTollan", []);
    return companies;
  }

  private async rememberSeen(seen: Seen): Promise<void> {
    const { preference } = this.needs;
    // An entry needs both ids, since its key is made of them; while either is empty nothing is
    // noted.
    if (seen.uin === "" || seen.corpId === "") return;
    const known = (await preference.get<Seen[]>("userInfoList")) ?? [];
    // The key joins account and company, so one account in two companies has two entries, and
    // signing in again adds none.
    if (!known.some(({ key }) => key === seen.key)) await preference.set("userInfoList", [...known, seen]);
  }
}
