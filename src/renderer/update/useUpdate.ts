/*
 * Guides an update from the offer through the download to the installation, with `state` as the
 * shared record that a view can render. `update` asks the shell to download; the shell answers
 * with messages, which the handlers in `heard` turn into changes of `state`. Only
 * "update-downloaded" unlocks the installation. Failures lead to one question that offers the
 * installer in the browser, and a watch raises a hint when no progress comes for ten seconds. A
 * hot update skips the query and the messages, as its scripts are here already.
 */
import { computed, onScopeDispose, reactive, shallowRef } from "vue";
import type { UpdateInfo } from "@/common/contract/auxiliaryServices";
import { lumiq, type UsageFields } from "@/common/lumiq";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";

type Info = NonNullable<UpdateInfo["updateInfo"]>;

export type UpdateProps = {
  /** The running version may no longer be used. */
  forceUpdate?: boolean;
  /** New scripts that are here already: the program only starts anew. */
  isHotUpdate?: boolean;
  /** Ahead of the general release. */
  isAdvanceUpdate?: boolean;
  hotUpdateInfo?: Pick<Info, "version" | "updatePageUrl">;
  /** The face of the program that is renewed. */
  productName?: string;
};

/** The numbers are those of the reports. */
const failures = {
  general: { type: 0, report: "errorEvent: 通用报错", text: "网络环境异常，无法完成更新，请尝试直接下载安装程序手动更新" },
  readOnly: { type: 1, report: "mac系统 read-only 问题", text: "系统限制导致更新失败，请尝试直接下载安装程序手动更新" },
  notAvailable: { type: 2, report: "notAvailable: 配置出问题", text: "更新失败，请尝试直接下载安装程序手动更新" },
  again: { type: 3, report: "循环更新问题", text: "系统限制导致更新失败，请尝试直接下载安装程序手动更新" },
} as const;

/**
 * All fields are optional, and a message changes only those figures that it brings.
 */
type UpdaterData = Readonly<Partial<Record<"percent" | "total" | "transferred" | "code", number>>> & {
  readonly message?: string;
};

/**
 * Counted from the start of the download or from the latest progress, not over the whole download.
 */
const slowAfterMs = 10_000;
/**
 * Divides by 1024 twice and keeps two decimals: 1,572,864 bytes give "1.50".
 */
const inMegabytes = (bytes: number): string => (bytes / 1024 / 1024).toFixed(2);
const logger = new Logger("renderer/pages/about/components/Update");

