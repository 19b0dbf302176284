/*
 * Sends a manager's changes to the server and then brings the stored directory in line with the
 * reply. An edit runs inside edit, which logs it and passes failures on, while the request itself
 * goes through changeDepartments or changeMembers, which add the company and the acting member.
 * Both turn the reply's patch list into rows. The department path stores them at once; the member
 * path hands them back, because some callers have nodes to delete before or instead of storing.
 * The question about manager rights stands apart, as its failure becomes an answer.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { ManagerRole, MemberDepartment, MemberForm, MemberPlace, NewMemberPlace } from "@/common/contract/partyManager";
import { Logger } from "@/common/logsink";
import {
  Hxcorplogic_ArchNodeType as NodeType,
  Vorlix_MemberMgrFunc as MemberFunc,
  Vorlix_PartyMgrFunc as PartyFunc,
} from "@/common/wire/directory";
import type { MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { diskmng, Vorlix_CheckAuthReq, Vorlix_MemberMgrReq, Vorlix_PartyMgrReq } from "@/node/model/logic_model/diskmng";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import { Hxinnerbroker_HYAccount } from "@/node/model/logic_model/hxcorplogic";
import { sortPatches } from "@/node/service/party/sortPatches";
import type { StoredDirectory } from "@/node/service/party/StoredDirectory";

type Service = ServiceOf<"PartyManager">;

/** What a company's managers change in its directory. */
export class DirectoryEdits {
  private readonly log = new Logger("DirectoryEdits");

  constructor(
    private readonly directory: StoredDirectory,
    private readonly rest: RestClient,
  ) {}

  /**
   * A failed request is logged and answered with zeros, so whoever asks sees a member without
   * manager rights and gets no exception. The edits below do the opposite and rethrow.
   */
  async checkManagerAuth({ vid }: { readonly vid: string }): Promise<ManagerRole> {
    try {
      // The await matters: a bare return of the promise would let its rejection pass by the catch
      // below.
      return await diskmng.checkauth(this.rest, new Vorlix_CheckAuthReq({ vid, corp_id: this.directory.corpId }));
    } catch (error) {
      this.log.error("checkManagerAuth", error);
      return { is_manager: 0, is_diskcorp: 0 };
    }
  }

  // An edit goes to the server first. What the server makes of it shows at once, not only after the next sync.

  insertGroup({ party_name, parent_party_id }: Parameters<Service["insertGroup"]>[0]): Promise<MemberDepartment> {
    return this.edit("insertGroup", async () => {
      // The id comes from the reply, as the department has none before. The name given back is the
      // one asked for, not one read from the reply.
      const id = await this.changeDepartments({ func: PartyFunc.kAddParty, party_name, parent_party_id });
      return { departmentId: id, id, name: party_name };
    });
  }

  updateGroup({ party_name, partyid }: Parameters<Service["updateGroup"]>[0]): Promise<string> {
    return this.edit("updateGroup", async () => {
      const { departments, corpId } = this.directory;
      // The request names the parent as well, which the caller does not give, so it is read from
      // the store. A department that is not stored ends the edit before the server is asked.
      const [stored] = await departments.getDepartmentByPartyId(corpId, [partyid]);
      if (!stored) throw new Error(`the directory has no department ${partyid}`);
      const { parentid: parent_party_id } = stored;
      return this.changeDepartments({ func: PartyFunc.kUpdateParty, party_name, party_id: partyid, parent_party_id });
    });
  }

  /** Its members stay as they are until a sync says where they are now. */
  deleteGroup({ partyids }: Parameters<Service["deleteGroup"]>[0]): Promise<void> {
    return this.edit("deleteGroup", async () => {
      const directory = this.directory;
      // The rows go only after the server has agreed. If it refuses, this throws and the store
      // keeps the departments.
      await this.changeDepartments({ func: PartyFunc.kDelParty, party_ids: partyids });
      const type = NodeType.E_ARCH_NODE_DEPARTMENT;
      await directory.realDeleteNodeListFromDb(partyids.map((partyid) => ({ type, partyid })));
    });
  }

  insertUser(form: MemberForm): Promise<NewMemberPlace[]> {
    return this.edit("insertUser", async () => {
      const { name, partyids: party_ids } = form;
      // A new member has no id yet, so readForm is called without one and the account carries an
      // empty vid. The id used below is the one in the reply.
      const request = { func: MemberFunc.kAddMember, account: this.readForm(form), party_ids };
      const { directory, vid, members } = await this.changeMembers(request);
      await directory.store({ members });
      // One place for each department asked for: vid "7" with departments "2" and "3" gives the
      // ids "2_7" and "3_7".
      return party_ids.map((partyid) => ({ ...placeOf(vid, partyid), name, iconurl: iconOf(members) }));
    });
  }

