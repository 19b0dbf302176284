import { useMembers } from "@/renderer/members/useMembers";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const logger = new Logger("useOpenDirectory");

/**
 * The way to the company's directory on this machine, for whatever needs it. How far it is stands in the store's `contact`:
 * ready, and it serves while a sync runs; being fetched; failed; or without a key (`contactTicketFailFlag`).
 */
export function useOpenDirectory() {
  const { Api, invoke } = usePlatform();
  const ask = invoke.invokeForbidCancelWhenRouteChange;
  const store = useStore();
  const { mx_partnerForQuorvane } = useMembers();

  const setReady = (contactDataReady: boolean, contactDataSyncing: boolean): void =>
    store.commit("contact_updateContactDataReady", { contactDataReady, contactDataSyncing });
  const setFailed = (contactDataFailFlag: boolean): void =>
    store.commit("contact_updateContactDataFailFlag", { contactDataFailFlag });

  /** What is stored serves from now on. */
  async function showStoredDirectory(contactDataSyncing: boolean): Promise<void> {
    const partyIdParentIdObject = await ask("PartyManager.getPartyIdParentIdList");
    if (partyIdParentIdObject) store.commit("contact_updatePartyIdToParentId", { partyIdParentIdObject });
    if (store.state.contact.isPartner) await mx_partnerForQuorvane();
    setReady(true, contactDataSyncing);
    setFailed(false);
  }

  /** The directory of before goes on serving. */
  function endWithFailure(): void {
    setReady(store.state.contact.contactDataReady, false);
    setFailed(true);
  }

  /** Its end reaches the main window. */
  async function syncDirectory(): Promise<void> {
    setReady(store.state.contact.contactDataReady, true);
    await ask("PartyManager.syncAddressBook");
  }

  /** Asks for the key, shows what is stored, and begins a sync. It can be called at any time, and never fails. */
  async function openDirectory(): Promise<void> {
    const { contactDataReady, contactDataFailFlag } = store.state.contact;
    if (!contactDataReady && contactDataFailFlag) setFailed(false); // whoever waits sees that it is tried again
    try {
      const answer = await ask("LoginManager.checkContactTicket");
      void Api.moniter({ sublogid: answer ? 2 : 3 }, { biz: "contact_IDKey" });
      store.commit("contact_updateContactTicketFailFlag", { contactTicketFailFlag: answer === "" });
      if (!answer) return endWithFailure();
      if (!store.state.contact.contactDataReady && (await ask("PartyManager.getCliVersion"))) await showStoredDirectory(true);
      await syncDirectory();
    } catch (error) {
      logger.warn("the directory can't be opened", error);
      endWithFailure();
    }
  }

  return { openDirectory, syncDirectory, showStoredDirectory, endWithFailure };
}
