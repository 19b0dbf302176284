/*
 * Reads the service's configuration at once and whenever the window is shown, commits it to the
 * store, and derives the offer from there, so the result follows later commits by others as well.
 */
import { computed, type ComputedRef } from "vue";
import type { ServiceSettings } from "@/common/store/modules/config";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Whether the company, or a developer, offers to import documents. */
export function useImportOffer(): ComputedRef<boolean> {
  const { EventsCenter, invoke } = usePlatform();
  const store = useStore();

  async function getDocImportConfig(): Promise<void> {
    const config = await invoke.invokeForbidCancelWhenRouteChange("ConfigManager.getConfig");
    // An answer without `service_config` leaves the store untouched.
    if (config?.service_config) store.commit("updateGlobalConfig", config.service_config as ServiceSettings);
  }
  const refresh = (): void => void getDocImportConfig().catch(() => {}); // logged by the client; what was known holds
  useShellEvent(EventsCenter.lettrioWindowShow, refresh);
  refresh();

  return computed(() => {
    const { importDocButtonVisible, serviceConfig } = store.state.config;
    // Either flag is enough; the company's must be exactly `true`.
    return importDocButtonVisible || serviceConfig.importDocButtonVisible === true;
  });
}
