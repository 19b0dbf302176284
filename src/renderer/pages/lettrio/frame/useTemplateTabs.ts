import { computed, shallowRef } from "vue";
import { useRoute, useRouter } from "vue-router";
import { usePlatform } from "@/renderer/platform/platform";

/** A kind of templates, as the query of the store names it. */
type Tab = { readonly name: string; readonly type: "doc" | "xls" | "form" | "custom" };

const tabs: readonly Tab[] = [
  { name: "文档模板", type: "doc" },
  { name: "表格模板", type: "xls" },
  { name: "收集表模板", type: "form" },
  { name: "自定义模板", type: "custom" },
];

/** The tabs of the template store stand in the window's header. */
export function useTemplateTabs() {
  const { Api, Logic, standAlone } = usePlatform();
  const route = useRoute();
  const router = useRouter();
  const currentTab = computed(() => String(route.query["focusTab"] ?? "doc"));

  /** Without Halyx the store is all that this window has. */
  const canGoBack = shallowRef(false);
  void standAlone.checkIsStandalongLogin().then((isStandalone) => (canGoBack.value = !isStandalone));

  async function toggleTmlList({ type }: Tab): Promise<void> {
    if (type === "custom" && currentTab.value !== "custom") {
      const { corpid } = Logic.getCorpInfo();
      void Api.oss({ itemname: "n_enter_custemp", corpid, channel1: "pc" }, { biz: "new_report" });
    }
    await router.push({ name: "templateStore", query: { ...route.query, focusTab: type } });
  }

  return { tabs, currentTab, toggleTmlList, canGoBack };
}
