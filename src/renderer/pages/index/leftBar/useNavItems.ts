/*
 * Builds the entries above the shared spaces as a computed list that follows the store. Recent is
 * there from the start, while the personal and team spaces join once the store has them.
 * findPersonalSpace is exported because the removal of a space falls back on it, too.
 */
import { computed, type ComputedRef } from "vue";
import type { SpaceItem } from "@/common/contract/spaceItem";
import type { PageStore } from "@/common/store/PageStore";
import { SpaceType } from "@/common/wire/spaces";
import type { IconName } from "@/renderer/components/icons";
import { navItemId } from "@/renderer/items/DriveConstants";
import { translateSpaceName } from "@/renderer/templateFilters";

/**
 * The id is that of the space, or a constant for recent; elementId stays the same whichever space
 * the entry stands for.
 */
type NavItem = { readonly id: string; readonly elementId: string; readonly name: string; readonly icon: IconName };

/** What stands above the shared spaces. */
export function useNavItems(store: PageStore, translate: (text: string) => string): ComputedRef<NavItem[]> {
  return computed(() => {
    const items: NavItem[] = [{ id: navItemId.recent, elementId: "recentSpace", name: translate("最近浏览"), icon: "recent" }];
    const personal = findPersonalSpace(store.state.folder.spaceList);
    if (personal) {
      const name = translateSpaceName(personal.name || "我的文件", translate);
      items.push({ id: personal.id, elementId: "personalSpace", name, icon: "personal" });
    }
    const teamShare = store.getters.folder_teamShareSpace;
    // An empty id means that there is no such space; corpInfo may still be absent, which also
    // hides the entry.
    if (teamShare.id && store.state.account.corpItem.corpInfo?.is_personal_corp) {
      items.push({ id: teamShare.id, elementId: "teamShareSpace", name: translate(teamShare.name || "全员共享"), icon: "team" });
    }
    return items;
  });
}

export const findPersonalSpace = (spaces: readonly SpaceItem[]): SpaceItem | undefined =>
  spaces.find((space) => space.type === SpaceType.spaceSelf);
