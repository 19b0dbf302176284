/*
 * Looks up which program the system offers for an extension and words the button after it. A
 * change of extension clears the name and starts a new lookup; the name and the text follow once
 * it has answered.
 */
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
  // The latest lookup, kept so that hasOpenSoftware can wait for it. find turns failures into "",
  // so awaiting this does not throw.
  let finding = Promise.resolve("");

  async function find(wanted: string): Promise<string> {
    if (!wanted) return "";
    try {
      const names = (await (await Api.getWindowsPlatformApi()).getFileTypeOpenList(wanted)) ?? [];
      return names.find((name) => name !== snippingTool) ?? "";
    } catch (error) {
      logger.warn("the program for such files is not known", error);
      return "";
    }
  }

  watch(
    extension,
    async (wanted, _before, onCleanup) => {
      let isOver = false;
      // A slow answer for the previous extension must not overwrite the name for the present one.
      onCleanup(() => (isOver = true));
      openSoftwareName.value = "";
      finding = find(wanted);
      const name = await finding;
      if (!isOver) openSoftwareName.value = name;
    },
    { immediate: true },
  );

  const openText = computed(() => {
    const { value: x } = openSoftwareName;
    if (!x) return translate("使用默认应用打开");
    // Only a name made of Latin letters alone goes without quotes: Viewer stays bare, while
    // "Viewer 2" gets them for its space and digit.
    return translate(/^[A-Za-z]+$/.test(x) ? "使用 {x} 打开" : '使用 "{x}" 打开', { x });
  });
  return {
    openSoftwareName,
    openText,
    /** Waits for the system's answer. */
    hasOpenSoftware: async () => (await finding) !== "",
  };
}
