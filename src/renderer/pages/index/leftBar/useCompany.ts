/*
 * Asks the service in the background for the company's settings and the member's rights, and
 * writes the answers to the store; only whether a space may be created goes back to the caller.
 * The first round starts once the account is known. Parts of it run again every half hour, once a
 * day for the adverts, and on notices over the bus. Each task passes through inBackground, which
 * logs a failure and tries again a minute later until the scope ends.
 */
import { onScopeDispose, shallowRef, watch } from "vue";
import type { CompanyConfig } from "@/common/contract/configManager";
import type { CorpSetting } from "@/common/contract/corpManager";
import type { ServiceSettings } from "@/common/store/modules/config";
import { SpaceType } from "@/common/wire/spaces";
import { useBus } from "@/renderer/bus/bus";
import { useAdvertRefresh } from "@/renderer/adverts/useAdvertRefresh";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";
import { TimerHelper } from "@/renderer/utils/TimerHelper";

const minuteMs = 60_000;
const dayMs = 24 * 60 * minuteMs;
const logsSentKey = "logsSentAt";

/** How the company has set up the drive, and what the member may do in it. All of it is asked in the background: nobody is told of failures. */
export function useCompany() {
  const { invoke, Logic } = usePlatform();
  const ask = invoke.invokeForbidCancelWhenRouteChange;
  const store = useStore();
  const bus = useBus();
  const logger = new Logger("useCompany");
  const getAdConfigFromServer = useAdvertRefresh("nimbra");

  const createSpaceButtonVisible = shallowRef(true);

  // The configuration can be asked again while an upload still runs, before its time is stored;
  // this keeps a second upload from starting in between.
  let isSending = false;
  /** The company asks for the logs for as long as it wants them; one copy a day is enough, however often the window opens. */
  async function sendLogs({ report_log, reportLogDay, reportDb }: Partial<CompanyConfig>): Promise<void> {
    // With nothing stored, Number(null) is 0, so the first request is a day past and sends. A copy
    // sent 23 hours ago still holds the next one back.
    if (!report_log || isSending || Date.now() < Number(localStorage.getItem(logsSentKey)) + dayMs) return;
    isSending = true;
    try {
      await ask("LoggerUploaderServer.upload", undefined, reportLogDay, reportDb);
      // Stored only after the upload has succeeded, so a failed one may be tried at the next
      // answer instead of a day later.
      localStorage.setItem(logsSentKey, String(Date.now()));
    } finally {
      isSending = false;
    }
  }

  async function checkConfigFlagFromServer(): Promise<void> {
    const config: Partial<CompanyConfig> | undefined = await ask("ConfigManager.getConfig");
    if (!config) return;
    // A missing flag counts as permission, like the value before any answer.
    createSpaceButtonVisible.value = config.canCreateSpace ?? true;
    if (config.service_config) store.commit("updateGlobalConfig", config.service_config as ServiceSettings);
    // Not awaited, and caught here: a failed upload must not make inBackground ask for the whole
    // configuration again.
    sendLogs(config).catch((error: unknown) => logger.warn("the logs are sent another time", error));
  }

  async function getUserAuth(): Promise<void> {
    const role = await ask("PartyManager.checkManagerAuth", { vid: Logic.getCorpInfo().vid });
    if (!role) return;
    store.commit("contact_getIsAdmin", { admin: role.is_manager });
    store.commit("contact_getIsSubAdmin", { subAdmin: role.is_sub_admin ?? 0 });
    store.commit("contact_getIsDiskcorp", { isDiskcorp: Boolean(role.is_diskcorp) });
    store.commit("contact_getIsPartner", { isPartner: role.is_partner ?? false });
  }

  /** Whether members may share files, and with whom. */
  async function getAdminSetting(): Promise<void> {
    const setting = await ask("ActiveHalyxManager.getSetting", Logic.getCorpInfo());
    if (!setting) return;
    const { file_share_ban: fileShareBan, file_share_external: fileShareExt } = setting;
    store.commit("file_updateFileShareStatus", { fileShareBan, fileShareExt });
  }

  const defaultFolders = ["filehubPath", "docDefaultPath"] as const;
  /** What comes first is no change. */
  const known = new Set<string>();
  function takeSetting(setting: Partial<CorpSetting>): void {
    const { folder } = store.state;
    const told = defaultFolders.filter((name) => setting[name] !== undefined);
    // Worked out before the names are added to known and before the commits, as both would spoil
    // the comparison. If the first answer has filehubPath "a", nothing has changed; if a later one
    // has "b", that name is reported and "b" is reloaded.
    const changed = told.filter((name) => known.has(name) && setting[name] !== folder[name]);
    for (const name of told) known.add(name);
    const { filehubPath, filehubExpireTime, docDefaultPath } = setting;
    store.commit("folder_updateFileHubInfo", { path: filehubPath, time: filehubExpireTime });
    if (docDefaultPath !== undefined && docDefaultPath !== folder.docDefaultPath)
      store.commit("folder_updateDocDefaultPath", { path: docDefaultPath });
    // The store has the new paths by now in any case; the lists are reloaded only while the
    // personal space is the current one.
    if (store.getters.folder_curSpace.type !== SpaceType.spaceSelf) return;
    for (const name of changed) bus.emit("file_reloadFilelist", setting[name]);
  }
  async function getCorpSetting(): Promise<void> {
    // One after the other, so that the answer for false is taken last and wins. If the first
    // request fails, the second is not made and the retry begins with both again.
    for (const isLocal of [true, false]) takeSetting((await ask("CorpManager.getCorpSetting", isLocal)) ?? {});
  }

  type Work = () => Promise<void>;
  // The function itself is the key, so a task has at most one retry waiting.
  const retries = new Map<Work, ReturnType<typeof setTimeout>>();
  // A request can still be under way when the scope ends; without this its failure would set a
  // timer that nobody clears.
  let isOver = false;
  onScopeDispose(() => {
    isOver = true;
    retries.forEach(clearTimeout);
  });
  /** Again after a failure: a window that opens before the network is there would do without for as long as it is open. */
  function inBackground(work: Work): void {
    // This run replaces a waiting retry, for instance when a notice comes before the minute is
    // over.
    clearTimeout(retries.get(work));
    work().catch((error: unknown) => {
      logger.warn("the company's settings are those of before", error);
      if (!isOver)
        retries.set(
          work,
          setTimeout(() => inBackground(work), minuteMs),
        );
    });
  }

  watch(
    () => store.getters.account_hadInit,
    (isKnown) => {
      // The tasks run side by side, so one that fails holds up no other and is repeated alone.
      if (isKnown)
        for (const work of [checkConfigFlagFromServer, getUserAuth, getAdminSetting, getCorpSetting, getAdConfigFromServer])
          inBackground(work);
    },
    { immediate: true },
  );
  // The member's rights are not part of this round: apart from retries, getUserAuth runs only when
  // the account becomes known.
  const askAgain = (): void => [checkConfigFlagFromServer, getAdminSetting].forEach(inBackground);
  const timer = setInterval(askAgain, 30 * minuteMs);
  onScopeDispose(() => clearInterval(timer));
  const daily = TimerHelper.repeat("1 days", () => inBackground(getAdConfigFromServer));
  onScopeDispose(() => TimerHelper.clear(daily));
  // The notice names what has changed, not all that there is.
  bus.on("leftbar_authFlagChange", askAgain);
  bus.on("leftbar_getCorpSetting", () => inBackground(getCorpSetting));

  return { createSpaceButtonVisible };
}
