import { declareEntity } from "@quorvane/mapper_sqlcipher_driver";

/** A member of a company: one row, in however many departments the member is. */
export class ContactUser {
  id?: number;
  corpid?: string;
  /** The member's id inside the company, not an account number. */
  uin?: string;
  name = "";
  realname = "";
  emailaddr = "";
  birthday = "";
  mobile = "";
  phone = "";
  english_name = "";
  iconurl = "";
  main_partyid = "";
  attr = "";
  /** Bits as decimal text; bit value 2 keeps the member out of a partner's searches. */
  attr2 = "";
  acctid = "";
  gender = "";
  address = "";
  pinyin = "";
  /** Country calling code. */
  internation_code = "";
  gid = "";
}

const text = { type: "text" } as const;

declareEntity(
  ContactUser,
  "ContactUser",
  { id: { type: "integer", key: "increment" }, corpid: text, uin: text },
  // The first has what a search of listed members compares. The second gives a search of all its order: it walks the names and
  // stops at the hundredth match.
  [{ columns: ["corpid", "uin", "english_name", "name"] }, { columns: ["corpid", "english_name", "name"] }],
);
