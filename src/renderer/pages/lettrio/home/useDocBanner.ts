/*
 * Asks the documents service for its banner and form entry, at setup and whenever the window is
 * shown, and copies the answer into two reactive objects that the view reads. `openLink` then
 * decides by address and flag which browser a link goes to, and `formsElsewhere` uses it for the
 * form entry.
 */
import { computed, reactive } from "vue";
import type { DocBanner } from "@/common/contract/documentServices";
import { readDocumentAddress } from "@/common/wire/documents";
import { useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

type Link = { readonly url: string; readonly isOpenLettrioWebview: boolean };

/** What the documents service shows above the list, and its entry to forms. A failure leaves both as they were. */
export function useDocBanner() {
  const { EventsCenter, invoke, Logic } = usePlatform();
  const { schemaAdpterUtils } = useSchemaAdpter();
  const logger = new Logger("renderer/pages/lettrio/Home");

  const bannerConfig = reactive({ bgColor: "", imgUrl: "", icon: "", url: "", visible: false, isOpenLettrioWebview: false });
  const toolbarItemConfig = reactive({ visible: true, icon: "", url: "", title: "收集表", isOpenLettrioWebview: true });

  function take({ banner, form }: DocBanner): void {
    // The two parts come independently: one that is missing from the answer keeps its former
    // values.
    if (banner) {
      const { open: visible, bg_color: bgColor, left_img: imgUrl, right_img: icon, jump_url: url } = banner;
      Object.assign(bannerConfig, { visible, bgColor, imgUrl, icon, url });
      // One answer of type 1 is enough: the flag then stays true through later answers.
      bannerConfig.isOpenLettrioWebview ||= banner.type === 1;
    }
    if (form) {
      const { open: visible, icon, jump_url: url, title } = form;
      Object.assign(toolbarItemConfig, { visible, icon, url, title });
      toolbarItemConfig.isOpenLettrioWebview ||= form.type === 1;
    }
  }

  async function getBannerConfig(): Promise<void> {
    // A language that can't be read must not cost the banner, so the request goes out with
    // "zh-CN".
    const language = await Logic.halyx_getHalyxLangConfig().catch(() => "zh-CN"); // logged there
    const answer = await invoke.invokeForbidCancelWhenRouteChange("DocManager.getBannerInfo", { language });
    if (answer) take(answer);
  }
  const refresh = (): void => void getBannerConfig().catch((error: unknown) => logger.warn("no news of the banner", error));
  useShellEvent(EventsCenter.lettrioWindowShow, refresh);
  refresh();

  function openLink({ url, isOpenLettrioWebview }: Link): Promise<void> {
    if (!isOpenLettrioWebview) return schemaAdpterUtils.handleOpenDefaultBrowser(url);
    // In the inner browser nobody is signed in to documents.
    return readDocumentAddress(url) ? schemaAdpterUtils.handleLink(url, "lettrio") : schemaAdpterUtils.handleInnerLink(url);
  }
  /** Where the company has members make forms, if not here. */
  const formsElsewhere = computed(() => {
    const { url } = toolbarItemConfig;
    // Undefined without a url, or when the url is a documents address whose page is "newForm". An
    // address that isn't one of documents has no page, and so counts as elsewhere.
    return url && readDocumentAddress(url)?.page !== "newForm" ? () => void openLink(toolbarItemConfig) : undefined;
  });
  return { bannerConfig, toolbarItemConfig, formsElsewhere, openLink };
}
