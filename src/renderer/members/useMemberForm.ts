/*
 * Holds the state of the form for adding or changing a member and carries out saving, cancelling
 * and deleting. The member as given is kept as a snapshot; edits live beside it, and comparing the
 * two tells whether anything would be lost and which departments were left. Saving validates
 * first, then sends through `run`, which lets one request go at a time. Once it succeeds, the
 * store's mark for changes is cleared before the bus announces the result to the rest of the
 * address book.
 */
import { computed, reactive, shallowRef, watch } from "vue";
import type { PartyDepartment } from "@/common/contract/partyManager";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { chinaCode } from "@/renderer/members/countryCodes";
import { useMayLeaveForm } from "@/renderer/members/useMayLeaveForm";
import { checkedFields, checkField, fieldsOf, type CheckedField, type MemberFields } from "@/renderer/members/memberFields";
import type { MemberRecord } from "@/renderer/members/memberRecord";
import { useContactReports } from "@/renderer/members/useContactReports";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

type SaveMode = "save" | "saveAndThenAdd";

const idsOf = (departments: readonly PartyDepartment[]): readonly string[] => departments.map(({ departmentId }) => departmentId);
const without = (ids: readonly string[], others: readonly string[]): readonly string[] =>
  ids.filter((id) => !others.includes(id));

