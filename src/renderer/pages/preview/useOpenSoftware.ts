import { computed, shallowRef, watch } from "vue";
import { useI18n } from "@/renderer/i18n/i18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/** Takes pictures of the screen, and says that it opens them. */
const snippingTool = "截图和草图";

/** The program that opens files with that extension, and the button that leads to it. */
export function useOpenSoftware(extension: () => string) {
  const { Api } = usePlatform();
  const { translate } = useI18n();
  const logger = new Logger("renderer/preview/useOpenSoftware");
  const openSoftwareName = shallowRef("");

  watch(
    extension,
    async (wanted, _before, onCleanup) => {
      let isOver = false;
      onCleanup(() => (isOver = true));
      openSoftwareName.value = "";
      if (!wanted) return;
      try {
        const names = (await (await Api.getWindowsPlatformApi()).getFileTypeOpenList(wanted)) ?? [];
        if (!isOver) openSoftwareName.value = names.find((name) => name !== snippingTool) ?? "";
      } catch (error) {
        logger.warn("the program for such files is not known", error);
      }
    },
    { immediate: true },
  );

  const openText = computed(() => {
    const { value: x } = openSoftwareName;
    if (!x) return translate("使用默认应用打开");
    return translate(/^[A-Za-z]+$/.test(x) ? "使用 {x} 打开" : '使用 "{x}" 打开', { x });
  });
  return { openSoftwareName, openText };
}
