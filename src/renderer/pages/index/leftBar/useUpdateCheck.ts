/*
 * Asks for new versions when the account becomes known and at set hours, and turns the answer into
 * one reactive `state` for the view. A forced update comes first, then a Halyx that is too old,
 * then an ordinary offer. Two bus events reach the same results without a check: one shows the
 * Halyx notice, the other the update dialog.
 */
import { onScopeDispose, reactive, watch } from "vue";
import { pageChannels } from "@/common/constants/pageChannels";
import { halyxDownload } from "@/common/packageFacts";
import { useBus } from "@/renderer/bus/bus";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { offeredVersion } from "@/renderer/update/offeredVersion";
import { systemType } from "@/renderer/update/systemType";
import { useHotUpdateOffer } from "@/renderer/update/useUpdateOffer";

const hourMs = 3_600_000;
/** Hours after the start, and again after each day. */
const checkedHours = [1, 2, 4, 8, 12];

/** Looks for new versions of the program, and for a Halyx that has grown too old for it. */
export function useUpdateCheck() {
  const { Api, invoke, Logic, Setting } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { alert } = useMessages();
  const logger = new Logger("useUpdateCheck");

  const state = reactive({
    isShowForceUpdateDialog: false,
    isForceUpdate: false,
    isAdvanceUpdate: false,
    isHotUpdate: false,
    hotUpdateInfo: undefined,
    isShowUpdateVersionEntry: false,
    isShowUpdateRedPoint: false,
  });

  useHotUpdateOffer(state);

  let isAsking = false;
  async function askForHalyx(): Promise<void> {
    // Checks and the bus can both ask while the notice is open; the second request is dropped
    // instead of stacking another notice.
    if (isAsking) return;
    isAsking = true;
    await alert({
      message: "",
      desc: "当前Halyx版本过低，可能影响Nimbra和Lettrio的正常使用，请升级Halyx。",
      confirmButtonText: "立即升级",
    });
    isAsking = false;
    // Runs once the notice has closed, first the download page, then the message to the shell.
    await Logic.openExternalBrowser(halyxDownload);
    window.desktop.send(pageChannels.needUpdateHalyxByQuit);
  }

  async function checkoutForUpdate(): Promise<void> {
    const appVersion = Logic.getPackageVersion();
    const halyxVersion = (await Api.getHalyxVersion()) ?? "";
    const uin = String(store.state.account.uin);
    const program = { ...Logic.getCorpInfo(), uin, appVersion, systemType: systemType(), halyxVersion };
    const answer = await invoke.invokeForbidCancelWhenRouteChange("autoUpdateManager.debounceCheckoutForUpdate", program);
    const offered = offeredVersion(answer ?? {}, appVersion);
    // The order matters: a forced update hides the Halyx notice, and either of them keeps the
    // ordinary entry from being set.
    if (answer?.force) Object.assign(state, { isShowForceUpdateDialog: true, isForceUpdate: true, isHotUpdate: false });
    else if (answer?.needUpdateHalyx) await askForHalyx();
    else if (offered) {
      state.isShowUpdateVersionEntry = true;
      const setting = await Setting.fetchUserSettingByLocal();
      // The red point stays away if the stored setting already names the offered version; a newer
      // offer brings it back.
      state.isShowUpdateRedPoint = setting?.checkedUpdateVersion !== offered;
    }
    await Logic.checkUpdateMenu();
  }
  // Failures end here in the log, so a timer or watcher never leaves a rejection unhandled.
  const check = (): void => void checkoutForUpdate().catch((error: unknown) => logger.warn("no news of versions", error));

  watch(
    () => store.getters.account_hadInit,
    (isKnown) => isKnown && check(),
    { immediate: true },
  );
  let hours = 0;
  const timer = setInterval(() => {
    // Runs from 1 to 24 and starts over: the 24th tick gives 24, the 25th gives 1, so checks fall
    // at 1, 2, 4, 8, 12, then 25, 26 and so on.
    hours = (hours % 24) + 1;
    if (checkedHours.includes(hours)) check();
  }, hourMs);
  onScopeDispose(() => clearInterval(timer));
  bus.on("leftbar_showDownloadHalyx", () => void askForHalyx());
  bus.on("showAdvanceUpdate", () =>
    Object.assign(state, { isShowForceUpdateDialog: true, isAdvanceUpdate: true, isHotUpdate: false }),
  );

  return state;
}