/** The form with which administrators add a member or, given one, change them. */
export function useMemberForm(member: MemberRecord | undefined) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { confirm } = useMessages();
  const mayLeaveForm = useMayLeaveForm();
  const tellFailure = useFailureNote();
  const report = useContactReports();

  // Stays as it was when the form was made. Missing texts are "" here, so a field that is typed in
  // and emptied again counts as unchanged.
  const stored = {
    fields: fieldsOf(member),
    gender: member?.gender ? "female" : "male",
    countryCode: member?.internation_code || chinaCode,
    partyids: idsOf(member?.partyList ?? []),
  } as const;
  const fields = reactive({ ...stored.fields });
  const gender = shallowRef<"male" | "female">(stored.gender);
  const selectedCountryCode = shallowRef(stored.countryCode);
  const selectedPartyList = shallowRef<readonly PartyDepartment[]>(member?.partyList ?? []);
  const partyids = computed(() => idsOf(selectedPartyList.value));
  /** A new member begins in the company itself, as soon as that is known. */
  watch(
    () => store.state.contact.rootParty.departmentId,
    (departmentId) => {
      const { name = "" } = store.state.contact.rootParty;
      if (!member && departmentId) selectedPartyList.value = [{ departmentId, name }];
    },
    { immediate: true },
  );

  /** What is wrong, to be translated. */
  const errors = reactive<Record<CheckedField | "group", string>>({
    name: "",
    alias: "",
    account: "",
    mobilephone: "",
    phone: "",
    email: "",
    group: "",
  });
  /** The account's name is set once, and stays valid whatever the rules have become. */
  const isAccountFixed = stored.fields.account !== "";
  function validate(field: CheckedField): void {
    if (field === "account" && isAccountFixed) return;
    errors[field] = checkField(field, fields[field], selectedCountryCode.value);
  }
  // Checks again only where an error already shows, so choosing a country doesn't complain about a
  // number not yet typed.
  watch(selectedCountryCode, () => errors.mobilephone && validate("mobilephone"));
  watch(partyids, ({ length }) => length > 0 && (errors.group = ""));

  /** Answers the first field that is wrong. */
  function findError(): CheckedField | "group" | undefined {
    // Checks the whole form before looking for the first error, so that the messages of later
    // fields show as well.
    checkedFields.forEach(validate);
    errors.group = partyids.value.length > 0 ? "" : "成员所在的部门不能为空";
    return ([...checkedFields, "group"] as const).find((field) => errors[field]);
  }

  function isChanged(): boolean {
    const names = Object.keys(stored.fields) as Array<keyof MemberFields>;
    if (names.some((name) => fields[name] !== stored.fields[name])) return true;
    // For a new member the texts alone count. The department is filled in by the form itself and
    // would otherwise look like a change.
    if (!member) return false;
    // Order doesn't matter: with 2 and 3 stored, 3 and 2 is the same place. With 2 and 4 the
    // length agrees, but 4 is left over, so it is a change.
    const isSamePlace = partyids.value.length === stored.partyids.length && without(partyids.value, stored.partyids).length === 0;
    return gender.value !== stored.gender || selectedCountryCode.value !== stored.countryCode || !isSamePlace;
  }
  // `mayLeaveForm` reads the store right after it emits, so this answer must be committed without
  // waiting for anything.
  bus.on("contact_isChange", () => store.commit("contact_getEditIsChanged", { editIsChanged: isChanged() }));
  // Also ends a question that `mayLeaveForm` has open: it watches this value and takes the change
  // as saved.
  const forgetChanges = (): void => store.commit("contact_getEditIsChanged", { editIsChanged: false });

  /** What is on its way to the server. */
  const running = shallowRef<SaveMode | "delete">();
  async function run(what: SaveMode | "delete", work: () => Promise<void>, failure?: string): Promise<void> {
    // A second call while one is running is dropped, not queued.
    if (running.value) return;
    running.value = what;
    try {
      await work();
    } catch (error) {
      tellFailure(error, failure);
    } finally {
      running.value = undefined;
    }
  }

  // The request has its own names: the form's alias goes out as `english_name`, and its email as
  // `alias`.
  const writeForm = () => ({
    name: fields.name,
    english_name: fields.alias,
    userid: fields.account,
    gender: gender.value === "female" ? 1 : 0,
    mobile: fields.mobilephone,
    internation_code: selectedCountryCode.value,
    tel: fields.phone,
    alias: fields.email,
    addr: fields.address,
    position: fields.position,
    partyids: partyids.value,
  });

  async function update(updateUserId: string): Promise<void> {
    const form = writeForm();
    // The departments the member leaves: from 2 and 3 stored to 3 and 4 chosen, this is 2.
    const removed = without(stored.partyids, form.partyids);
    if (!(await Api.updateUser({ ...form, updateUserId, delPartyIdList: removed }))) return; // the page is being left
    report("contact_operate_modify_member");
    forgetChanges();
    // Announces the departments that were sent, since `form` was read before the wait and later
    // edits don't reach it.
    bus.emit("contact_editUser", updateUserId, form.partyids);
  }

  async function add(mode: SaveMode): Promise<void> {
    const form = writeForm();
    const [added] = (await Api.insertUser(form)) ?? [];
    // Without an added member in the answer nothing is announced, and the form keeps its changes.
    if (!added) return;
    report("contact_operate_add_member_by_input");
    forgetChanges();
    bus.emit("contact_addUser", added.userId, form.partyids, mode);
  }

  /** Answers the first field that is wrong, if there is one: then nothing is sent. */
  function addOrUpdateMember(mode: SaveMode = "save"): CheckedField | "group" | undefined {
    const wrong = findError();
    if (wrong) return wrong;
    const { uin } = member ?? {};
    if (uin) void run(mode, () => update(uin), "更新成员信息失败");
    else void run(mode, () => add(mode), "添加成员信息失败");
    // Means that the request has started, not that it succeeded; `running` tells when it is over,
    // and a failure is told by `run`.
    return undefined;
  }

  async function cancelSaveMember(): Promise<void> {
    if (!(await mayLeaveForm())) return;
    // The member may have agreed to lose the edits, so the mark has to go before the form is left.
    forgetChanges();
    bus.emit(member ? "contact_gobackContactInfo" : "contact_gobackAddMember");
  }

  async function deleteMember(): Promise<void> {
    const { uin } = member ?? {};
    // Spares the question while something is running. `run` tests again, as a save may have begun
    // while the question stood open.
    if (!uin || running.value) return;
    const answer = await confirm({
      title: "删除成员",
      message: "删除成员后，该成员将无法再次登录Nimbra",
      size: "big",
      confirmButtonText: "删除成员",
      isDangerous: true,
    });
    if (answer !== "confirm") return;
    await run("delete", async () => {
      // Perhaps a colleague has moved the member meanwhile: in one department left out they would stay a member.
      const departments = await Api.getPartyIdListByUin({ uin });
      if (!departments) return; // the page is being left
      // Joins both lists without repeats: 2 and 3 stored with 3 and 5 on the server gives 2, 3 and
      // 5.
      await Api.deleteUser({ vids: [uin], partyids: [...new Set([...stored.partyids, ...departments])] });
      report("contact_operate_delete_member");
      forgetChanges();
      bus.emit("contact_deleteUser", uin);
    });
  }

  return {
    fields,
    gender,
    selectedCountryCode,
    selectedPartyList,
    errors,
    validate,
    running,
    /** Who signs in with the account can't delete it here. */
    canDelete: member !== undefined && String(Logic.getLoginAccount().vid) !== member.uin,
    isAccountFixed,
    addOrUpdateMember,
    cancelSaveMember,
    deleteMember,
  };
}
