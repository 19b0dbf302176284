import { onScopeDispose } from "vue";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const pauseMs = 10_000;

/** Says that there is no network when something is asked of it. */
export function useNetworkNote(): void {
  const { Sse } = usePlatform();
  const { status } = useStore().state;
  const { toast } = useMessages();
  /** It comes with every request, and may come late: then the network is back. */
  let nextToastAt = 0;
  onScopeDispose(
    Sse.on("request_with_no_network", () => {
      if (status.onLine || performance.now() < nextToastAt) return;
      nextToastAt = performance.now() + pauseMs;
      toast({ type: "error", message: "当前网络不可用，请检查网络" });
    }),
  );
}
