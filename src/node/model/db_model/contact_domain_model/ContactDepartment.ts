import { declareEntity } from "@quorvane/mapper_sqlcipher_driver";
import type { Received } from "@/node/model/db_model/contact_domain_model/patch";

/** A department of a company, its root department included. */
export class ContactDepartment {
  id?: number;
  /** The version of the node. */
  seq = "";
  is_delete = false;
  corpid = "";
  partyid = "";
  /** "0" at the top. */
  parentid = "0";
  type: Received;
  status: Received;
  remark = "";
  disp_order: Received;
  party_name = "";
  dual_id = "";
  /** In the tree of departments. */
  level: Received;
  group_id = "";
}

const integer = { type: "integer" } as const;

declareEntity(
  ContactDepartment,
  "ContactDepartment",
  { id: { type: "integer", key: "increment" }, type: integer, status: integer, disp_order: integer, level: integer },
  [{ columns: ["corpid", "partyid"] }, { columns: ["corpid", "parentid"] }],
);
