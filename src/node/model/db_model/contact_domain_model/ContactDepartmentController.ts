/*
 * Stores a company's departments as patches describe them, and answers questions about them by id,
 * by parent and by part of a name. A caller gets entities from
 * loadOrCreateDBModelArrayFromVorlixPatchArray and hands them to save; nothing is written between
 * the two. The reads here add the condition isKept. The load leaves it out, so a row that those
 * reads would hide is filled again instead of getting a twin.
 */
import { ContactController } from "@/node/model/db_model/contact_domain_model/ContactController";
import { ContactDepartment } from "@/node/model/db_model/contact_domain_model/ContactDepartment";
import { asText, type DepartmentPatch } from "@/node/model/db_model/contact_domain_model/patch";
import { isKept, searchPattern } from "@/node/model/db_model/contact_domain_model/searchPattern";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";

/** As the server orders them; equal ones as they came. */
const order = { disp_order: "DESC", id: "ASC" } as const;

export class ContactDepartmentController extends ContactController<ContactDepartment, DepartmentPatch> {
  constructor(connections: MapperConnectionHelper, uin: string) {
    super(ContactDepartment, connections, uin);
  }

  fillValueFromMemoryModel(entity: ContactDepartment, { department, seq, is_delete }: DepartmentPatch): ContactDepartment {
    entity.seq = asText(seq);
    entity.is_delete = Boolean(is_delete);
    entity.corpid = asText(department.corpid);
    entity.partyid = asText(department.partyid);
    // asText counts a 0 as missing, so the default "0" is what lets getDepartmentByParentId find
    // such a department at the top.
    entity.parentid = asText(department.parentid, "0");
    entity.type = department.type;
    entity.status = department.status;
    entity.remark = asText(department.remark);
    entity.disp_order = department.disp_order;
    entity.party_name = asText(department.party_name);
    entity.dual_id = asText(department.dual_id);
    entity.level = department.level;
    entity.group_id = asText(department.group_id);
    return entity;
  }

  /** One entity a department, stored already or new, with what its last patch says; to be saved by the caller. */
  async loadOrCreateDBModelArrayFromVorlixPatchArray(
    patches: readonly DepartmentPatch[],
    corpId: string,
  ): Promise<ContactDepartment[]> {
    // A later patch replaces an earlier one with the same id but keeps its position: ids 10, 11,
    // 10 give two entries, 10 with the third patch. String() makes numbers and bigints comparable
    // with the stored text.
    const wanted = new Map(patches.map((patch) => [String(patch.department.partyid), patch]));
    const stored = await this.findByIds("partyid", corpId, [...wanted.keys()]);
    const byId = new Map(stored.map((entity) => [entity.partyid, entity]));
    return [...wanted].map(([partyId, patch]) =>
      this.fillValueFromMemoryModel(byId.get(partyId) ?? new ContactDepartment(), patch),
    );
  }

  fastDeleteByCorpIdAndPartyIdList(corpId: string, partyIds: readonly string[]): Promise<void> {
    return this.deleteEach(
      "corpid = ? AND partyid = ?",
      partyIds.map((partyId) => [corpId, partyId]),
    );
  }

  getDepartmentByPartyId(corpId: string, partyIds: readonly string[]): Promise<ContactDepartment[]> {
    return this.findByIds("partyid", corpId, partyIds, { condition: isKept });
  }

  /** The departments right below one; those at the top have the parent "0". */
  async getDepartmentByParentId(corpId: string, parentId: string): Promise<ContactDepartment[]> {
    return (await this.getRepository()).find({ where: { corpid: corpId, parentid: parentId }, condition: isKept, order });
  }

  searchDepartmentByPartyId(corpId: string, partyIds: readonly string[], key: string): Promise<ContactDepartment[]> {
    // No order is passed, so callers can't count on one; the matches come chunk of ids by chunk of
    // ids.
    return this.findByIds("partyid", corpId, partyIds, matches(key));
  }

  async searchDepartment(corpId: string, key: string): Promise<ContactDepartment[]> {
    return (await this.getRepository()).find({ where: { corpid: corpId }, ...matches(key), order });
  }

  /** Every department of the company. */
  async getPartyIdParentIdList(corpId: string): Promise<ContactDepartment[]> {
    return (await this.getRepository()).find({ where: { corpid: corpId }, condition: isKept, order });
  }
}

/**
 * ESCAPE makes '/%' and '/_' in the pattern stand for the plain signs instead of wildcards.
 */
const matches = (key: string): { readonly condition: string; readonly params: readonly string[] } => ({
  condition: `${isKept} AND party_name LIKE ? ESCAPE '/'`,
  params: [searchPattern(key)],
});
