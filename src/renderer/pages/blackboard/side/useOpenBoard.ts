import { useRouter } from "vue-router";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";

/** Opens a board from a page to which its header leads back. */
export function useOpenBoard(): (id: string) => void {
  const { store } = useBoardWindow();
  const router = useRouter();
  return (id) => {
    store.commit("setBackBtnVisible", true);
    // Lists know boards without their members: whether this one may be read says the profile, which the board's page reads.
    store.commit("setTempBlackboard", undefined);
    void router.push(boardRoute(id));
  };
}
