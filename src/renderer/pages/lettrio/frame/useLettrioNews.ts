/*
 * Starts three independent things when the window is set up: the check for an update, the daily
 * refresh of adverts, and the question whether the shortcut dialog is due. Their outcome for the
 * view meets in one reactive `state`; it also reports the view of the home page once.
 */
import { onScopeDispose, reactive } from "vue";
import { useAdvertRefresh } from "@/renderer/adverts/useAdvertRefresh";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useUpdateOffer } from "@/renderer/update/useUpdateOffer";
import { TimerHelper } from "@/renderer/utils/TimerHelper";

/** What the window tells a member by itself: new versions, notices of the server, and once the offer of a shortcut. */
export function useLettrioNews() {
  const { Api, EventsCenter, Logic } = usePlatform();
  const logger = new Logger("renderer/pages/lettrio/useLettrioNews");
  const getAdConfigFromServer = useAdvertRefresh("lettrio");

  const { offer, checkoutForUpdate } = useUpdateOffer();
  void checkoutForUpdate();
  const state = reactive({ offer, showShortcutDialog: false });

  // A failure is only logged, and the timer tries again a day later.
  const refreshAdverts = (): void =>
    void getAdConfigFromServer().catch((error: unknown) => logger.warn("getAdConfigFromServer -> error", error));
  refreshAdverts();
  const timer = TimerHelper.repeat("1 days", refreshAdverts);
  // The timer would outlive the component without this.
  onScopeDispose(() => TimerHelper.clear(timer));

  useShellEvent(EventsCenter.lettrioWindowShow, () => {
    // Asked anew at each showing, so a later "not due" also takes the dialog's flag back.
    Logic.lettrioShortcutDialogShouldShow()
      .then((isDue) => (state.showShortcutDialog = isDue))
      .catch(() => {}); // logged by the client
  });

  void Api.oss({ itemname: "doc_homepage_view", CropID: Logic.getCorpInfo().corpid }, { biz: "lettrio" });
  return state;
}
