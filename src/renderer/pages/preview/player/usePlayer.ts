import { onBeforeUnmount, shallowRef, watch, type ShallowRef } from "vue";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { canRead, useContentAddress } from "@/renderer/pages/preview/useContentAddress";
import { Logger } from "@/renderer/platform/Logger";

type Host = {
  readonly file: () => UIFileItem;
  readonly player: Readonly<ShallowRef<HTMLMediaElement | null>>;
  /** The browser knows no way to play it. */
  readonly onUnplayable: () => void;
};

const logger = new Logger("renderer/preview/player/usePlayer");

/** Sound or film, from this machine or from the server, whose addresses hold for an hour only. */
export function usePlayer({ file, player, onUnplayable }: Host) {
  const findContent = useContentAddress();
  const address = shallowRef("");
  const state = shallowRef<"loading" | "ready" | "failed">("loading");
  /** Where it goes on with a new address. */
  let place: { readonly atS: number; readonly isPaused: boolean } | undefined;
  let attempt = 0;

  async function open(): Promise<void> {
    const own = ++attempt;
    state.value = "loading";
    address.value = "";
    try {
      const found = await findContent(file());
      if (own === attempt) address.value = found;
    } catch (error) {
      logger.warn("there is no address for the file:", error);
      if (own === attempt) state.value = "failed";
    }
  }

  async function handleError({ target }: Event): Promise<void> {
    const own = attempt;
    const { error, currentTime, paused } = target as HTMLMediaElement;
    logger.warn("playing ends:", error?.code, error?.message);
    // At the same place once more it would only fail again.
    if (state.value === "ready" && place?.atS !== currentTime) {
      place = { atS: currentTime, isPaused: paused };
      return open();
    }
    const isThere = await canRead(address.value);
    if (own !== attempt) return;
    if (isThere && state.value === "loading" && !place) onUnplayable();
    else state.value = "failed";
  }

  function begin({ target }: Event): void {
    const element = target as HTMLMediaElement;
    // Of a film whose pictures the browser can't read it plays the sound alone, and says nothing.
    if (element instanceof HTMLVideoElement && element.videoWidth === 0) return onUnplayable();
    state.value = "ready";
    if (!place) return;
    element.currentTime = place.atS;
    if (place.isPaused) element.pause();
  }

  function openAnew(): void {
    place = undefined;
    void open();
  }
  watch(() => file().fileId, openAnew, { immediate: true });
  onBeforeUnmount(() => {
    attempt++;
    // Else it goes on reading until the element is cleaned away.
    player.value?.removeAttribute("src");
    player.value?.load();
  });

  return { address, state, openAnew, events: { loadedmetadata: begin, error: handleError } };
}
