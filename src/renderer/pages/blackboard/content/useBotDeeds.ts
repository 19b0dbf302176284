/*
 * Turns what a member does on a bot's card into a report to the service, a comment dialog or a
 * page opened in Halyx. The caller asks `canAct` whether a deed is possible and runs `act`, which
 * leaves the choice of path to `follow` and passes failures to the failure note. Picks and
 * ordinary links are reported at once if their board is in the member's list, comments only when
 * the dialog is confirmed.
 */
import { boards } from "@/common/packageFacts";
import { outsideAddress } from "@/common/outsideAddress";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { BotDeed } from "@/renderer/pages/blackboard/content/readBotCard";
import { useFailureNote } from "@/renderer/platform/useFailureNote";
import { usePlatform } from "@/renderer/platform/platform";

/** Leads to a sign-in that comes back to Halyx. */
const isSignIn = (address: string): boolean =>
  address.startsWith(`https://${boards.botSignIn}/signin/authorize`) && address.endsWith("#talkora_redirect");

const actionTypes = { pick: 0, comment: 1, link: 2 } as const;

/** Tells a bot what members do on its card. The card itself changes with the post's next data. */
export function useBotDeeds() {
  const { Api } = usePlatform();
  const { store, $utils } = useBoardWindow();
  const { translate } = useI18n();
  const tellFailure = useFailureNote();

  /** Its bots listen to the members of a live board alone. */
  const isHeard = (post: BlackboardPost, deed: BotDeed): boolean => {
    // The board named by the deed goes before the post's own, here as in `report`, so that both
    // speak of the same one.
    const boardId = deed.boardId || post.blackid;
    return store.state.blackboard.blackboardList.some(({ info }) => info.blackboard_id === boardId);
  };

  async function report(post: BlackboardPost, deed: BotDeed, comment?: string): Promise<boolean> {
    try {
      const answer = await Api.reportAppEvent({
        type: 23,
        blackboard_attach_click: {
          msgsender: deed.botId || post.creator,
          callback_id: deed.callbackId,
          blackid: deed.boardId || post.blackid,
          postid: post.postid,
          replyid: post.replyid ?? "",
          actions: [{ name: deed.name, value: deed.value, type: actionTypes[deed.kind], ...(comment && { comment }) }],
        },
      });
      // An answer without content, be it undefined or {}, gives false, and `follow` then leaves a
      // link's page closed.
      return answer !== undefined && Object.keys(answer).length > 0;
    } catch (error) {
      // The failure is counted and still thrown on, because telling the member is left to the
      // callers.
      void Api.moniter({ sublogid: 6 }, { biz: "blackboard_IDKey" });
      throw error;
    }
  }

  /** Only pages of the web: Halyx would take commands, too. */
  async function openInHalyx(url: string | undefined): Promise<void> {
    const address = outsideAddress(url ?? "");
    if (address) await $utils.openPageInHalyx(address);
  }

  function askForComment(post: BlackboardPost, deed: BotDeed): void {
    store.commit("setInputDialog", {
      visible: true,
      title: translate("添加评论"),
      placeholder: translate("随便写点什么"),
      maxlength: 1024,
      async handleConfirm(text) {
        // `follow` has already returned when the member confirms, so the catch in `act` doesn't
        // cover this report.
        try {
          await report(post, deed, text);
        } catch (error) {
          tellFailure(error);
          // Thrown again so that the handler rejects and whoever awaits it doesn't take the
          // comment as sent.
          throw error;
        }
      },
    });
  }

  async function follow(post: BlackboardPost, deed: BotDeed): Promise<void> {
    const { url = "" } = deed;
    // The order of the conditions matters: a board outside the list skips the report and goes
    // straight to the page. Otherwise a link needs a filled answer, while a pick goes on even
    // after {}. If the report throws, no page opens.
    if (deed.kind === "comment") askForComment(post, deed);
    else if (deed.kind === "link" && isSignIn(url)) await openInHalyx((await Api.checkOAuth({ uri: url }))?.redirecturi);
    else if (!isHeard(post, deed) || (await report(post, deed)) || deed.kind === "pick") await openInHalyx(url);
  }

  return {
    /** Links can be followed by every reader. */
    canAct: (post: BlackboardPost, deed: BotDeed): boolean => deed.kind === "link" || isHeard(post, deed),
    act: (post: BlackboardPost, deed: BotDeed): Promise<void> => follow(post, deed).catch(tellFailure),
  };
}
