import { onScopeDispose, watch } from "vue";
import { useBus } from "@/renderer/bus/bus";
import { useOpenDirectory } from "@/renderer/members/useOpenDirectory";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const dayMs = 86_400_000;

/**
 * Keeps the company's directory on this machine in step, and tells all windows how far it is. Halyx has one of its own: for who
 * follows it ours is opened only once something needs it, like the address book.
 */
export function useDirectory() {
  const { EventsCenter, standAlone } = usePlatform();
  const store = useStore();
  const bus = useBus();
  const { openDirectory, syncDirectory, showStoredDirectory, endWithFailure } = useOpenDirectory();
  const logger = new Logger("useDirectory");

  function followChanges(): void {
    if (store.state.contact.contactDataReady) void syncDirectory().catch(endWithFailure); // logged by the client
  }

  async function initContactData(): Promise<void> {
    const isOurs = await standAlone.checkIsStandalongLogin();
    store.commit("updateIsSupportContactByHalyx", !isOurs);
    if (isOurs) await openDirectory();
  }

  const inBackground = (work: () => Promise<void>): void =>
    void work().catch((error: unknown) => logger.warn("the directory is that of before", error));

  watch(
    () => store.getters.account_hadInit,
    (isKnown) => isKnown && inBackground(initContactData),
    { immediate: true },
  );
  // The key went with the local service.
  useShellEvent(EventsCenter.nodeSvrRestart, () => store.state.contact.contactDataReady && void openDirectory());
  watch(
    () => store.state.status.onLine,
    (isOnline) => isOnline && store.state.contact.contactDataFailFlag && void openDirectory(),
  );
  useShellEvent(EventsCenter.getPartySuccess, () => inBackground(() => showStoredDirectory(false)));
  useShellEvent(EventsCenter.getPartyError, endWithFailure);
  bus.on("leftbar_syncAddressBook", followChanges);
  const timer = setInterval(followChanges, dayMs);
  onScopeDispose(() => clearInterval(timer));

  return { refeshContactData: openDirectory };
}
