import { useRoute } from "vue-router";
import { SpaceType } from "@/common/wire/spaces";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/useStore";

/** Counts the views of the drive's pages, by kind. */
export function usePageExposure() {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const route = useRoute();

  function channel(): string {
    if (store.getters.folder_curSpace.type === SpaceType.spaceSelf) return "mine";
    return route.name === "recent" || route.name === "search" ? route.name : "shared";
  }

  return {
    reportPageExposure({ keyword = "" }: { readonly keyword?: string } = {}): void {
      const channel1 = channel();
      const record = {
        itemname: "n_drive_view",
        corpid: Logic.getCorpInfo().corpid,
        channel1,
        extra2: channel1 === "shared" ? store.state.folder.curSpaceId : "",
        extra3: channel1 === "search" ? keyword : "",
      };
      void Api.oss(record, { biz: "new_report" });
    },
  };
}
