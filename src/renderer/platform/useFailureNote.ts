import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { findFailureReason } from "@/renderer/items/failureReason";
import { isTold, ownTextOf } from "@/renderer/platform/api/frame";

/** Says that something has failed, unless the failed call has named the reason already. */
export function useFailureNote() {
  const messages = useMessages();
  return function tellFailure(error: unknown, message = "操作失败，请稍候重试"): void {
    if (isTold(error)) return;
    const reason = findFailureReason((error as { readonly code?: number } | undefined)?.code);
    messages.toast({ type: "error", message: ownTextOf(error) || reason || message });
  };
}

/** Says why the server has refused, in its own words and with its code for whoever helps the member. */
export function useRefusalNote() {
  const messages = useMessages();
  const { translate } = useI18n();
  return function tellRefusal(error: unknown, otherwise = "操作失败"): void {
    if (isTold(error)) return;
    const { code, message = "" } = error as { readonly code?: number; readonly message?: string };
    // What has not come through to the server holds the words of a library.
    const text = ownTextOf(error) || (code !== undefined && message) || otherwise;
    messages.toast({ type: "error", message: [translate(text), code].join(" ").trim() });
  };
}
