import { computed, nextTick, shallowRef, watch } from "vue";
import type { DirectoryRow, MemberTreeRow } from "@/common/contract/directoryRow";
import { Hxcorplogic_ArchNodeType as NodeType } from "@/common/wire/directory";
import { useBus } from "@/renderer/bus/bus";
import { departmentRow } from "@/renderer/members/directoryRows";
import { useMayLeaveForm } from "@/renderer/members/useMayLeaveForm";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type Surroundings = {
  readonly admin: boolean;
  readonly isDiskcorp: boolean;
  readonly companyName: () => string;
  /** The tree reads what is open once more. */
  readonly reload: () => void;
  /** Opens the departments down to this one. */
  readonly openTo: (partyId: string) => void;
  readonly readMember: (userId: string, partyId: string) => Promise<MemberTreeRow | undefined>;
  readonly startContactAdmin: () => void;
  readonly startContactDetailAdmin: () => void;
};

/** What the address book shows beside its tree: the card of an entry, or the panel that adds members. */
export function useShownEntry(around: Surroundings) {
  const { Logic, invoke } = usePlatform();
  const ask = invoke.invokeForbidCancelWhenRouteChange;
  const store = useStore();
  const bus = useBus();
  const mayLeaveForm = useMayLeaveForm();

  const shown = shallowRef<DirectoryRow | "adding">();
  const shownRow = computed(() => (shown.value === "adding" ? undefined : shown.value));
  const refreshed = new Set<string>();
  const parents = () => store.state.contact.partyIdParentIdObject.partyIdToParentId ?? {};

  const forgetForm = (): void => store.commit("contact_getEditIsChanged", { editIsChanged: false });

  /** The card shows it, if it is on view. */
  function tell(row: DirectoryRow): void {
    shown.value = row;
    void nextTick(() => {
      if (shown.value !== row) return;
      bus.emit("contact_updateCurTreeNodeInfo", row, around.companyName(), String(Logic.getCorpInfo().corpid));
    });
  }

  function show(row: DirectoryRow): void {
    forgetForm();
    around.startContactDetailAdmin();
    tell(row);
    if (row.userId !== undefined) void refresh(row).catch(() => {}); // what is stored stays on view
  }

  function startAdding(): void {
    shown.value = "adding";
    forgetForm();
    around.startContactAdmin();
  }

  const showByUser = async (row: DirectoryRow): Promise<void> => ((await mayLeaveForm()) ? show(row) : undefined);
  const startAddingByUser = async (): Promise<void> => ((await mayLeaveForm()) ? startAdding() : undefined);

  /** Brings the stored member in step with the server, once while the tree stands. */
  async function refresh(row: MemberTreeRow): Promise<void> {
    const { userId, partyid = "" } = row;
    if (refreshed.has(userId)) return;
    refreshed.add(userId);
    const before = await ask("PartyManager.getUserDetail", userId, partyid);
    const { seq, corpid } = before ?? {};
    const patches = around.admin
      ? await ask("PartyManager.updateUserInfoAsAdminMember", { userId, party_ids: partyid })
      : await ask("PartyManager.updateUserInfo", [{ type: NodeType.E_ARCH_NODE_USER, vid: userId, partyid, seq, corpid }]);
    if (patches?.[0]?.is_delete) {
      around.reload();
      if (shown.value === row) await leaveDeleted(partyid);
      return;
    }
    const after = await ask("PartyManager.getUserDetail", userId, partyid);
    if (JSON.stringify(before) === JSON.stringify(after)) return;
    around.reload();
    const now = await around.readMember(userId, partyid);
    if (now && shown.value === row) tell(now); // a form that was opened meanwhile stays
  }

  /** The department stands in for an entry that is no longer in it; who edits the directory goes on to add members. */
  async function leaveDeleted(partyId = ""): Promise<void> {
    if (around.isDiskcorp) return startAddingByUser();
    const departmentId = partyId in parents() ? partyId : (store.state.contact.rootParty.departmentId ?? "");
    const { partyname = "", partyid: parentId } = parents()[departmentId] ?? {};
    show(departmentRow({ departmentId, name: partyname }, parentId === "0"));
  }

  /** As the directory has the entry by now; nothing when it is gone. A member who has moved is shown in the new place. */
  async function readAgain(row: DirectoryRow): Promise<DirectoryRow | undefined> {
    if (row.userId === undefined) {
      const department = parents()[row.departmentId];
      return department && { ...row, name: department.partyname };
    }
    const partyIds = await ask("PartyManager.getPartyIdListByUin", row.userId);
    const partyId = partyIds?.find((id) => id === row.partyid) ?? partyIds?.[0];
    return partyId === undefined ? undefined : around.readMember(row.userId, partyId);
  }

  /** A colleague may have changed the entry on view, or taken it away. */
  async function followSync(): Promise<void> {
    const row = shownRow.value;
    if (!row) return;
    const now = await readAgain(row);
    if (shown.value !== row) return;
    if (!now) await leaveDeleted(row.userId === undefined ? undefined : row.partyid);
    else if (now.id !== row.id || now.name !== row.name) tell(now);
  }
  // A new map comes with the end of every sync.
  watch(
    () => store.state.contact.partyIdParentIdObject,
    () => void followSync().catch(() => {}), // logged by the client
  );

  /** Unless something else has come on view meanwhile. */
  async function showMember(userId: string, partyId: string): Promise<void> {
    const before = shown.value;
    const row = await around.readMember(userId, partyId);
    if (row && shown.value === before) show(row);
  }

  async function showSaved(userId: string, [partyId]: readonly string[]): Promise<void> {
    around.reload();
    if (partyId === undefined) return;
    around.openTo(partyId);
    await showMember(userId, partyId);
  }

  bus.on("contact_gobackContactInfo", () => shownRow.value && show(shownRow.value));
  bus.on("contact_gobackAddMember", startAdding);
  bus.on("contact_addGroup", (_departmentId, parentId) => {
    around.openTo(parentId);
    around.reload();
  });
  bus.on("contact_editGroup", async (departmentId) => {
    around.reload();
    const before = shownRow.value;
    if (before?.userId !== undefined || before?.departmentId !== departmentId) return;
    const found = await ask("PartyManager.getMemberInfoList", { type: 2, memberList: [departmentId] });
    const [{ name } = before] = found ?? [];
    if (shown.value === before) tell({ ...before, name });
  });
  bus.on("contact_deleteGroup", (departmentId) => {
    around.reload();
    const row = shownRow.value;
    if (row && row.userId === undefined && row.departmentId === departmentId) void startAddingByUser();
  });
  bus.on("contact_addUser", (userId, partyIds, mode) => {
    if (mode === "save") return showSaved(userId, partyIds);
    around.reload();
    for (const partyId of partyIds.slice(0, 1)) around.openTo(partyId);
    return startAdding();
  });
  bus.on("contact_editUser", showSaved);
  bus.on("contact_deleteUser", () => {
    around.reload();
    startAdding();
  });

  return { shown, shownRow, show, showByUser, startAdding, startAddingByUser, showMember };
}
export type ShownEntry = ReturnType<typeof useShownEntry>;
