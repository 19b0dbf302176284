import { reactive } from "vue";
import type { WindowMessages } from "@/common/constants/windowMessages";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { systemType } from "@/renderer/update/systemType";

/** What the dialog of a window has to offer. */
type Offer = {
  isShowForceUpdateDialog: boolean;
  isHotUpdate: boolean;
  hotUpdateInfo: Parameters<WindowMessages["hotUpdate"]>[0] | undefined;
};

/** New scripts that are here already are offered every hour, but never in the middle of another offer. */
export function useHotUpdateOffer(offer: Offer): void {
  const { EventsCenter } = usePlatform();
  useShellEvent(EventsCenter.hotUpdate, (_event, hotUpdateInfo) => {
    if (!offer.isShowForceUpdateDialog)
      Object.assign(offer, { isShowForceUpdateDialog: true, isForceUpdate: false, isHotUpdate: true, hotUpdateInfo });
  });
}

/** Whether a newer version has to be offered in a window for documents, and what that is. */
export function useUpdateOffer() {
  const { Api, Logic } = usePlatform();
  const logger = new Logger("renderer/update/useUpdateOffer");
  const offer = reactive({
    isShowForceUpdateDialog: false,
    isForceUpdate: false,
    isHotUpdate: false,
    hotUpdateInfo: undefined as Offer["hotUpdateInfo"],
  });
  useHotUpdateOffer(offer);

  async function checkoutForUpdate(): Promise<void> {
    try {
      const halyxVersion = (await Api.getHalyxVersion()) ?? "";
      const program = { appVersion: Logic.getPackageVersion(), systemType: systemType(), halyxVersion };
      const answer = await Api.checkoutForUpdate(program);
      if (answer?.force) Object.assign(offer, { isShowForceUpdateDialog: true, isForceUpdate: true, isHotUpdate: false });
    } catch (error) {
      logger.warn("no news of versions", error);
    }
  }
  return { offer, checkoutForUpdate };
}
