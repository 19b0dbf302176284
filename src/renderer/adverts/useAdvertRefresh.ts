import type { AdvertFace } from "@/common/store/modules/advert";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Answers what brings the notices of a face up to date. It fails where the server does not answer, and changes nothing then. */
export function useAdvertRefresh(face: AdvertFace): () => Promise<void> {
  const { invoke } = usePlatform();
  const store = useStore();
  return async function getAdConfigFromServer() {
    const { formatAdConfig } = await import("@/renderer/adverts/formatAdConfig");
    const popUps = await invoke.invokeForbidCancelWhenRouteChange("ConfigManager.getAdConfig");
    // Read only now: the other face, or a click, may have changed it meanwhile.
    store.commit("updateAdStatusMap", formatAdConfig(popUps, store.state.advert.adStatusMap, face));
  };
}
