import { defineAsyncComponent, onScopeDispose } from "vue";
import { useDialogs } from "@/renderer/components/overlay/overlays";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** Read when somebody asks for them. */
const SettingsDialog = defineAsyncComponent(() => import("@/renderer/pages/index/settings/SettingsDialog.vue"));
const MovingDialog = defineAsyncComponent(() => import("@/renderer/pages/index/settings/MovingDialog.vue"));

/** Settings of members who sign in without Halyx; the others have them there. */
export function useSettings() {
  const { EventsCenter, Sse, standAlone } = usePlatform();
  const { openDialog } = useDialogs();

  let settings: ReturnType<typeof openDialog> | undefined;
  async function openSettings(): Promise<void> {
    if (!(await standAlone.checkIsStandalongLogin()) || settings) return;
    settings = openDialog(SettingsDialog, {});
    void settings.closed.then(() => (settings = undefined));
  }
  useShellEvent(EventsCenter.showSetting, () => void openSettings());

  /** Nothing in the window may touch the drive while it moves. */
  let moving: ReturnType<typeof openDialog> | undefined;
  const endMove = (): void => {
    moving?.close();
    moving = undefined;
  };
  onScopeDispose(Sse.on("migrate_start", () => (moving ??= openDialog(MovingDialog, {}))));
  onScopeDispose(Sse.on("migrate_complete", endMove));
  onScopeDispose(Sse.on("reopened", endMove)); // the service that moved it is gone

  return { openSettings };
}