  updateUser(form: Parameters<Service["updateUser"]>[0]): ReturnType<Service["updateUser"]> {
    return this.edit("updateUser", async () => {
      const { name, english_name, partyids: party_ids, updateUserId: vid, delPartyIdList = [] } = form;
      const request = { func: MemberFunc.kUpdateMember, account: this.readForm(form, vid), party_ids };
      const { directory, members } = await this.changeMembers(request);
      // Without a member in the reply the store stays untouched, deletions included. Otherwise the
      // deletions come first, so that what the reply says of a department which is also in
      // delPartyIdList is written last and stands.
      if (members.length > 0) {
        await directory.realDeleteNodeListFromDb(delPartyIdList.map((partyid) => memberNode(vid, partyid)));
        await directory.store({ members });
      }
      return party_ids.map((partyid) => ({ ...placeOf(vid, partyid), name, english_name, iconurl: iconOf(members) }));
    });
  }

  deleteUser({ vids, partyids: party_ids }: Parameters<Service["deleteUser"]>[0]): Promise<MemberPlace[]> {
    return this.edit("deleteUser", async () => {
      const { directory } = await this.changeMembers({ func: MemberFunc.kDelMember, vids, party_ids });
      // Every member is paired with every department: two vids and three departments give six
      // places, whether or not a member was in each of them. The same pairs are deleted from the
      // store and given back.
      const left = vids.flatMap((vid) => party_ids.map((partyid) => placeOf(vid, partyid)));
      await directory.realDeleteNodeListFromDb(left.map(({ userId, partyid }) => memberNode(userId, partyid)));
      return left;
    });
  }

  updateUserInfoAsAdminMember({ userId, party_ids }: { userId: string; party_ids: string }): Promise<MemberPatch[]> {
    return this.edit("updateUserInfoAsAdminMember", async () => {
      // Either a single id or a list works at run time: "12" becomes ["12"], and ["12", "13"]
      // stays as it is.
      const request = { func: MemberFunc.kGetMemberInfo, get_vid: userId, party_ids: [party_ids].flat() };
      const { directory, members } = await this.changeMembers(request);
      await directory.store({ members });
      return members;
    });
  }

  private async changeDepartments(change: Partial<Vorlix_PartyMgrReq>): Promise<string> {
    const directory = this.directory;
    // The company and the acting member come after the spread, so a change cannot replace them.
    const request = new Vorlix_PartyMgrReq({ ...change, corp_id: directory.corpId, vid: directory.vid });
    const { party_id, patch_list } = await diskmng.partymgr(this.rest, request);
    await directory.store({ departments: sortPatches(patch_list).departments });
    return party_id;
  }

  /** Answers what is to be stored, and where: somebody else may be signed in by now. */
  private async changeMembers(change: Partial<Vorlix_MemberMgrReq>) {
    const directory = this.directory;
    const request = new Vorlix_MemberMgrReq({ ...change, corp_id: directory.corpId, vid: directory.vid });
    const { vid, patch_list } = await diskmng.membermgr(this.rest, request);
    // The vid is the reply's, not the acting member's; insertUser needs it to learn whom it has
    // created. Nothing is stored here, so the caller has to do that.
    return { directory, vid, members: [...sortPatches(patch_list).members] };
  }

  private readForm(form: MemberForm, vid = ""): Hxinnerbroker_HYAccount {
    const { corpId: corpid, vid: uin } = this.directory;
    // Here uin is the member who acts and vid the one who is edited. The named fields follow the
    // spread and therefore win over fields of the same name in the form.
    return new Hxinnerbroker_HYAccount({ ...form, country_code: form.internation_code, corpid, uin, vid });
  }

  /**
   * Takes a function and not a promise, so the beginning is logged before any work starts, and
   * whatever the edit throws reaches the one catch.
   */
  private async edit<Result>(name: string, edit: () => Promise<Result>): Promise<Result> {
    this.log.info(`${name} begins`);
    try {
      const result = await edit();
      this.log.info(`${name} is done`, result);
      return result;
    } catch (error) {
      this.log.error(name, error);
      throw error;
    }
  }
}

/**
 * A member's node stands for one department they are in, which is why it needs both ids.
 */
const memberNode = (vid: string, partyid: string) => ({ type: NodeType.E_ARCH_NODE_USER, vid, partyid });
const placeOf = (userId: string, partyid: string): MemberPlace => ({ userId, id: `${partyid}_${userId}`, leaf: true, partyid });
/**
 * Takes the icon of the first patch. No patch, or an empty icon, gives undefined.
 */
const iconOf = (members: readonly MemberPatch[]): string | undefined => {
  const icon = members[0]?.member.icon_url;
  return icon ? String(icon) : undefined;
};
