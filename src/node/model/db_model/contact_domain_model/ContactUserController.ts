/*
 * Stores the members of companies, one row for each member, though patches name a member once for
 * each department. Imports add rows without looking at the table and rely on a set of member ids
 * to leave out repeats. Later changes go through loadOrCreateDBModelArrayFromVorlixPatchArray,
 * which fills the stored rows, and then through save. Searches share one condition, order and
 * limit.
 */
import type { Selection } from "@quorvane/mapper_sqlcipher_driver";
import { ContactController } from "@/node/model/db_model/contact_domain_model/ContactController";
import { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";
import { asText, type MemberNode, type MemberPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { searchPattern } from "@/node/model/db_model/contact_domain_model/searchPattern";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";

const order = { english_name: "ASC", name: "ASC" } as const;
const mostFound = 100;

/** Member ids are those inside the company, which the column `uin` holds. */
export class ContactUserController extends ContactController<ContactUser, MemberPatch> {
  constructor(connections: MapperConnectionHelper, uin: string) {
    super(ContactUser, connections, uin);
  }

  fillValueFromMemoryModel(entity: ContactUser, { member }: MemberPatch): ContactUser {
    entity.corpid = idText(member.corpid);
    entity.uin = idText(member.vid);
    entity.name = asText(member.name);
    entity.realname = asText(member.realname);
    entity.emailaddr = asText(member.email);
    entity.birthday = asText(member.birthday);
    entity.mobile = asText(member.mobile);
    entity.phone = asText(member.phone);
    entity.english_name = asText(member.english_name);
    // With || an empty card image gives way to the icon too; ?? would keep the empty one.
    entity.iconurl = asText(member.quorvane_info?.work_card_image || member.icon_url);
    entity.main_partyid = asText(member.main_partyid);
    entity.attr = asText(member.attr);
    entity.attr2 = asText(member.attr2);
    entity.acctid = asText(member.acctid);
    entity.gender = asText(member.gender);
    entity.address = asText(member.address);
    entity.pinyin = asText(member.pinyin);
    entity.internation_code = asText(member.internation_code);
    entity.gid = asText(member.gid);
    return entity;
  }

  /**
   * Adds a row for every member whose id is not in the set yet, and the id to the set. One set serves a whole run: a member
   * comes once for each department.
   */
  override fastSaveDBModelArrayFromVorlixPatchArray(
    patches: readonly MemberPatch[],
    memberIds = new Set<string>(),
  ): Promise<void> {
    // The ids enter the set just before their chunk is inserted. If that insert fails, they are
    // taken out again, or a second run with the same set would skip members that have no row.
    return this.importPatches(
      patches,
      (chunk) => this.forceCreateDBModelArrayFromVorlixPatchArray(chunk, memberIds),
      (users) => {
        for (const { uin } of users) memberIds.delete(String(uin));
      },
    );
  }

  override forceCreateDBModelArrayFromVorlixPatchArray(
    patches: readonly MemberPatch[],
    memberIds = new Set<string>(),
  ): ContactUser[] {
    return super.forceCreateDBModelArrayFromVorlixPatchArray(firstOfEach(patches, memberIds));
  }

  /** One entity a member, stored already or new, with what its first patch says; to be saved by the caller. */
  async loadOrCreateDBModelArrayFromVorlixPatchArray(patches: readonly MemberPatch[], corpId: string): Promise<ContactUser[]> {
    // The first patch wins here, unlike departments and places, where the last one does.
    const wanted = firstOfEach(patches, new Set());
    const stored = await this.getUserByUinList(
      corpId,
      wanted.map(({ member }) => String(member.vid)),
    );
    const byId = new Map(stored.map((entity) => [entity.uin, entity]));
    return wanted.map((patch) => this.fillValueFromMemoryModel(byId.get(String(patch.member.vid)) ?? new ContactUser(), patch));
  }

  fastDeleteByCorpIdAndUinList(corpId: string, uins: readonly string[]): Promise<void> {
    return this.deleteEach(
      "corpid = ? AND uin = ?",
      uins.map((uin) => [corpId, uin]),
    );
  }

  getUserByUinList(corpId: string, uins: readonly string[]): Promise<ContactUser[]> {
    return this.findByIds("uin", corpId, uins);
  }

  async getUserDetail(corpId: string, uin: string): Promise<ContactUser | undefined> {
    return (await this.getRepository()).findOne({ where: { corpid: corpId, uin }, order });
  }

  /** The first hundred by name. */
  async searchUser(corpId: string, key: string, isPartner = false): Promise<ContactUser[]> {
    // ContactUser has no is_delete column, so a member is found until the row itself is deleted,
    // whatever became of the places.
    return (await this.getRepository()).find({ where: { corpid: corpId }, ...matches(key, isPartner) });
  }

  /** Of each five hundred listed members the first hundred by name. */
  searchUserByUinList(corpId: string, key: string, uins: readonly string[], isPartner = false): Promise<ContactUser[]> {
    // Order and limit hold for one query: 1,200 different ids make three chunks, so up to 300
    // members come back, sorted within each chunk but not across them.
    return this.findByIds("uin", corpId, uins, matches(key, isPartner));
  }
}

/**
 * A missing or zero id stays undefined instead of becoming a text.
 */
const idText = (id: MemberNode["vid"]): string | undefined => (id ? String(id) : undefined);

function firstOfEach(patches: readonly MemberPatch[], memberIds: Set<string>): MemberPatch[] {
  return patches.filter(({ member }) => {
    const id = String(member.vid);
    // add returns the set, which is truthy, so a new id is noted and its patch kept in one step.
    return !memberIds.has(id) && memberIds.add(id);
  });
}

function matches(key: string, isPartner: boolean): Selection<ContactUser> {
  const pattern = searchPattern(key);
  // In SQLite & binds tighter than =. An attr2 of 3 has bit 2 and is left out; 5 is 4 + 1 and
  // stays.
  const forPartners = isPartner ? " AND CAST(attr2 AS INTEGER) & 2 = 0" : "";
  // Without the brackets the partner condition would bind to the second LIKE alone. The pattern is
  // given twice, once for each placeholder.
  return {
    condition: `(name LIKE ? ESCAPE '/' OR english_name LIKE ? ESCAPE '/')${forPartners}`,
    params: [pattern, pattern],
    order,
    limit: mostFound,
  };
}
