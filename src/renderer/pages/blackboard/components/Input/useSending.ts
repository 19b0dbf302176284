/*
 * Decides what a written text is and sends it along the matching path: a switch or log command of
 * the window, an order to a bot, or a post or reply. `send` checks the text, marks its place as on
 * the way in the store, awaits one of `obey`, `robotMessage` and `deliver`, and takes the mark
 * away again. Only after success does it drop the draft and emit "messageSent"; a failure ends in
 * a toast and leaves the draft alone.
 */
import { BoardResult } from "@/common/wire/boards";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { dropDraft, keepSending } from "@/renderer/pages/blackboard/components/Input/drafts";
import {
  answerAddress,
  commandsOf,
  isRobot,
  keepLastUsed,
  type Order,
} from "@/renderer/pages/blackboard/components/Input/editor/botCommands";
import { getPlaintext, getWordNumber } from "@/renderer/pages/blackboard/components/Input/editor/editorValue";
import { readLabCommand, type LabCommand } from "@/renderer/pages/blackboard/components/Input/editor/labCommands";
import { newToken, postMessage, replyMessage, type Place } from "@/renderer/pages/blackboard/components/Input/editor/sendMessage";
import { useReport } from "@/renderer/pages/blackboard/components/Input/editor/useReport";
import type { InputProps, SendStatus, SendWish } from "@/renderer/pages/blackboard/components/Input/inputProps";
import type { PostAuth } from "@/renderer/pages/blackboard/getPostAuth";
import { outsideAddress } from "@/common/outsideAddress";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const most = 4000;
const logger = new Logger("renderer/pages/blackboard/useSending");

/** Names a place: what is on its way to another one is no concern of the text here. */
export const keyOf = ({ blackid, post, edited }: Place): string =>
  [blackid, post?.postid, edited?.postid, edited?.replyid].join(" ");

