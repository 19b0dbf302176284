import type { TextValues } from "@/common/texts/translator";
import { useI18n } from "@/renderer/i18n/i18n";

/** Texts for a personal company, which is a team of members and not an organization of colleagues. */
export function useTeamWording(isPersonalCorp: () => boolean) {
  const { translate } = useI18n();
  const reword = (key: string): string => (isPersonalCorp() ? key.replaceAll("企业", "团队").replaceAll("同事", "成员") : key);
  return { tValue: (key: string, values?: TextValues): string => translate(reword(key), values) };
}
