import { useRouter } from "vue-router";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { isWindowInUse } from "@/renderer/pages/blackboard/isWindowInUse";
import { postSummaryFirstLine } from "@/renderer/pages/blackboard/post/postSummary";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const longestSummary = 51;
/** Of the member's settings for one board: tell of new posts. */
const tells = 1;

/** Tells of colleagues' new posts, for as long as the window lives, whatever it shows. The member has to have asked for it. */
export function useNewPostNotification(): void {
  const { Api, getGlobal } = usePlatform();
  const { store, $bus } = useBoardWindow();
  const { translate } = useI18n();
  const router = useRouter();
  const logger = new Logger("renderer/pages/blackboard/useNewPostNotification");
  const shell = () => getGlobal("mainProcessModule");

  async function newPostNotification(blackid: string, postid: string): Promise<void> {
    const { name: shown, params } = router.currentRoute.value;
    if (isWindowInUse() && shown === "board" && params["id"] === blackid) return;
    const config = (await Api.getBBUserConfig())?.config;
    if (config?.lab["enable_notification"] !== 1) return;
    if (!config.configs.some(({ bbid, type }) => String(bbid) === blackid && type === tells)) return;

    const post = (await Api.getBlackboardPostInfo({ blackid, postid }))?.post;
    if (!post || post.creator === store.state.blackboard.WHOAMI) return;
    const [people, board] = await Promise.all([
      Api.getMemberInfoListByIPC({ type: 1, list: [post.creator] }),
      Api.getBlackboardInfo({ blackboard_id: blackid }),
    ]);
    const name = people[0]?.name;
    const title = board?.info.info.name;
    if (!name || !title) return;
    const summary = Array.from(postSummaryFirstLine(post, translate)).slice(0, longestSummary).join("");
    // A newer one takes the place of the last one of its board.
    if (!(await shell().systemShell.notify({ title: `#${title}`, body: `${name}:${summary}`, tag: blackid }))) return;
    await shell().ChalkraWindowController.insureMainWinowMoveTop();
    await router.push(boardRoute(blackid, postid));
  }

  $bus.on("CREATE_POST", ({ blackid, postid }) => {
    if (blackid && postid) newPostNotification(blackid, postid).catch((error: unknown) => logger.error("new post", error));
  });
}
