import { declareEntity } from "@quorvane/mapper_sqlcipher_driver";

/** A member's place in one department. */
export class ContactUserToDepartment {
  id?: number;
  /** The version of the node. */
  seq = "";
  is_delete = false;
  corpid = "";
  /** The member's id inside the company. */
  uin = "";
  partyid = "";
  partymember_order = "";
  disp_order = "";
  job = "";
  position = "";
  fax = "";
  secretary = "";
  seat = "";
}

declareEntity(
  ContactUserToDepartment,
  "ContactUserToDepartment",
  { id: { type: "integer", key: "increment" } },
  // With the first a department's members are counted and ordered without reading a row.
  [
    { columns: ["corpid", "partyid", "uin", "is_delete", "partymember_order", "disp_order"] },
    { columns: ["corpid", "uin", "partyid"] },
  ],
);
