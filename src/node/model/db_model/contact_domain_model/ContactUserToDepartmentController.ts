import { inChunks } from "@/common/utils/inChunks";
import { ContactController } from "@/node/model/db_model/contact_domain_model/ContactController";
import type { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";
import { ContactUserToDepartment } from "@/node/model/db_model/contact_domain_model/ContactUserToDepartment";
import { asText, type MemberPatch, type Received } from "@/node/model/db_model/contact_domain_model/patch";
import { isKept } from "@/node/model/db_model/contact_domain_model/searchPattern";
import { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";

/** What lists need of a member's place in a department. */
type Place = Pick<ContactUserToDepartment, "uin" | "partyid" | "partymember_order" | "disp_order">;
/** With what they show of the member. */
export type ListedMember = Place & Pick<ContactUser, "name" | "english_name" | "iconurl">;

export class ContactUserToDepartmentController extends ContactController<ContactUserToDepartment, MemberPatch> {
  constructor(connections: MapperConnectionHelper, uin: string) {
    super(ContactUserToDepartment, connections, uin);
  }

  fillValueFromMemoryModel(entity: ContactUserToDepartment, { member, seq, is_delete }: MemberPatch): ContactUserToDepartment {
    entity.seq = asText(seq);
    entity.is_delete = Boolean(is_delete);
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

  /** One entity a place, stored already or new, with what its last patch says; to be saved by the caller. */
  async loadOrCreateDBModelArrayFromVorlixPatchArray(
    patches: readonly MemberPatch[],
    corpId: string,
  ): Promise<ContactUserToDepartment[]> {
    const wanted = new Map(patches.map((patch) => [`${patch.member.vid}_${patch.member.partyid}`, patch]));
    // All places of the members: they are few, and a list of pairs would not use the index.
    const stored = await this.findByIds(
      "uin",
      corpId,
      patches.map(({ member }) => String(member.vid)),
    );
    const byPair = new Map(stored.map((entity) => [`${entity.uin}_${entity.partyid}`, entity]));
    return Array.from(wanted, ([pair, patch]) =>
      this.fillValueFromMemoryModel(byPair.get(pair) ?? new ContactUserToDepartment(), patch),
    );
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

  /** In the order of the departments. */
  getUserByPartyId(corpId: string, partyIds: readonly string[]): Promise<Place[]> {
    return this.readPlaces(placesText, corpId, partyIds);
  }

  /** As `getUserByPartyId`, for members whose shown name holds the text, in whatever case. */
  getMembersByPartyId(corpId: string, partyIds: readonly string[], text = ""): Promise<ListedMember[]> {
    return this.readPlaces(membersText, corpId, partyIds, text.toLowerCase());
  }

  /** A member of several of the departments counts once. */
  async getUserByPartyIdCount(corpId: string, partyIds: readonly string[]): Promise<number> {
    const [row] = await (await this.getConnection()).query(countText, [JSON.stringify(partyIds), corpId]);
    return Number(row?.["count"]);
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

  private async readPlaces<Row extends Place>(sql: string, corpId: string, partyIds: readonly string[], ...params: string[]) {
    const connection = await this.getConnection();
    const found: Row[] = [];
    for (const chunk of inChunks([...new Set(partyIds)], MapperConnectionHelper.sqliteChunkArrayLength))
      for (const row of await connection.query(sql, [JSON.stringify(chunk), corpId, ...params]))
        found.push(row as unknown as Row);
    return found;
  }
}

/** CROSS keeps the order: each department is looked up, instead of every member of the company. */
const fromPlaces =
  "FROM json_each(?) CROSS JOIN ContactUserToDepartment" +
  ` ON ContactUserToDepartment.corpid = ? AND partyid = json_each.value AND ${isKept}`;
const countText = `SELECT COUNT(DISTINCT uin) AS count ${fromPlaces}`;
const placesText = `SELECT uin, partyid, partymember_order, disp_order ${fromPlaces}`;
/** As `displayName` gives it. */
const shownName = "iif(english_name <> '', english_name || '(' || name || ')', name)";
const membersText =
  `SELECT uin, partyid, partymember_order, disp_order, name, english_name, iconurl ${fromPlaces}` +
  ` CROSS JOIN ContactUser USING (corpid, uin) WHERE instr(lowercase(${shownName}), ?)`;
