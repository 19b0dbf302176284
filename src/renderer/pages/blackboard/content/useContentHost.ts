import { useRouter } from "vue-router";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";

/** What the contents of posts ask of the window around them. What they read here is reactive. */
export function useContentHost() {
  const { store, $bus, $utils } = useBoardWindow();
  const router = useRouter();
  const { blackboard: state } = store.state;
  return {
    /** Whether it means the signed-in member. "0" is everybody. */
    isMe: (vid: string): boolean => vid === "0" || vid === state.WHOAMI,
    /** Nothing as long as the member's record has not come. */
    nameOf: (vid: string): string => state.userinfoMap[vid]?.name ?? "",
    openLink: (address: string): void => $bus.emit("openLink", address),
    openBoard: (boardId: string): void => void router.push(boardRoute(boardId)),
    hasProfiles: (): boolean => !$utils.isAlone.value,
    viewProfile: (vid: string, event: Event): void =>
      void $utils.viewProfile(vid, event instanceof MouseEvent ? event : undefined).catch(() => {}), // logged there
  };
}
export type ContentHost = ReturnType<typeof useContentHost>;
