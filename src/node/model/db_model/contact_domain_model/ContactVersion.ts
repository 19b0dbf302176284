import { declareEntity } from "@quorvane/mapper_sqlcipher_driver";

/** Up to which change of the server's a company's directory is stored. */
export class ContactVersion {
  id?: number;
  corpid = "";
  /** Empty while none is stored whole. */
  version = "";
}

declareEntity(ContactVersion, "ContactVersion", { id: { type: "integer", key: "increment" } });
