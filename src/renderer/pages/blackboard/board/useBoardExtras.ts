import { watch } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";

/** What the posts and the editor of a board need beside it: its bots, and the addresses that these can tell more of. */
export function useBoardExtras(boardId: () => string): void {
  const { Api } = usePlatform();
  const { store, $bus, actions } = useBoardWindow();

  async function loadBots(blackid: string): Promise<void> {
    const bots = await Api.getWebHookBuildInFunctionList({ blackboard_id: blackid });
    if (bots) store.commit("setBlackboardBotMap", { blackid, botList: bots.list });
  }
  async function loadAddresses(blackid: string): Promise<void> {
    const addresses = await Api.getWebHookUrlSharedList({ blackid });
    const known = store.state.blackboard.blackboardParseUrlMap;
    if (addresses) store.commit("setBlackboardParseUrlMap", { ...known, [blackid]: addresses.list });
  }
  async function load(): Promise<void> {
    const id = boardId();
    if (!id || id === "0") return;
    await actions.afterLatestPosts();
    if (id === boardId()) void Promise.allSettled([loadBots(id), loadAddresses(id)]); // logged by the client
  }
  watch(boardId, () => void load(), { immediate: true });
  $bus.on("blackboard_status_online", () => void load());
}
