import { onScopeDispose } from "vue";
import { useI18n } from "@/renderer/i18n/i18n";
import { entryOf, MemberType, type TreeEntry } from "@/renderer/members/authMemberTree";
import type { DirectoryEntry } from "@/renderer/platform/api/halyx";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { usePreloadAdapter } from "@/renderer/platform/PreloadAdapter";

type Known = Pick<TreeEntry, "id" | "type">;

const logger = new Logger("useMemberPicker");

/** Lets the member pick people for a space in Halyx. Nobody is picked once the dialog that asks is closed. */
export function useMemberPicker() {
  const { invoke } = usePlatform();
  const adapter = usePreloadAdapter();
  const { translate } = useI18n();
  let isOpen = true;
  onScopeDispose(() => (isOpen = false));

  /** `known` are shown, and can't be picked again. */
  return async function pickMembers(known: readonly Known[], isPersonalCorp: boolean): Promise<readonly TreeEntry[]> {
    const idsOf = (isDepartment: boolean): readonly string[] =>
      known.filter(({ type }) => (type === MemberType.department) === isDepartment).map(({ id }) => id);
    try {
      const { result } = await adapter.appIpcRequest<{ result?: readonly DirectoryEntry[] }>("halyx/selectContactsForNimbra", {
        disabledUserIds: idsOf(false),
        disabledDepartmentIds: idsOf(true),
        ...adapter.getPointXY(),
        title: translate("选择空间联系人"),
        showRecentConvs: false,
        showCircleUsers: !isPersonalCorp,
        showExternalUsers: false,
        showTalkoraUsers: false,
        showConversationUsers: true,
      });
      const driveServer = (await invoke("RestManager.getAdminServerConfigBashUrl").catch(() => "")) ?? ""; // logged there
      return isOpen && Array.isArray(result) ? result.map((picked: DirectoryEntry) => entryOf(picked, driveServer)) : [];
    } catch (error) {
      logger.error("selectContactsFromHalyx err:", error);
      return [];
    }
  };
}
