/*
 * Lets the member pick whom to add, turns the answer into entries of the setting and saves them at
 * once. Halyx's picker and the company's directory give the same form of answer, so `addPicked`
 * handles both, and a caller with a selection of its own can use it directly with a level for each
 * entry. Contacts are remembered before the change is made. If the server answers with conflicts,
 * their names are looked up and the member is told, with a way to the rights of the space.
 */
import { onScopeDispose } from "vue";
import type { SavedFileAuth } from "@/common/contract/fileAuthManager";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { AuthType } from "@/renderer/items/DriveConstants";
import { MemberType } from "@/renderer/members/authMemberTree";
import type { Contact } from "@/renderer/members/directoryRows";
import { useContactPicker } from "@/renderer/members/useContactPicker";
import { memberListNames, type MemberItem, type MemberListName } from "@/renderer/permissions/fileAuth/FileAuthSetting";
import { addMembers } from "@/renderer/permissions/fileAuth/settingChanges";
import { contactLists, type FoundContacts } from "@/renderer/permissions/fileAuth/useContacts";
import type { FileAuthControl } from "@/renderer/permissions/fileAuth/useFileAuthSetting";
import { Logger } from "@/renderer/platform/Logger";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";
import { useStore } from "@/renderer/platform/useStore";
import { nameInSentence } from "@/renderer/utils/nameInSentence";

type Conflicts = SavedFileAuth["body"]["conflict_auth_list"]["items"];

/** Where Halyx's picker puts what was chosen; the other lists have the same names in all its answers. */
const pickedLists = {
  ...contactLists,
  vidList: "selectedContacts",
  partyList: "selectedDepartments",
  roomList: "selectedConversations",
} as const satisfies Readonly<Record<MemberListName, string>>;

/**
 * A conflict of a type that is missing here is passed over and not named in the message.
 */
const listOfConflict: Readonly<Partial<Record<number, MemberListName>>> = {
  [MemberType.colleague]: "vidList",
  [MemberType.department]: "partyList",
  [MemberType.talkora]: "applyTkList",
  [MemberType.otherCompany]: "applyExternalVidList",
};
/**
 * Single people from these four lists go to the picker as one list of ids; departments are kept
 * apart, because their ids may equal those of people.
 */
const persons = ["vidList", "applyInnerVidList", "applyTkList", "applyExternalVidList"] as const;
const logger = new Logger("useAddMembers");

/** In the form of Halyx's answers. */
export const asPicked = (chosen: readonly Contact[]): FoundContacts => ({
  [pickedLists.vidList]: chosen.flatMap(({ userId: id, name, iconurl: imageUrl }) => (id ? [{ id, name, imageUrl }] : [])),
  [pickedLists.partyList]: chosen.flatMap(({ userId, departmentId: id, name }) => (!userId && id ? [{ id, name }] : [])),
});

