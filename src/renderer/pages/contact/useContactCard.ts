/*
 * Keeps the card of the chosen entry: a department with its head count, or a member with the paths
 * of their departments. A choice arrives over the bus and is held in `chosen`; `read` then fetches
 * what its kind of row needs and fills `card`. A new department map in the store starts the same
 * reading again, since paths are built from it. Readings can overlap, so each takes a number from
 * `newest` and only the latest may write.
 */
import { shallowRef, watch } from "vue";
import type { DepartmentTreeRow, DirectoryRow, MemberTreeRow } from "@/common/contract/directoryRow";
import { partner } from "@/common/packageFacts";
import { useBus } from "@/renderer/bus/bus";
import { useMembers } from "@/renderer/members/useMembers";
import type { MemberRecord } from "@/renderer/members/memberRecord";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type ContactCard =
  | { readonly department: DepartmentTreeRow; readonly companyName: string; readonly member_num: number }
  | {
      readonly member: MemberRecord;
      /** The way to each of the member's departments. */
      readonly routeList: readonly string[];
    };

/** What the address book shows of the entry that was chosen last. */
export function useContactCard() {
  const { Api } = usePlatform();
  const store = useStore();
  const { mx_getAllUsersCountByPartyId, mx_getRouteByPartyId } = useMembers();

  /** Nothing until it is read. */
  const card = shallowRef<ContactCard>();
  const hasFailed = shallowRef(false);
  let chosen: { readonly row: DirectoryRow; readonly companyName: string } | undefined;
  let newest = 0;

  // Names along the route are joined, as in "Acme/研发". An id that the map doesn't know adds an
  // empty array, which `flatMap` drops, so no empty step appears.
  function pathOf(partyId: string): string {
    const parents = store.state.contact.partyIdParentIdObject.partyIdToParentId ?? {};
    return mx_getRouteByPartyId(partyId)
      .flatMap((id) => parents[id]?.partyname ?? [])
      .join("/");
  }

  /** Nothing for who is gone: the tree shows another entry then. */
  async function readMember({ userId, partyid }: MemberTreeRow): Promise<ContactCard | undefined> {
    const [detail, partyList] = await Promise.all([
      Api.getUserDetail({ userUin: userId, partyId: partyid }),
      Api.getPartyListByUin({ uin: userId }),
    ]);
    if (!detail?.uin || !partyList) return undefined;
    return { member: { ...detail, partyList }, routeList: partyList.map(({ departmentId }) => pathOf(departmentId)) };
  }

  /** A partner sees a part of the company, and counts who is there. */
  function countedFor(departmentId: string): readonly string[] {
    const { isPartner, partnerDaulPartyId, partnerObject } = store.state.contact;
    if (!isPartner) return [departmentId];
    // One department is counted as two here, and `readDepartment` adds them up: 12 and 5 give 17.
    if (departmentId === partner.quorvanePartyId) return [partnerDaulPartyId, partner.cooperationPartyId];
    return partnerObject[departmentId]?.length ? [partnerDaulPartyId] : [departmentId];
  }

  async function readDepartment(department: DepartmentTreeRow, companyName: string): Promise<ContactCard> {
    const counts = await Promise.all(countedFor(department.departmentId).map((id) => mx_getAllUsersCountByPartyId(id)));
    return { department, companyName, member_num: counts.reduce((sum, count) => sum + count, 0) };
  }

  async function read(): Promise<void> {
    if (!chosen) return;
    // Taken before the first `await`: if reading 1 is still under way when reading 2 starts, 1 no
    // longer equals `newest` and its result is dropped.
    const thisOne = ++newest;
    const { row, companyName } = chosen;
    hasFailed.value = false;
    try {
      const next = await (row.userId === undefined ? readDepartment(row, companyName) : readMember(row));
      // Without a result the card stays as it is: empty after a new choice, the former one after a
      // repeated reading.
      if (next && thisOne === newest) card.value = next;
    } catch {
      // A late failure must not wipe the card of a newer choice.
      if (thisOne !== newest) return; // logged by the client
      card.value = undefined;
      hasFailed.value = true;
    }
  }

  useBus().on("contact_updateCurTreeNodeInfo", (row, companyName) => {
    // The same entry chosen again stays on view while it is read; another one must not appear
    // under the old card.
    if (row.id !== chosen?.row.id) card.value = undefined;
    chosen = { row, companyName };
    void read();
  });
  // A new map comes with the end of every sync.
  watch(() => store.state.contact.partyIdParentIdObject, read);

  return { card, hasFailed, read };
}
