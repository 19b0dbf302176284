/*
 * Fills the row of document templates, first from the member's storage and then from the server.
 * Recently opened ones lead, and recommended ones are fetched only when there are fewer than
 * twenty. It runs once at the start and again when the window is shown; a missing answer or a
 * failure leaves the former row as it was.
 */
import { shallowRef } from "vue";
import type { DocTemplate, DocTemplateLists } from "@/common/contract/documentServices";
import { memberStorage } from "@/renderer/pages/lettrio/memberStorage";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

/** No window is so wide that it shows more of them. */
const mostTemplates = 20;

const recommended = ({ tpl_word_item, tpl_excel_item, tpl_form_item }: DocTemplateLists): readonly DocTemplate[] =>
  [...tpl_word_item, ...tpl_excel_item, ...tpl_form_item].flatMap(({ tpl_item }) => tpl_item);

/** The templates that the member has used last, then those of the server. */
export function useTemplateRow() {
  const { EventsCenter, invoke, Logic } = usePlatform();
  const { invokeForbidCancelWhenRouteChange: ask } = invoke;
  const logger = new Logger("renderer/pages/lettrio/Home");
  const storage = memberStorage<readonly DocTemplate[]>("nimbraTml", Logic);
  const tmlList = shallowRef<readonly DocTemplate[]>(storage.read() ?? []);

  async function getTmlList(): Promise<void> {
    const opened = await ask("DocManager.getRecentOpenDocTmlList");
    if (!opened) return;
    const found = [...opened.tpl_open_item];
    if (found.length < mostTemplates) {
      const others = await ask("DocManager.getRecommendDocTmlList");
      if (!others) return;
      found.push(...recommended(others));
    }
    // A Map keeps the place of the first entry with an id but the value of the last. So 15 recent
    // and 10 recommended ones that share 3 ids give 22, the recent ones still in front, and the
    // cut leaves 20.
    tmlList.value = [...new Map(found.map((template) => [template.tpl_id, template])).values()].slice(0, mostTemplates);
    storage.write(tmlList.value);
  }
  const refresh = (): void => void getTmlList().catch((error: unknown) => logger.warn("the templates may be old", error));
  useShellEvent(EventsCenter.lettrioWindowShow, refresh);
  refresh();

  return { tmlList };
}
