import type { DepartmentMap } from "@/common/contract/partyManager";
import { fieldMutations } from "@/common/store/fieldMutations";
import { defineModule } from "@/common/store/Store";

type ContactState = {
  partyIdParentIdObject: Partial<DepartmentMap>;
  contactDataReady: boolean;
  contactDataFailFlag: boolean;
  contactTicketFailFlag: boolean;
  contactDataSyncing: boolean;
  admin: boolean | number;
  subAdmin: boolean | number;
  isDiskcorp: boolean;
  isPartner: boolean;
  /** The department of partner mode. */
  partnerDaulPartyId: string;
  /** Below each department those that a partner may see. */
  partnerObject: Readonly<Record<string, readonly string[]>>;
  /** The company's top department. */
  rootParty: Readonly<Partial<Record<"id" | "partyid" | "name" | "departmentId", string>>>;
  editIsChanged: boolean;
};

const defaults = (): ContactState => ({
  partyIdParentIdObject: {},
  contactDataReady: false,
  contactDataFailFlag: false,
  contactTicketFailFlag: false,
  contactDataSyncing: false,
  admin: false,
  subAdmin: false,
  isDiskcorp: false,
  isPartner: false,
  partnerDaulPartyId: "",
  partnerObject: {},
  rootParty: {},
  editIsChanged: false,
});
const { fields, reset } = fieldMutations(defaults);

/** How far the company's directory is known, and what the member may do there. */
export const contact = defineModule({
  state: defaults,
  mutations: {
    contact_updatePartyIdToParentId: fields("partyIdParentIdObject"),
    contact_updateContactDataReady: fields("contactDataReady", "contactDataSyncing"),
    contact_updateContactDataFailFlag: fields("contactDataFailFlag"),
    contact_updateContactTicketFailFlag: fields("contactTicketFailFlag"),
    contact_getIsAdmin: fields("admin"),
    contact_getIsSubAdmin: fields("subAdmin"),
    contact_getIsDiskcorp: fields("isDiskcorp"),
    contact_getIsPartner: fields("isPartner"),
    contact_getPartnerDaulPartyId: fields("partnerDaulPartyId"),
    contact_getPartnerObject: fields("partnerObject"),
    contact_getRootParty: fields("rootParty"),
    contact_getEditIsChanged: fields("editIsChanged"),
    contact_clear: reset,
    account_clear: reset,
  },
});
