/*
 * Asks the member for people and turns the answer into tree entries, from whichever picker the
 * store's `isSupportContactByHalyx` names at the time of the call. Both ways end in a list, which
 * is empty when the dialog has been closed meanwhile. A failure of Halyx's picker also gives an
 * empty list, after it has been logged and told.
 */
import { onScopeDispose } from "vue";
import { useI18n } from "@/renderer/i18n/i18n";
import { entryOf, MemberType, type TreeEntry } from "@/renderer/members/authMemberTree";
import { useContactPicker } from "@/renderer/members/useContactPicker";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { useStore } from "@/renderer/platform/useStore";

type Known = Pick<TreeEntry, "id" | "type">;

const logger = new Logger("useMemberPicker");

/** Lets the member pick people for a space, in Halyx or in the company's own directory. Nobody is picked once the dialog that asks is closed. */
export function useMemberPicker() {
  const { invoke } = usePlatform();
  const adapter = usePreloadAdapter();
  const store = useStore();
  const { translate } = useI18n();
  const pickContacts = useContactPicker();
  const tellFailure = useFailureNote();
  let isOpen = true;
  onScopeDispose(() => (isOpen = false));

  /** `known` are shown, and can't be picked again. */
  return async function pickMembers(known: readonly Known[], isPersonalCorp: boolean): Promise<readonly TreeEntry[]> {
    // Ids are unique within a kind only: a colleague and a department can both be 5, and Halyx
    // takes them apart.
    const idsOf = (isDepartment: boolean): readonly string[] =>
      known.filter(({ type }) => (type === MemberType.department) === isDepartment).map(({ id }) => id);
    const title = "选择空间联系人";
    if (!store.state.config.isSupportContactByHalyx) {
      const picked = await pickContacts({ title, knownIds: known.map(({ id }) => id) });
      return isOpen ? picked.map((one) => entryOf(one, "")) : [];
    }
    try {
      const { result } = await adapter.appIpcRequest<{ result?: readonly DirectoryEntry[] }>("halyx/selectContactsForNimbra", {
        disabledUserIds: idsOf(false),
        disabledDepartmentIds: idsOf(true),
        ...adapter.getPointXY(),
        title: translate(title),
        showRecentConvs: false,
        showCircleUsers: !isPersonalCorp,
        showExternalUsers: false,
        showTalkoraUsers: false,
        showConversationUsers: true,
      });
      // Asked for after the choice has been made; if it fails, the entries are made with an empty
      // address and the choice isn't lost.
      const driveServer = (await invoke("RestManager.getAdminServerConfigBashUrl").catch(() => "")) ?? ""; // logged there
      // An answer without a list counts as nobody picked.
      return isOpen && Array.isArray(result) ? result.map((picked: DirectoryEntry) => entryOf(picked, driveServer)) : [];
    } catch (error) {
      logger.error("selectContactsFromHalyx err:", error);
      // Once the dialog is closed a failure goes to the log alone.
      if (isOpen) tellFailure(error);
      return [];
    }
  };
}
