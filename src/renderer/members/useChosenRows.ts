import { shallowRef } from "vue";
import type { DirectoryRow } from "@/common/contract/directoryRow";
import { memberKey, MemberType } from "@/renderer/members/authMemberTree";
import { keyOfContact, type Contact } from "@/renderer/members/directoryRows";

type Limits = {
  /** Chosen at first. Like the other ids these may be of members and of departments. */
  readonly checkedIds: readonly string[];
  readonly disabledIds: () => readonly string[];
  readonly enabledIds: () => readonly string[];
  readonly isDisableDepartment: () => boolean;
};

/** Who is chosen in a tree of the directory. Whoever has several rows is chosen in all of them. */
export function useChosenRows({ checkedIds, disabledIds, enabledIds, isDisableDepartment }: Limits) {
  const chosen = shallowRef<ReadonlySet<string>>(
    new Set(checkedIds.flatMap((id) => [memberKey(MemberType.colleague, id), memberKey(MemberType.department, id)])),
  );

  /** Nothing for the company itself: it can't be chosen. */
  function boxOf(row: DirectoryRow): { readonly isChecked: boolean; readonly isDisabled: boolean } | undefined {
    const isDepartment = row.userId === undefined;
    if (isDepartment && row.root) return undefined;
    if (isDepartment && isDisableDepartment()) return { isChecked: false, isDisabled: true };
    const id = row.userId ?? row.departmentId;
    return {
      isChecked: chosen.value.has(keyOfContact(row)),
      isDisabled: disabledIds().includes(id) && !enabledIds().includes(id),
    };
  }

  function setChosen(row: Contact, isWanted: boolean): void {
    const keys = new Set(chosen.value);
    if (isWanted) keys.add(keyOfContact(row));
    else keys.delete(keyOfContact(row));
    chosen.value = keys;
  }

  return { boxOf, setChosen };
}