/** Gives people a right of their own, whom the member picks in Halyx or in the company's own directory. */
export function useAddMembers(control: FileAuthControl) {
  const { object, corp, facts, setting, contacts, isEditable, changeNow, report, tValue } = control;
  const adapter = usePreloadAdapter();
  const messages = useMessages();
  const store = useStore();
  const pickContacts = useContactPicker();
  // The picker can answer after the scope has ended, and `addPicked` then has to know.
  let isOpen = true;
  onScopeDispose(() => (isOpen = false));

  async function askWhom(): Promise<FoundContacts> {
    const { manageAllowDiffCorpAccess, manageShareExternalWhiteList } = facts.value;
    const idsOf = (...names: readonly MemberListName[]) => names.flatMap((name) => setting.value[name].map(({ id }) => id));
    // The directory takes one list of known ids, people and departments together, and no
    // conversations.
    if (!store.state.config.isSupportContactByHalyx) return askDirectory(idsOf(...persons, "partyList"));
    // Asked on Windows only, and a failed question counts as no. The known ids then go out as
    // selected instead of disabled.
    const canDisable = adapter.isWindows() && (await adapter.isSelectContactSupportDisabledUserIds().catch(() => false));
    const known = canDisable
      ? { disabledUserIds: idsOf(...persons), disabledDepartmentIds: idsOf("partyList") }
      : { selectedContacts: idsOf(...persons), selectedDepartments: idsOf("partyList") };
    // The white list counts only for objects that are not normal files; the other two conditions
    // hold for every kind.
    const isForOthers =
      corp.value.isPersonalCorp || manageAllowDiffCorpAccess || (!object.isNormalFile && manageShareExternalWhiteList);
    return adapter.appIpcRequest<FoundContacts>("halyx/selectContacts", {
      docId: object.docId,
      ...adapter.getPointXY(),
      type: "auth",
      ...known,
      selectedConversations: idsOf("roomList"),
      showRecentConvs: false,
      showConversationUsers: true,
      ...(isForOthers && { showExternalUsers: true, showTalkoraUsers: true }),
    });
  }

  async function askDirectory(knownIds: readonly string[]): Promise<FoundContacts> {
    return asPicked(await pickContacts({ title: "添加成员", knownIds }));
  }

  /** No more than the member may do. */
  function authOfNew(): number {
    const { operatorAuth } = facts.value;
    // On a file everybody else gives download, even an editor. On a document who has download
    // gives download, and the remaining levels give edit.
    if (operatorAuth === AuthType.kPreviewOnly) return AuthType.kPreviewOnly;
    return object.isNormalFile || operatorAuth === AuthType.kDownload ? AuthType.kDownload : AuthType.kEdit;
  }

  async function showSpaceOperation(): Promise<void> {
    // A picker that fails is treated like one that was closed: the empty answer yields no entries,
    // and `addPicked` stops there.
    const picked = await askWhom().catch((error: unknown) => {
      logger.error("selectContacts err:", error);
      return {} as FoundContacts;
    });
    await addPicked(picked);
  }

  /** Answers whether they have their rights now. */
  async function addPicked(
    picked: FoundContacts,
    levelOf: (type: MemberListName, id: string) => number = authOfNew,
  ): Promise<boolean> {
    // A list that is missing from the answer adds nothing. Ids may arrive as numbers and are made
    // strings, because `addMembers` compares them strictly: 8 and "8" would otherwise stand there
    // as two people.
    const items = memberListNames.flatMap((type): readonly MemberItem[] =>
      (picked[pickedLists[type]] ?? []).map(({ id }) => ({
        id: String(id),
        type,
        auth: levelOf(type, String(id)),
        fromVid: corp.value.vid,
      })),
    );
    // Nobody at all: the picker was closed. Nor is anybody let in by a dialog that is gone.
    if (!isOpen || items.length === 0) return false;
    // Renames the picker's lists to those `remember` reads, such as `selectedContacts` to
    // `contacts`. It is awaited so that the new entries have their names when they first appear.
    await contacts.remember(Object.fromEntries(memberListNames.map((type) => [contactLists[type], picked[pickedLists[type]]])));
    // Asked after the wait, during which the right to edit may have been lost.
    if (!isEditable.value) return false;
    // Settles only when `changeNow` calls one of the two callbacks, so a caller waits for the
    // server's answer and not just for the change on screen.
    return new Promise((resolve) =>
      changeNow({
        change: addMembers(items),
        action: "addMember",
        // Conflicts do not make the save a failure: the result is true even if some entries were
        // refused, and the message about them is not waited for.
        onSaved({ conflict_auth_list: conflicts }) {
          report("addMember", "addMember");
          if (conflicts?.items.length > 0) void handleConflictAuthListWhenAddMember(conflicts.items);
          resolve(true);
        },
        onFailed: () => resolve(false),
      }),
    );
  }

  /** They are in the space already, which has the say on them. */
  async function handleConflictAuthListWhenAddMember(conflicts: Conflicts): Promise<void> {
    const refused = conflicts.flatMap(({ type, id }) => {
      const list = listOfConflict[type];
      return list ? [{ list, id: String(id) }] : [];
    });
    const idsOf = (list: MemberListName) => refused.filter((one) => one.list === list).map(({ id }) => id);
    // A failed lookup is only logged; the message then makes do with names that are known already.
    await contacts
      .getContactsInfo(Object.fromEntries(memberListNames.map((list) => [list, idsOf(list)])))
      .catch((error: unknown) => logger.error("getContactsInfo err:", error));
    // A contact without a name turns into an empty list, which `flatMap` drops.
    const names = (["vidList", "partyList", "applyTkList", "applyExternalVidList"] as const).flatMap((list) =>
      idsOf(list).flatMap((id) => contacts.contactOf(list, id)?.name || []),
    );
    // With no name at all there is nothing to put into the sentence, so no message appears.
    // Otherwise the first name stands for all, and from two names on the text speaks of several.
    const [x] = names;
    if (x === undefined) return;
    const { spaceId: topId, isPersonalSpace } = facts.value;
    const answer = await messages.msgbox({
      title: "权限管理",
      message: tValue(conflictText(names.length > 1), { x: nameInSentence(x) }),
      showConfirmButton: true,
      showCancelButton: !isPersonalSpace, // which has no rights to change
      cancelButtonText: "修改空间权限",
      confirmButtonText: "确认",
    });
    // The cancel button carries the offer to change the rights of the space, so it is this answer
    // that leads there, while confirming just ends the message.
    if (answer !== "cancel") return;
    await adapter.sendMessageToMainWindow("jumpToSpaceFromFileAuthDialog", { topId }, "openSpaceAuthDialog");
  }

  function conflictText(areSeveral: boolean): string {
    if (object.isDir) return areSeveral ? "{x}等人已位于文件夹所在空间，不可重复授权" : "{x}已位于文件夹所在空间，不可重复授权";
    if (object.isNormalFile)
      return areSeveral ? "{x}等人已位于文件所在空间，不可重复授权" : "{x}已位于文件所在空间，不可重复授权";
    return areSeveral ? "{x}等人已位于文档所在空间，不可重复授权" : "{x}已位于文档所在空间，不可重复授权";
  }

  return { showSpaceOperation, addPicked, authOfNew };
}
