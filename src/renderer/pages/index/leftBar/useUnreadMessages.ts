/*
 * Keeps a flag for unread notifications up to date. It asks once the account is known, on each of
 * two shell events and every half hour. Callers get the ref and need do nothing else.
 */
import { onScopeDispose, shallowRef, watch, type Ref } from "vue";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, useShellEvent } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const halfHourMs = 30 * 60_000;

/** Whether the notification centre has something that the member has not read. */
export function useUnreadMessages(): Readonly<Ref<boolean>> {
  const { EventsCenter, invoke } = usePlatform();
  const store = useStore();
  const logger = new Logger("useUnreadMessages");
  const hasUnread = shallowRef(false);

  let asked = 0;
  async function ask(): Promise<void> {
    const turn = ++asked;
    try {
      const { unread } = (await invoke.invokeForbidCancelWhenRouteChange("NotifyManager.getRedPoint", {})) ?? {};
      // Only the latest question counts: if the second is answered before the first, the first
      // answer is dropped. An answer without a number leaves the flag alone.
      if (turn === asked && unread !== undefined) hasUnread.value = unread > 0;
    } catch (error) {
      logger.warn("the red point is that of before", error);
    }
  }
  const askAgain = (): void => void ask();

  watch(
    () => store.getters.account_hadInit,
    (isKnown) => isKnown && askAgain(),
    { immediate: true },
  );
  useShellEvent(EventsCenter.notifyCenterNotice, askAgain);
  useShellEvent(EventsCenter.noticesConnected, askAgain);
  const timer = setInterval(askAgain, halfHourMs);
  // The timer would otherwise go on asking after the scope is gone.
  onScopeDispose(() => clearInterval(timer));
  return hasUnread;
}
