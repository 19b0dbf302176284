/*
 * Turns the server's statistics into the columns of a company's row, passing over what is missing
 * or has an unusable form. The result holds just the usable columns, so writing it leaves the
 * others alone.
 */
import type { CorpItemLocalFields } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { Vorlix_GetCorpStatisticRsp } from "@/node/model/logic_model/disk";

/**
 * Field names of the reply on the left, column names on the right. `satisfies` lets the compiler
 * check both sides, so a misspelt name doesn't build.
 */
const numbers = {
  self_space_capacity: "selfCapacity",
  max_self_capacity: "selfMaxCapacity",
  cur_corp_capacity: "corpCapacity",
  max_corp_capacity: "corpMaxCapacity",
  acct_type: "acctType",
  rest_capacity_all: "restCapacityAll",
  rest_capacity_free: "restCapacityFree",
  rest_capacity_vip: "restCapacityVip",
  is_vip: "isVip",
  vip_expired: "vipExpired",
  capacity_unlimited: "userCapacityUnlimited",
  user_total_capacity: "userTotalCapacity",
} as const satisfies Partial<Record<keyof Vorlix_GetCorpStatisticRsp, keyof CorpItemLocalFields>>;

/** The columns that the server's answer fills. What it leaves out, or sends in another form, stays as it is known. */
export function readStatistic(reply: Vorlix_GetCorpStatisticRsp): Partial<CorpItemLocalFields> {
  const { doc_default_path, filehub_path, filehub_expire_time } = reply;
  // `Number` serves as a test here and its result is dropped. A missing field gives NaN and falls
  // out, `true` counts as 1 and passes, and "9007199254740993" passes with its digits untouched.
  const counted = Object.entries(numbers)
    .map(([name, column]) => [column, reply[name as keyof typeof numbers]] as const)
    .filter(([, value]) => !Number.isNaN(Number(value)));
  // Spreading `false` adds nothing, so a path that arrives as a number leaves no key behind, not
  // even an undefined one that could overwrite the known value.
  return {
    ...(Object.fromEntries(counted) as Partial<CorpItemLocalFields>),
    ...(typeof doc_default_path === "string" && { docDefaultPath: doc_default_path }),
    ...(typeof filehub_path === "string" && { filehubPath: filehub_path }),
    ...(typeof filehub_expire_time === "number" && { filehubExpireTime: filehub_expire_time }),
  };
}
