import { useMessages } from "@/renderer/components/overlay/overlays";
import { isTold, ownTextOf } from "@/renderer/platform/api/frame";

/** Says that something has failed, unless the failed call has named the reason already. */
export function useFailureNote() {
  const messages = useMessages();
  return function tellFailure(error: unknown, message = "操作失败，请稍候重试"): void {
    if (!isTold(error)) messages.toast({ type: "error", message: ownTextOf(error) || message });
  };
}
