/*
 * Turns an error that ended the start into a translated desktop notice, with texts loaded here for
 * the system's language or else Chinese.
 */
import { loadTexts } from "@/common/texts/loadTexts";
import { createTranslator } from "@/common/texts/translator";
import { showNotice } from "@/desktop/system/notifications";
import { findLanguage } from "@/main/account/SettingController";
import { systemLocale } from "@/main/lib/systemLocale";

const forbidden: readonly unknown[] = ["EACCES", "EPERM", "EROFS"];

/** The program ends before it has a window that could say why: the desktop says it. */
export async function tellFailedStart(error: unknown, profile: string): Promise<void> {
  const texts = await loadTexts(findLanguage(systemLocale()) ?? "zh-CN");
  const { translate } = createTranslator((key) => texts.get(key));
  // A thrown string has neither field, so its own text becomes the message and the code stays
  // undefined, which matches nothing in the list.
  const { code, message = String(error) } = error as Partial<NodeJS.ErrnoException>;
  const reason = forbidden.includes(code) ? translate("没有权限读写{x}", { x: profile }) : message;
  await showNotice(translate("Nimbra无法启动"), reason);
}
