import { getErrorMsg } from "@/common/error/getErrorMsg";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useStore } from "@/renderer/useStore";

/** Says that something has failed, unless the failed call has named the reason already. */
export function useFailureNote() {
  const { status } = useStore().state;
  const messages = useMessages();
  return function tellFailure(error: unknown, message = "操作失败，请稍候重试"): void {
    const { code: errCode } = (error ?? {}) as { readonly code?: number };
    const isTold = status.onLine && getErrorMsg({ errCode }) !== "";
    if (!isTold) messages.toast({ type: "error", message });
  };
}
