/*
 * Asks once, when a component sets it up, for the company's rules on sharing files and puts them
 * into the store.
 */
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

/** Keeps in the store whether the company lets its members share files, and with whom. */
export function useAdminSetting(): void {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const logger = new Logger("renderer/components/file");

  async function getAdminSetting(): Promise<void> {
    const setting = await Api.getHalyxSetting(Logic.getCorpInfo());
    logger.info("getAdminSetting getHalyxSetting", setting);
    // With no answer the store keeps what it had, rather than getting undefined for both values.
    if (!setting) return;
    const { file_share_ban: fileShareBan, file_share_external: fileShareExt } = setting;
    store.commit("file_updateFileShareStatus", { fileShareBan, fileShareExt });
  }
  // Nobody waits for this. A failure is only logged, and the store stays as it is.
  getAdminSetting().catch((error: unknown) => logger.warn("getAdminSetting err", error));
}
