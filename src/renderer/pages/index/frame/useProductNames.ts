import { useRouter } from "vue-router";
import { useI18n } from "@/renderer/i18n/i18n";
import { readRewordedTexts } from "@/renderer/startI18n";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/** The company may give the program another name while it runs. Each change of page asks, and none waits for the answer. */
export function useProductNames(): void {
  const platform = usePlatform();
  const i18n = useI18n();
  const router = useRouter();
  const logger = new Logger("renderer/router");

  router.afterEach((to, from) => {
    if (to.path === from.path || !from.params.id) return; // at its start the page asks anyway
    readRewordedTexts(platform)
      .then(i18n.reword)
      .catch((error: unknown) => logger.warn("the products keep their names", error));
  });
}
