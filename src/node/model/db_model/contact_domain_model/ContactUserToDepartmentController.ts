import { inChunks } from "@/common/utils/inChunks";
import { ContactController } from "@/node/model/db_model/contact_domain_model/ContactController";
import { ContactUserToDepartment } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartment";
import { asText, type MemberNode, type MemberPatch, type Received } from "@/node/model/db_model/contact_domain_model/patch";
import { isKept } from "@/node/model/db_model/contact_domain_model/searchPattern";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";

/** Pairs that one look-up takes. */
const mostPairs = 200;

export class ContactUserToDepartmentController extends ContactController<ContactUserToDepartment> {
  constructor(connections: MapperConnectionHelper, uin: string) {
    super(ContactUserToDepartment, connections, uin);
  }

  fillValueFromMemoryModel(
    entity: ContactUserToDepartment,
    member: MemberNode,
    seq: Received,
    isDelete: MemberPatch["is_delete"],
  ): ContactUserToDepartment {
    entity.seq = asText(seq);
    entity.is_delete = Boolean(isDelete);
    entity.corpid = asText(member.corpid);
    entity.uin = asText(member.vid);
    entity.partyid = asText(member.partyid);
    entity.partymember_order = asText(member.partymember_order);
    entity.disp_order = asText(member.disp_order);
    entity.job = asText(member.job);
    entity.position = asText(member.position);
    entity.fax = asText(member.fax);
    entity.secretary = asText(member.secretary);
    entity.seat = asText(member.seat);
    return entity;
  }

  /** Adds a row for every patch, for links that are known to have none. */
  fastSaveDBModelArrayFromVorlixPatchArray(patches: readonly MemberPatch[]): Promise<void> {
    return this.importPatches(patches, (chunk) => this.forceCreateDBModelArrayFromVorlixPatchArray(chunk));
  }

  forceCreateDBModelArrayFromVorlixPatchArray(patches: readonly MemberPatch[]): ContactUserToDepartment[] {
    return patches.map((patch) => this.fill(new ContactUserToDepartment(), patch));
  }

  /** One entity a patch, stored already or new; to be saved by the caller. */
  async loadOrCreateDBModelArrayFromVorlixPatchArray(
    patches: readonly MemberPatch[],
    corpId: string,
  ): Promise<ContactUserToDepartment[]> {
    const repository = await this.getRepository();
    const byPair = new Map<string, ContactUserToDepartment>();
    for (const chunk of inChunks(patches, mostPairs)) {
      const pairs = chunk.map(({ member }) => [String(member.vid), String(member.partyid)]);
      const condition = pairs.map(() => "(uin = ? AND partyid = ?)").join(" OR ");
      const stored = await repository.find({ where: { corpid: corpId }, condition, params: pairs.flat() });
      for (const entity of stored) byPair.set(`${entity.uin}_${entity.partyid}`, entity);
    }
    return patches.map((patch) => {
      const entity = byPair.get(`${patch.member.vid}_${patch.member.partyid}`) ?? new ContactUserToDepartment();
      return this.fill(entity, patch);
    });
  }

  fastDeleteByCorpIdAndUinAndPartyIdPairObjectList(
    corpId: string,
    pairs: ReadonlyArray<{ readonly uin: Received; readonly partyId: Received }>,
  ): Promise<void> {
    return this.deleteEach(
      "corpid = ? AND uin = ? AND partyid = ?",
      pairs.map(({ uin, partyId }) => [corpId, String(uin), String(partyId)]),
    );
  }

  /** 0: the member belongs to no department any more. */
  itemCountByUin(corpId: string, uin: string): Promise<number> {
    return this.count("COUNT(*)", "uin = ?", [corpId, uin]);
  }

  getUserByPartyId(corpId: string, partyIds: readonly string[]): Promise<ContactUserToDepartment[]> {
    return this.findByIds("partyid", corpId, partyIds, { condition: isKept });
  }

  /** A member of several of the departments counts once. */
  getUserByPartyIdCount(corpId: string, partyIds: readonly string[]): Promise<number> {
    const isListed = "partyid IN (SELECT value FROM json_each(?))";
    return this.count("COUNT(DISTINCT uin)", isListed, [corpId, JSON.stringify(partyIds)]);
  }

  async getUserGroupDetail(corpId: string, uin: string, partyId: string): Promise<ContactUserToDepartment[]> {
    return (await this.getRepository()).find({ where: { corpid: corpId, uin, partyid: partyId }, condition: isKept });
  }

  async getPartyIdListByUin(corpId: string, uin: string): Promise<string[]> {
    const links = await this.getUserByUinList(corpId, [uin]);
    return links.map(({ partyid }) => partyid);
  }

  /** The places of all listed members, in the order in which they were stored. */
  getUserByUinList(corpId: string, uins: readonly string[]): Promise<ContactUserToDepartment[]> {
    return this.findByIds("uin", corpId, uins, { condition: isKept, order: { id: "ASC" } });
  }

  private fill(entity: ContactUserToDepartment, { member, seq, is_delete }: MemberPatch): ContactUserToDepartment {
    return this.fillValueFromMemoryModel(entity, member, seq, is_delete);
  }

  private async count(what: string, condition: string, params: readonly string[]): Promise<number> {
    const sql = `SELECT ${what} AS count FROM ContactUserToDepartment WHERE corpid = ? AND ${condition} AND ${isKept}`;
    const [row] = await (await this.getConnection()).query(sql, params);
    return Number(row?.["count"]);
  }
}
