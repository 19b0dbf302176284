import { shallowRef, watch } from "vue";
import { lazyParts } from "@/renderer/pages/index/lazyParts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** What the program shows a member once: how it is used, and the offer of a shortcut on the desktop. */
export function useGuide() {
  const { EventsCenter, Logic, Setting } = usePlatform();
  const logger = new Logger("renderer/pages/index/App");
  const isShowGuide = shallowRef(false);
  const showShortcutDialog = shallowRef(false);

  async function startGuide(): Promise<void> {
    const setting = await Setting.fetchUserSettingByLocal();
    isShowGuide.value = setting?.hadShownNewGuidePage === 0;
  }
  if (lazyParts.Guide) startGuide().catch((error: unknown) => logger.warn("the guide is left out", error));
  watch(isShowGuide, (isShown) => {
    if (!isShown) void Setting.updateUserSettingByLocal({ hadShownNewGuidePage: 1 }).catch(() => {}); // logged by the client
  });

  useShellEvent(EventsCenter.nimbraWindowShow, () => {
    if (!lazyParts.ShortcutDialog) return;
    Logic.nimbraShortcutDialogShouldShow()
      .then((isDue) => (showShortcutDialog.value = isDue))
      .catch(() => {}); // logged by the client
  });

  return { isShowGuide, showShortcutDialog };
}