/** Sends what was written: to the board, below a post, to a bot, or to the window's own switches. */
export function useSending() {
  const { Api } = usePlatform();
  const { report, monitor } = useReport();
  const { store, noticeCenter, $bus, $utils, actions } = useBoardWindow();
  const { toast } = useMessages();
  const { translate } = useI18n();

  async function obey(command: LabCommand, blackid: string): Promise<void> {
    // Only a switch carries `lab`. The configuration is read again after it has been set, so the
    // order of these two calls matters.
    if (command.lab) {
      await Api.setBBUserConfig({ lab: command.lab });
      await actions.updateUserConfig();
    } else if (command.kind === "tasks") $bus.emit("enable_blackboard_task");
    else await Api.feedbackUploadLog({});
    report({ itemname: "bb_command_trigger", itemid: blackid, channel1: "native", extra1: command.text });
  }

  async function robotMessage({ command, parameter }: Order, blackid: string): Promise<void> {
    const { webhookid, cmd, ori_cmd, type = 0, url } = command;
    const order = { blackid, roomid: blackid, webhookid, cmd: ori_cmd || cmd, cmd_parm: parameter, type };
    let answer;
    try {
      answer = await Api.reportAppEvent({ type: 24, robot_cmd: order });
    } catch (error) {
      // Counted here and thrown on, so that `send` tells the failure and doesn't take the command
      // for delivered.
      monitor(6);
      throw error;
    }
    // A page is opened only for a command of type 1 with an address of its own; a missing type
    // counts as 0.
    if (answer && type === 1 && url) {
      const address = answerAddress(url, answer.open_url_action_code ?? "", parameter);
      // The bot has its command: a page that doesn't open is no reason to give it once more. And it names pages of the web alone.
      if (outsideAddress(url))
        await $utils.openPageInHalyx(address).catch(() => toast({ type: "error", message: translate("操作失败，请稍候重试") }));
      else logger.warn("a bot answers at no address of the web");
    }
    report({ itemname: "bb_command_trigger", itemid: blackid, channel1: "bot", extra1: cmd, extra2: webhookid });
  }

  async function deliver(place: Place, { data, syncToMain }: SendWish, { blackInfo }: InputProps): Promise<SendStatus> {
    const host = { Api, window: { store, noticeCenter } };
    const { post, edited } = place;
    // A changed post or reply gets a fresh token and is not kept. Anything new goes through
    // `keepSending` first, whose result is its token, so the request doesn't start before that has
    // finished.
    const appinfo = edited
      ? newToken()
      : await keepSending(post?.postid ?? place.blackid, data, store.state.blackboard.WHOAMI, Boolean(post));
    if (!post) return postMessage(host, { ...place, appinfo }, data);
    if (!edited) {
      const channel1 = blackInfo.is_private ? "private" : "public";
      report({ itemname: "bb_ct_conv_reply_sent", itemid: place.blackid, channel1, channel2: "channel" });
    }
    try {
      return await replyMessage(host, { ...place, post, appinfo }, data, syncToMain);
    } catch (error) {
      monitor(3);
      throw error;
    }
  }

  function tellFailure(error: unknown): void {
    // Anything can be thrown, also null or undefined; the empty object keeps the destructuring
    // from throwing in turn.
    const { code } = (error ?? {}) as { readonly code?: number };
    const message = code === BoardResult.againstRules ? "未达到发帖要求" : "发送失败";
    // An error that the member has been told of already gets no second toast.
    if (!isTold(error)) toast({ type: "error", message: translate(message) });
  }

  const isOnTheWay = (key: string): boolean => store.state.blackboard.onTheWay.includes(key);

  /** Until it has arrived, it stays where it was written. */
  async function send(place: Place, wish: SendWish, props: InputProps, { img, wordNum, postTips }: PostAuth): Promise<void> {
    // Missing parts join as nothing: a post on board "1" gives "1" and three spaces, a reply below
    // post "12" gives "1 12" and two. The two have different keys and don't hold each other up.
    const key = keyOf(place);
    // Without this a second click would send the same text twice.
    if (isOnTheWay(key)) return;

    const { data } = wish.data;
    // Only a new text with an empty `from` can be a command; -1 marks the others, so a reply that
    // reads "/blackboard log" is sent as words.
    const text = props.from === "" && !place.edited ? getPlaintext(data) : -1;
    const lab = text === -1 ? undefined : readLabCommand(text);
    const order = text === -1 ? undefined : isRobot(text, commandsOf(props.bots), wish.chosenCommand);
    // Commands skip the length limit and `canSend`, which are meant for messages.
    if (!lab && !order) {
      const count = getWordNumber(data);
      // 4000 words still pass; 4001 bring the notice, and nothing is sent.
      if (count > most) {
        toast({ type: "none", message: translate("最多4000字，当前{n}字", { n: count }) });
        return;
      }
      if (!wish.canSend) {
        // The hint is for new or changed posts where a picture or a number of words is asked for;
        // otherwise the click has no effect.
        if (!place.post && (img || wordNum > 0)) toast({ type: "none", message: postTips });
        return;
      }
    }

    let status: SendStatus | undefined;
    store.commit("setOnTheWay", [...store.state.blackboard.onTheWay, key]);
    try {
      if (lab) await obey(lab, place.blackid);
      else if (order) {
        await robotMessage(order, place.blackid);
        // Remembered only after the bot's call has succeeded, and only if the order is the very
        // command object that was chosen, not one found by its text alone.
        if (order.command === wish.chosenCommand) keepLastUsed(order.command);
      } else status = await deliver(place, wish, props);
    } catch (error) {
      tellFailure(error);
      // The `finally` below still runs, but the draft stays and no "messageSent" goes out.
      return;
    } finally {
      // The list is read afresh, since other places may have joined or left it during the wait;
      // only this key is taken out.
      store.commit(
        "setOnTheWay",
        store.state.blackboard.onTheWay.filter((one) => one !== key),
      );
    }
    // An edit has written no draft here, so dropping one would delete the unsent text of the same
    // board or post. If dropping fails it is only logged, because the message has arrived all the
    // same.
    if (!place.edited)
      await dropDraft(place.post?.postid ?? place.blackid, store.state.blackboard.WHOAMI, Boolean(place.post)).catch(
        (error: unknown) => logger.error("dropDraft error", error),
      );
    // `status` is undefined after a command or an order, as only `deliver` gives one.
    $bus.emit("messageSent", { key, data: wish.data, status });
  }

  return { send, isOnTheWay };
}
