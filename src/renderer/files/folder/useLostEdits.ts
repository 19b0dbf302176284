import type { UIFileItem } from "@/common/contract/uiFileItem";
import type { BoxOptions } from "@/renderer/components/overlay/messages";
import { useI18n } from "@/renderer/i18n/i18n";
import { usePlatform } from "@/renderer/platform/platform";

/** Adds to the question before a deletion what would be lost by it: the recycle bin has what the server had last. */
export function useLostEdits() {
  const { Api } = usePlatform();
  const { translate } = useI18n();
  return async function withLostEdits(question: BoxOptions, files: readonly UIFileItem[]): Promise<BoxOptions> {
    const keys = files.flatMap(({ fileItemId }) => fileItemId ?? []);
    const areSent = await Api.sendEdits(keys).catch(() => false);
    if (areSent !== false) return question;
    return { ...question, desc: `${translate(question.desc ?? "")}\n${translate("最新的修改尚未上传，删除后无法从回收站找回")}` };
  };
}
