import { shallowRef, watch } from "vue";
import { lazyParts } from "@/renderer/pages/index/lazyParts";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** What the program shows a member once: how it is used, and the offer of a shortcut on the desktop. */
export function useGuide() {
  const { EventsCenter, Logic, Setting } = usePlatform();
  const logger = new Logger("useGuide");
  const store = useStore();
  const isShowGuide = shallowRef(false);
  const showShortcutDialog = shallowRef(false);

  const isGuideDue = shallowRef(false);
  async function startGuide(): Promise<void> {
    isGuideDue.value = (await Setting.fetchUserSettingByLocal())?.hadShownNewGuidePage === 0;
  }
  /** Whoever shares a space with colleagues knows the drive, only this machine doesn't know it. */
  const isNewcomer = (): boolean =>
    store.state.folder.spaceList.length > 0 && store.getters.folder_spaceListWithoutPersonalSpace.length === 0;
  watch(
    () => isGuideDue.value && isNewcomer(),
    (isWanted) => {
      if (!isWanted) return;
      isShowGuide.value = true;
      isGuideDue.value = false;
    },
  );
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
