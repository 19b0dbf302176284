/*
 * Renames, adds and deletes departments. Each action sends its change first, then reads the
 * department map into the store, and only then emits its bus event, so that listeners find the new
 * map if it could be read. Names are typed in a `ContactCreate` dialog whose handler makes the
 * request. Deleting first checks that the department is empty and then asks for consent.
 */
import { shallowRef } from "vue";
import type { DepartmentTreeRow } from "@/common/contract/directoryRow";
import { useBus } from "@/renderer/bus/bus";
import { useDialogs, useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import ContactCreate from "@/renderer/pages/contact/ContactCreate.vue";
import { useContactReports } from "@/renderer/members/useContactReports";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

/** What administrators do with a department. */
export function useDepartmentEdits() {
  const { Api } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { openDialog } = useDialogs();
  const { translate } = useI18n();
  const { alert, confirm, toast } = useMessages();
  const tellFailure = useFailureNote();
  const report = useContactReports();

  /** Of what has been done already: a failure changes nothing about it, and the next sync brings the departments. */
  async function readDepartments(): Promise<void> {
    const partyIdParentIdObject = await Api.getPartyIdParentIdList().catch(() => undefined); // logged by the client
    // After a failed reading the old map stays in the store, and the caller still emits its event.
    if (partyIdParentIdObject) store.commit("contact_updatePartyIdToParentId", { partyIdParentIdObject });
  }

  function rename({ departmentId: partyid, name }: DepartmentTreeRow): void {
    openDialog(ContactCreate, {
      title: "修改部门名称",
      desc: "部门名称",
      name,
      // When the server refuses the name, the error goes on to the dialog, which keeps the text;
      // the toast, the reading and the event are skipped.
      async confirmHandler({ partyName: party_name }) {
        await Api.updateGroup({ party_name, partyid });
        toast({ type: "success", message: "修改成功" });
        await readDepartments();
        bus.emit("contact_editGroup", partyid);
      },
    });
  }

  function addBelow({ departmentId: parent_party_id }: DepartmentTreeRow): void {
    openDialog(ContactCreate, {
      title: "添加子部门",
      desc: "部门名称",
      async confirmHandler({ partyName: party_name }) {
        const added = await Api.insertGroup({ party_name, parent_party_id });
        // Without an answer there is no id to announce, so neither the report nor the event goes
        // out.
        if (!added) return;
        report("contact_operate_add_department");
        await readDepartments();
        bus.emit("contact_addGroup", added.departmentId, parent_party_id);
      },
    });
  }

  /** Nothing while that can't be told. */
  async function isEmpty(departmentId: string): Promise<boolean | undefined> {
    const [departments, members] = await Promise.all([
      Api.getDepartments({ departmentParentId: departmentId }),
      Api.getUsers({ userPartyId: [departmentId] }),
    ]);
    // A missing list makes this undefined, not false, so `remove` stops without claiming that the
    // department is occupied. Two empty lists give 0 and thus true; a single member or department
    // below gives false.
    return departments && members && departments.length + members.length === 0;
  }

  const isRemoving = shallowRef(false);
  async function remove({ departmentId, name }: DepartmentTreeRow): Promise<void> {
    if (isRemoving.value) return;
    // Set before the first `await`, so a second press during the check, the question or the
    // request does nothing. The `finally` below resets it on the early returns too.
    isRemoving.value = true;
    try {
      const mayGo = await isEmpty(departmentId);
      if (mayGo === undefined) return;
      if (!mayGo) {
        const message = "请删除此部门下的成员或子部门后，再删除此部门";
        await alert({ message, size: "big", confirmButtonText: "确认" });
        return;
      }
      const message = translate("确认要删除{name}吗？", { name });
      const question = { title: "删除部门", message, size: "big", confirmButtonText: "确认", isDangerous: true } as const;
      // Any other outcome than "confirm" ends it before something is sent.
      if ((await confirm(question)) !== "confirm") return;
      await Api.deleteGroup({ partyids: [departmentId] });
      toast({ type: "success", message: "删除成功" });
      report("contact_operate_delete_department");
      await readDepartments();
      bus.emit("contact_deleteGroup", departmentId);
    } catch (error) {
      // A failed check for emptiness ends here too. A failed `readDepartments` does not, so a
      // finished deletion isn't shown as failed because of the map.
      tellFailure(error, "删除失败");
    } finally {
      isRemoving.value = false;
    }
  }

  return { rename, addBelow, remove, isRemoving };
}
