import { HomeFunc } from "@/common/wire/driveService";
import { Refusal, type Member } from "../company/company";
import type { World } from "../world";
import { memberEndpoint, type Endpoint } from "./endpoint";
import { notUnderstood } from "./form";

const homeFields = { func: "number", corpid: "id", vid: "id", seq: "number", wakeup: "flag" } as const;

/** 2 would be a member who is invited and has not joined yet. */
const hasJoined = 1;

export function homeEndpoints({ company }: World): Record<string, Endpoint> {
  const account = (member: Member) => ({ uin: member.vid, nickname: member.name, avatar: "", mobile: member.mobile });

  return {
    "disk/home": memberEndpoint(homeFields, ({ func, vid }, member) => {
      switch (func) {
        case HomeFunc.kGetBriefInfo: {
          const corp = { name: company.name, corpid: company.id, vid: member.vid, logo: "" };
          return { account: account(member), corp_list: [{ ...corp, acct_type: hasJoined, is_personal_corp: false }] };
        }
        case HomeFunc.kGetDetailInfo: {
          const asked = vid === undefined ? member : company.member(vid);
          if (!asked) throw new Refusal(notUnderstood, "no such member");
          return { account: account(asked) };
        }
        case HomeFunc.kGetUinClientDBKey:
          return { ukey: company.directoryKey(member) };
        default:
          throw new Refusal(notUnderstood, `unknown func ${func}`);
      }
    }),
  };
}
