import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { BoxOptions } from "@/renderer/components/overlay/messages";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { usePlatform } from "@/renderer/platform/platform";

/** Asks before a deletion, and says what would be lost by it: the recycle bin has what the server had last. */
export function useLostEdits() {
  const { Api } = usePlatform();
  const { translate } = useI18n();
  const messages = useMessages();

  return async function confirmDeletion(question: BoxOptions, files: readonly UIFileItem[]): Promise<boolean> {
    const keys = files.flatMap(({ fileItemId }) => fileItemId ?? []);
    const send = async (): Promise<boolean> => (await Api.sendEdits(keys).catch(() => false)) !== false;
    const loss = translate("最新的修改尚未上传，删除后无法从回收站找回");
    const warning = { ...question, desc: `${translate(question.desc ?? "")}\n${loss}` };
    if (await send()) {
      if ((await messages.confirm(question)) !== "confirm") return false;
      if (await send()) return true; // what was saved while the question was open, too
    }
    return (await messages.confirm(warning)) === "confirm";
  };
}
