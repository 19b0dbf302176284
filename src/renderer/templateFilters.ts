import { shallowRef, type Plugin } from "vue";
import type { I18n } from "@/renderer/i18n/i18n";
import { createTimeTexts, type TimeTexts } from "@/renderer/utils/timeTexts";

/** What every template may call without importing it. */
type TemplateFilters = TimeTexts & {
  readonly translate: I18n["translate"];
  /** The name of a space, or a path that begins with one: the built-in ones are told in the member's language. */
  readonly $tSpaceName: (name: string) => string;
};

declare module "vue" {
  interface ComponentCustomProperties extends TemplateFilters {}
}

/** The server names the member's own space in one language. */
const builtInSpace = /^(?:我的文件|个人空间|最近浏览)(?=\/|$)/;

export const translateSpaceName = (name: string, translate: (text: string) => string): string =>
  name.replace(builtInSpace, (space) => translate(space));

export const templateFilters = (i18n: I18n): Plugin => ({
  install(app) {
    // "Just now" would stand there for as long as nothing else changes.
    const minute = shallowRef(Date.now());
    const timer = setInterval(() => (minute.value = Date.now()), 60_000);
    app.onUnmount(() => clearInterval(timer));
    const filters: TemplateFilters = {
      ...createTimeTexts(i18n, () => Math.max(minute.value, Date.now())),
      translate: i18n.translate,
      $tSpaceName: (name) => translateSpaceName(name, i18n.translate),
    };
    Object.assign(app.config.globalProperties, filters);
  },
});
