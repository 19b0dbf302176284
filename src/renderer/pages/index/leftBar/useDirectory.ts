import { onScopeDispose, watch } from "vue";
import { useBus } from "@/renderer/bus/bus";
import { useMembers } from "@/renderer/members/useMembers";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const dayMs = 86_400_000;

/** Keeps the company's directory on this machine in step. Halyx has one of its own: only who signs in without it needs ours. */
export function useDirectory() {
  const { EventsCenter, Api, invoke, standAlone } = usePlatform();
  const ask = invoke.invokeForbidCancelWhenRouteChange;
  const store = useStore();
  const bus = useBus();
  const { mx_partnerForQuorvane } = useMembers();
  const logger = new Logger("useDirectory");

  const setReady = (contactDataReady: boolean, contactDataSyncing: boolean): void =>
    store.commit("contact_updateContactDataReady", { contactDataReady, contactDataSyncing });

  /** While it runs, the directory of before goes on serving. */
  function refeshContactData(): void {
    const { contactDataReady, contactDataSyncing } = store.state.contact;
    if (store.state.config.isSupportContactByHalyx || contactDataSyncing) return;
    setReady(contactDataReady, true);
    ask("PartyManager.syncAddressBook").catch(fetchContactDataFail);
  }

  function fetchContactDataFail(): void {
    setReady(store.state.contact.contactDataReady, false);
    store.commit("contact_updateContactDataFailFlag", { contactDataFailFlag: true });
  }

  async function fetchContactDataSuccess(): Promise<void> {
    const partyIdParentIdObject = await ask("PartyManager.getPartyIdParentIdList");
    if (partyIdParentIdObject) store.commit("contact_updatePartyIdToParentId", { partyIdParentIdObject });
    if (store.state.contact.isPartner) await mx_partnerForQuorvane();
    setReady(true, false);
    store.commit("contact_updateContactDataFailFlag", { contactDataFailFlag: false });
  }

  async function initContactData(): Promise<void> {
    const isOurs = await standAlone.checkIsStandalongLogin();
    store.commit("updateIsSupportContactByHalyx", !isOurs);
    if (!isOurs) return;
    const hasTicket = (await ask("LoginManager.checkContactTicket")) === true;
    void Api.moniter({ sublogid: hasTicket ? 2 : 3 }, { biz: "contact_IDKey" });
    store.commit("contact_updateContactTicketFailFlag", { contactTicketFailFlag: !hasTicket });
    if (!hasTicket) return;
    if (await ask("PartyManager.getCliVersion")) await fetchContactDataSuccess();
    refeshContactData();
  }

  const inBackground = (work: () => Promise<void>): void =>
    void work().catch((error: unknown) => logger.warn("the directory is that of before", error));

  watch(
    () => store.getters.account_hadInit,
    (isKnown) => isKnown && inBackground(initContactData),
    { immediate: true },
  );
  useShellEvent(EventsCenter.getPartySuccess, () => inBackground(fetchContactDataSuccess));
  useShellEvent(EventsCenter.getPartyError, fetchContactDataFail);
  bus.on("leftbar_syncAddressBook", refeshContactData);
  const timer = setInterval(refeshContactData, dayMs);
  onScopeDispose(() => clearInterval(timer));

  return { refeshContactData };
}