/** From the offer of a new version to the start of its installation. */
export function useUpdate({ isHotUpdate, isAdvanceUpdate = false, hotUpdateInfo, productName = "nimbra" }: UpdateProps) {
  const { Api, Logic, EventsCenter } = usePlatform();
  const { confirm } = useMessages();

  // A hot update takes its version from the props; otherwise this stays empty until `readInfo` has
  // its answer.
  const updateInfo = shallowRef<Info>(isHotUpdate ? { ...hotUpdateInfo } : {});
  const state = reactive({
    isShowDownloadPage: false,
    percent: "0%",
    total: 0,
    transferred: 0,
    updateDisabled: false,
    installDisabled: true,
    showAssistedDownload: false,
    /** What the updater has told since the last start. */
    crossDownloadProgress: false,
    crossUpdateDownloaded: false,
  });
  // True while the failure question is open. Failures that come meanwhile are dropped, not queued.
  let hasAlert = false;
  /** The service knows of no newer version. */
  const isUpToDate = shallowRef(false);
  /** This version was installed once already, and the old one still runs. */
  let isCycle = false;

  function report(name: string, fields: UsageFields = {}): void {
    logger.info(`_reportTimeFunc name: ${name}, options:`, fields);
    // The version and the advance flag come last, so `fields` cannot override them.
    lumiq.onEvent(name, { ...fields, tryToUpdateVersion: updateInfo.value.version ?? "", isAdvanceUpdate });
  }

  let slowTimer: ReturnType<typeof setTimeout> | undefined;
  const stopWatch = (): void => clearTimeout(slowTimer);
  /** Each sign of progress starts it anew. */
  function startWatch(): void {
    // Without this an earlier timer would keep running and raise the hint in spite of new
    // progress.
    stopWatch();
    slowTimer = setTimeout(() => {
      state.showAssistedDownload = true;
      report("forceUpdate-downloadSlow");
    }, slowAfterMs);
  }
  onScopeDispose(stopWatch);

  async function downloadInExternalBrowser(): Promise<void> {
    report("forceUpdate-openExternal");
    await Logic.openExternalBrowser(updateInfo.value.updateInstallPackageUrl ?? "");
  }

  async function showFailure({ type, report: message, text }: (typeof failures)[keyof typeof failures]): Promise<void> {
    if (hasAlert) return;
    hasAlert = true;
    // Stops the watch so that the hint about a slow download does not appear behind the question.
    stopWatch();
    report("forceUpdate-downloadError", { type, message });
    const answer = await confirm({
      title: "更新版本",
      message: "更新失败",
      desc: text,
      confirmButtonText: "下载安装程序",
      className: "update_messageBox",
    });
    // Released once the question is answered, so that the next failure is asked about again.
    hasAlert = false;
    if (answer === "confirm") await downloadInExternalBrowser();
  }

  function goBack(): void {
    stopWatch();
    // Returns to the offer: the update can be started again, while the installation is locked
    // until a new download is complete.
    Object.assign(state, { isShowDownloadPage: false, updateDisabled: false, installDisabled: true });
  }

  function showProgress({ percent, total, transferred }: UpdaterData): void {
    Object.assign(state, { crossDownloadProgress: true, installDisabled: true });
    // Once the hint is shown it stays until the next `update`, so the watch need not run again.
    if (!state.showAssistedDownload) startWatch();
    if (percent !== undefined) state.percent = `${percent}%`;
    if (total !== undefined) state.total = total;
    // Has to follow the total, which caps it: 105 of 100 become 100. As long as no total is known,
    // the cap is 0.
    if (transferred !== undefined) state.transferred = Math.min(transferred, state.total);
  }

  // Keyed by the message of the updater. A message without an entry here is ignored.
  const heard: Readonly<Record<string, (data: UpdaterData) => void>> = {
    error({ code, message = "" }) {
      // Comes before the question, so that another try is possible even while it is open.
      goBack();
      // Either the code 8 or "read-only" in the message selects the text about system limits;
      // anything else counts as a general failure.
      void showFailure(code === 8 || message.includes("read-only") ? failures.readOnly : failures.general);
    },
    "checking-for-update": () => (state.installDisabled = true),
    "update-available": () => (state.installDisabled = true),
    "update-not-available"() {
      goBack();
      void showFailure(failures.notAvailable);
    },
    "download-progress": showProgress,
    "update-downloaded"() {
      // The download is over, so silence from now on is no sign of slowness.
      stopWatch();
      Object.assign(state, { crossUpdateDownloaded: true, updateDisabled: false, installDisabled: false, percent: "100%" });
    },
  };

  async function readInfo(): Promise<void> {
    const { updateInfo: info = {} } = await Api.getAutoUpdateInfo(productName);
    // The two advance fields are taken out here, so a usual update never carries them.
    const { advanceTargetVersion, advanceUpdatePageUrl, ...usual } = info;
    // An advance update prefers its own version and page, and falls back to the usual ones when
    // they are missing or empty.
    updateInfo.value = isAdvanceUpdate
      ? { ...usual, version: advanceTargetVersion || usual.version, updatePageUrl: advanceUpdatePageUrl || usual.updatePageUrl }
      : usual;
    if (isAdvanceUpdate) logger.info("isAdvanceUpdate update info:", updateInfo.value);
    const { version, hadTryToForceUpdateVersion } = updateInfo.value;
    // An answer without a version also counts as up to date.
    isUpToDate.value = !version || version === Logic.getPackageVersion();
    // Goes on only if the offered version is the one tried before. If 3.0.0 runs, 3.1.0 is offered
    // and 3.1.0 was tried already, that is a cycle.
    if (isUpToDate.value || version !== hadTryToForceUpdateVersion) return;
    logger.error("update cycle:", version);
    // Set before the question is awaited, so that `updatenNow` goes to the browser even while it
    // is open.
    isCycle = true;
    await showFailure(failures.again);
  }

  if (!isHotUpdate) {
    useShellEvent(EventsCenter.autoUpdateMessage, (_event, { message, data }) => heard[message]?.((data ?? {}) as UpdaterData));
    // A failed query is only logged: the info stays empty and `isUpToDate` stays false.
    readInfo().catch((error: unknown) => logger.error("getAutoUpdateInfo err:", error));
  }

  return {
    state,
    updateInfo,
    isUpToDate,
    downloadInExternalBrowser,

    sizeText: computed(() => {
      // With both figures known it reads like "50.00MB / 100.00MB". Without them a finished
      // download shows "100%" and an untouched one "0%"; if just one figure is above zero, the
      // text is empty.
      const { total, transferred, percent } = state;
      if (total > 0 && transferred > 0) return `${inMegabytes(transferred)}MB / ${inMegabytes(total)}MB`;
      if (percent === "100%") return percent;
      return total === 0 && transferred === 0 ? "0%" : "";
    }),

    update(): void {
      if (state.updateDisabled) return;
      // Clears what the last attempt left, including the hint, so that the watch can raise it
      // anew.
      Object.assign(state, {
        isShowDownloadPage: true,
        updateDisabled: true,
        installDisabled: true,
        showAssistedDownload: false,
        crossDownloadProgress: false,
        crossUpdateDownloaded: false,
      });
      // Started before any sign of progress, so a download that never begins raises the hint too.
      startWatch();
      Logic.updates.download(productName);
      report("forceUpdate-updateAction");
    },

    async updatenNow(): Promise<void> {
      // Installing this version did not help before, so the member gets the installer from the
      // browser.
      if (isCycle) return downloadInExternalBrowser();
      Logic.updates.install(productName, updateInfo.value.version);
      report("forceUpdate-quitAndInstallAction");
    },

    hotUpdate(): void {
      if (state.updateDisabled) return;
      // Locked before the call, so that a second press does nothing; only a thrown error unlocks
      // it again.
      state.updateDisabled = true;
      try {
        Logic.updates.acceptHotUpdate(productName, hotUpdateInfo?.version);
      } catch (error) {
        logger.error("hotUpdate err：", error);
        state.updateDisabled = false;
      }
    },
  };
}
