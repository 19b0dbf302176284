import type { MemberDepartment, MemberDetail } from "@/common/contract/partyManager";

/** What card and form know of a member. */
export type MemberRecord = MemberDetail & {
  /** Where the member is. */
  readonly partyList: readonly MemberDepartment[];
};
