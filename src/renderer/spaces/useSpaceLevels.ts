import { computed } from "vue";
import { AuthType } from "@/renderer/items/DriveConstants";
import { belongsToLinkedCompany, type TreeEntry } from "@/renderer/members/authMemberTree";
import { spaceLevelItems, type LevelItem } from "@/renderer/members/levelMenu";
import { useStore } from "@/renderer/platform/useStore";

/** Whoever comes from another company is let in to read, not to change anything. */
export const isOfOtherCompany = (entry: TreeEntry): boolean => Boolean(entry.corpName) || belongsToLinkedCompany(entry);

export const removalItem = (isDepartment: boolean): LevelItem => ({
  key: AuthType.kNoAuth,
  value: isDepartment ? "移除成员组" : "移除成员",
  multipleValue: "移除所选成员",
});

/** What can be given in the spaces of the member's company, the highest level first. */
export function useSpaceLevels() {
  const store = useStore();
  const isPersonalCorp = computed(() => store.state.account.corpItem.corpInfo?.is_personal_corp ?? false);
  const levels = computed(() => {
    const hasPreview = store.getters.isSupportPreviewAuth && !isPersonalCorp.value;
    return spaceLevelItems.filter(({ key }) => hasPreview || key !== AuthType.kPreviewOnly);
  });
  return { isPersonalCorp, levels };
}
