/*
 * Asks the service at set hours whether a newer program is offered and keeps the result in a
 * reactive state for the window's dialogs and marks. `checkoutForUpdate` decides between a forced
 * update, a request to renew Halyx and a mere offer. The offered version is kept beside the state,
 * so that opening the update dialog can store it as seen. The timers end with the scope that
 * called this.
 */
import { onScopeDispose, reactive } from "vue";
import { pageChannels } from "@/common/constants/pageChannels";
import { halyxDownload } from "@/common/packageFacts";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { offeredVersion } from "@/renderer/update/offeredVersion";
import { systemType } from "@/renderer/update/systemType";
import { useHotUpdateOffer } from "@/renderer/update/useUpdateOffer";

const firstCheckMs = 10_000;
const hourMs = 3_600_000;
/** Hours after the start, and again after each day. */
const checkedHours = [1, 2, 4, 8, 12];

/** Looks for new versions of the program, and for a Halyx that has grown too old for it. */
export function useBoardUpdate() {
  const { Api, Logic, Setting } = usePlatform();
  const { $bus } = useBoardWindow();
  const messages = useMessages();
  const logger = new Logger("renderer/pages/blackboard/useBoardUpdate");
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
  let offered: string | undefined;

  async function askForHalyx(): Promise<void> {
    const answer = await messages.confirm({
      title: "提示",
      message: "当前Halyx版本过低，可能影响Nimbra和Lettrio的正常使用，请升级Halyx。",
      confirmButtonText: "立即升级",
    });
    // Closing the dialog in any other way changes nothing, and a later check may ask again.
    if (answer !== "confirm") return;
    // The download page is opened first; if that fails, the message to the shell isn't sent.
    await Logic.openExternalBrowser(halyxDownload);
    window.desktop.send(pageChannels.needUpdateHalyxByQuit);
  }

  async function checkoutForUpdate(): Promise<void> {
    const halyxVersion = (await Api.getHalyxVersion()) ?? "";
    const program = { appVersion: Logic.getPackageVersion(), systemType: systemType(), halyxVersion, product: "blackboard" };
    const answer = await Api.checkoutForUpdate(program);
    // Each check replaces the last offer, also by nothing.
    offered = offeredVersion(answer ?? {}, program.appVersion);
    // Force goes before everything else, and a Halyx that is too old hides an ordinary offer
    // during this check.
    if (answer?.force) Object.assign(state, { isShowForceUpdateDialog: true, isForceUpdate: true, isHotUpdate: false });
    else if (answer?.needUpdateHalyx) await askForHalyx();
    else if (offered) {
      state.isShowUpdateVersionEntry = true;
      // The red point appears only for a version not yet stored as seen: after a look at one
      // version it stays away until another is offered.
      state.isShowUpdateRedPoint = (await Setting.fetchUserSettingByLocal())?.checkedUpdateVersion !== offered;
    }
  }
  const check = (): void => void checkoutForUpdate().catch((error: unknown) => logger.warn("checkoutForUpdate err", error));

  const first = setTimeout(check, firstCheckMs);
  let hours = 0;
  const timer = setInterval(() => {
    // Runs from 1 to 24 and begins again: after 24 comes 24 % 24 + 1 = 1. Checks thus fall on
    // hours 1, 2, 4, 8 and 12, then on 25, 26, 28 and so on.
    hours = (hours % 24) + 1;
    if (checkedHours.includes(hours)) check();
  }, hourMs);
  onScopeDispose(() => {
    clearTimeout(first);
    clearInterval(timer);
  });

  $bus.on("showAdvanceUpdate", () => {
    Object.assign(state, {
      isShowForceUpdateDialog: true,
      isAdvanceUpdate: true,
      isHotUpdate: false,
      isShowUpdateRedPoint: false,
    });
    // Before a check has found an offer there is no version to remember.
    if (offered) void Setting.updateUserSettingByLocal({ checkedUpdateVersion: offered });
  });
  return state;
}
