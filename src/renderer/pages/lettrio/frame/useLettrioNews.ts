import { onScopeDispose, reactive } from "vue";
import type { WindowMessages } from "@/common/constants/windowMessages";
import { useAdvertRefresh } from "@/renderer/notices/useAdvertRefresh";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { systemType } from "@/renderer/update/systemType";

const dayMs = 86_400_000;

/** What the window tells a member by itself: new versions, notices of the server, and once the offer of a shortcut. */
export function useLettrioNews() {
  const { Api, EventsCenter, Logic } = usePlatform();
  const logger = new Logger("renderer/pages/lettrio/useLettrioNews");
  const getAdConfigFromServer = useAdvertRefresh("lettrio");

  const state = reactive({
    isShowForceUpdateDialog: false,
    isForceUpdate: false,
    isHotUpdate: false,
    hotUpdateInfo: undefined as Parameters<WindowMessages["hotUpdate"]>[0] | undefined,
    showShortcutDialog: false,
  });

  async function checkoutForUpdate(): Promise<void> {
    const halyxVersion = (await Api.getHalyxVersion()) ?? "";
    const program = { appVersion: Logic.getPackageVersion(), systemType: systemType(), halyxVersion };
    const answer = await Api.checkoutForUpdate(program);
    if (answer?.force) Object.assign(state, { isShowForceUpdateDialog: true, isForceUpdate: true, isHotUpdate: false });
  }
  checkoutForUpdate().catch((error: unknown) => logger.warn("no news of versions", error));
  useShellEvent(EventsCenter.hotUpdate, (_event, hotUpdateInfo) =>
    Object.assign(state, { isShowForceUpdateDialog: true, isHotUpdate: true, hotUpdateInfo }),
  );

  const refreshAdverts = (): void =>
    void getAdConfigFromServer().catch((error: unknown) => logger.warn("getAdConfigFromServer -> error", error));
  refreshAdverts();
  const timer = setInterval(refreshAdverts, dayMs);
  onScopeDispose(() => clearInterval(timer));

  useShellEvent(EventsCenter.lettrioWindowShow, () => {
    Logic.lettrioShortcutDialogShouldShow()
      .then((isDue) => (state.showShortcutDialog = isDue))
      .catch(() => {}); // logged by the client
  });

  void Api.oss({ itemname: "doc_homepage_view", CropID: Logic.getCorpInfo().corpid }, { biz: "lettrio" });
  return state;
}
