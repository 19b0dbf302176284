import { outsideAddress } from "@/common/outsideAddress";
import { BoardResult } from "@/common/wire/boards";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { Draft } from "@/renderer/pages/blackboard/components/messageEditor/createDraft";
import {
  answerAddress,
  commandsOf,
  isRobot,
  keepLastUsed,
  type Order,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/botCommands";
import { getPlaintext, getWordNumber } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { readLabCommand, type LabCommand } from "@/renderer/pages/blackboard/components/messageEditor/editor/labCommands";
import {
  isEnough,
  mostWords,
  newToken,
  postMessage,
  replyMessage,
  type Place,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import { useReport } from "@/renderer/pages/blackboard/components/messageEditor/editor/useReport";
import type { SendStatus } from "@/renderer/pages/blackboard/boardEvents";
import type { InputProps } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { keyOf, useDrafts, type DraftPlace } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import type { PostAuth } from "@/renderer/pages/blackboard/getPostAuth";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

/** Where a message goes, and by which rules. */
export type Sending = { readonly place: Place; readonly props: InputProps; readonly rules: PostAuth };

const logger = new Logger("renderer/pages/blackboard/useSending");

/** The codes from -5000 on are ours: what the server has done, nobody knows. */
function isUnanswered(error: unknown): boolean {
  const { code = -5000 } = (error ?? {}) as { readonly code?: number };
  return Math.trunc(code / 1000) === -5;
}

/** Sends what was written: to the board, below a post, to a bot, or to the window's own switches. */
export function useSending() {
  const { Api } = usePlatform();
  const { report, monitor } = useReport();
  const { store, noticeCenter, $bus, $utils, actions } = useBoardWindow();
  const { toast } = useMessages();
  const { translate } = useI18n();
  const drafts = useDrafts();
  const host = { Api, window: { store, noticeCenter } };

  async function obey(command: LabCommand, blackid: string): Promise<void> {
    if (command.lab) {
      await Api.setBBUserConfig({ lab: command.lab });
      await actions.updateUserConfig();
    } else if (command.key === "enable_task") $bus.emit("enable_blackboard_task");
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
      monitor(6);
      throw error;
    }
    if (answer && type === 1 && url) {
      const address = answerAddress(url, answer.open_url_action_code ?? "", parameter);
      // The bot has its command: a page that doesn't open is no reason to give it once more. And it names pages of the web alone.
      if (outsideAddress(url))
        await $utils.openPageInHalyx(address).catch(() => toast({ type: "error", message: translate("操作失败，请稍候重试") }));
      else logger.warn("a bot answers at no address of the web");
    }
    report({ itemname: "bb_command_trigger", itemid: blackid, channel1: "bot", extra1: cmd, extra2: webhookid });
  }

  /** What it tells the window or a bot to do. What has left as a post stays one. */
  function readCommand({ text, chosenCommand, token }: Draft, { place, props }: Sending) {
    const typed = props.from === "" && !place.edited && !token ? getPlaintext(text.value) : -1;
    if (typed === -1) return {};
    return { lab: readLabCommand(typed), order: isRobot(typed, commandsOf(props.bots), chosenCommand) };
  }

  /** Why it can't be sent, which may need no word; nothing when it can. */
  function findObstacle(draft: Draft, sending: Sending): string | undefined {
    const { lab, order } = readCommand(draft, sending);
    if (lab || order) return undefined;
    const { data, imglist, lettrioItem } = draft.data.value;
    const count = getWordNumber(data);
    if (count > mostWords) return translate("最多4000字，当前{n}字", { n: count });
    const { place, rules } = sending;
    if (isEnough(count, imglist.length > 0 || lettrioItem !== undefined, rules)) return undefined;
    return !place.post && (rules.img || rules.wordNum > 0) ? rules.postTips : "";
  }
  function tellObstacle(message: string): void {
    if (message) toast({ type: "none", message });
  }

  function tellFailure(error: unknown): void {
    const { code } = (error ?? {}) as { readonly code?: number };
    const message = code === BoardResult.againstRules ? "未达到发帖要求" : "发送失败";
    if (!isTold(error)) toast({ type: "error", message: translate(message) });
  }

  /** Whether all that belongs to it is there, and it may be sent; else the member is told. */
  async function isWhole(draft: Draft, sending: Sending): Promise<boolean> {
    const hasAll = await draft.pictures.settled();
    if (draft.pictures.tiles.value.some(({ failed }) => failed)) toast({ type: "error", message: "上传图片失败，请重试" });
    const obstacle = hasAll ? findObstacle(draft, sending) : "";
    if (obstacle !== undefined) tellObstacle(obstacle);
    return obstacle === undefined;
  }

  const post = (place: Place, { data }: Draft, appinfo: string): Promise<SendStatus> =>
    postMessage(host, { ...place, appinfo }, data.value);
  async function reply(place: Place & { readonly post: object }, draft: Draft, appinfo: string): Promise<SendStatus> {
    try {
      return await replyMessage(host, { ...place, appinfo }, draft.data.value, draft.syncToMain.value);
    } catch (error) {
      monitor(3);
      throw error;
    }
  }

  async function deliver(at: DraftPlace, draft: Draft, sending: Sending): Promise<SendStatus | undefined> {
    const { place, props } = sending;
    const { lab, order } = readCommand(draft, sending);
    if (!lab && !order) draft.token ??= newToken();
    draft.wasAsked = true;
    await at.write().catch((error: unknown) => logger.error("a message is sent without being kept", error));
    if (lab) await obey(lab, place.blackid);
    else if (order) {
      await robotMessage(order, place.blackid);
      if (order.command === draft.chosenCommand) keepLastUsed(order.command);
    } else if (place.post) {
      const channel1 = props.blackInfo.is_private ? "private" : "public";
      report({ itemname: "bb_ct_conv_reply_sent", itemid: place.blackid, channel1, channel2: "channel" });
      return reply({ ...place, post: place.post }, draft, draft.token!);
    } else return post(place, draft, draft.token!);
    return undefined;
  }

  /** Answers whether the next one may follow. */
  async function sendFirst(at: DraftPlace, draft: Draft, sending: Sending): Promise<boolean> {
    let status: SendStatus | undefined;
    try {
      const mayLeave = draft.token !== undefined || (await isWhole(draft, sending));
      if (mayLeave) status = await deliver(at, draft, sending);
      else return await refuse(at, draft);
    } catch (error) {
      tellFailure(error);
      return draft.token !== undefined && isUnanswered(error) ? false : refuse(at, draft);
    }
    at.drop(draft);
    $bus.emit("messageSent", { key: keyOf(sending.place), status });
    return true;
  }
  async function refuse(at: DraftPlace, draft: Draft): Promise<false> {
    draft.token = undefined; // it will be another message
    await at.giveBack();
    return false;
  }

  /** All that has not arrived yet, one after the other. */
  async function sendLeaving(at: DraftPlace, sending: Sending): Promise<void> {
    if (at.isSending.value) return;
    at.isSending.value = true;
    try {
      let mayFollow = true;
      for (let [first] = at.leaving.value; first && mayFollow; [first] = at.leaving.value)
        mayFollow = await sendFirst(at, first, sending);
    } finally {
      at.isSending.value = false;
    }
  }

  /** What is being written leaves its editor at once, and follows what has not arrived yet. */
  async function send(at: DraftPlace, sending: Sending): Promise<void> {
    const draft = at.writing.value;
    const obstacle = draft.pictures.isSettled() ? findObstacle(draft, sending) : undefined;
    if (obstacle === undefined) {
      at.lastSent = draft.text.value;
      at.release();
    } else if (!draft.hasNothing() || at.leaving.value.length === 0) tellObstacle(obstacle);
    await sendLeaving(at, sending);
  }

  /** Nothing when it was refused. */
  async function sendChange(at: DraftPlace, sending: Sending): Promise<SendStatus | undefined> {
    const { place } = sending;
    const draft = at.writing.value;
    try {
      if (!(await isWhole(draft, sending))) return undefined;
      const sent = draft.data.value;
      const status = await (place.post
        ? reply({ ...place, post: place.post }, draft, newToken())
        : post(place, draft, newToken()));
      if (draft.data.value === sent) drafts.forget(place, at); // else it is being changed again
      return status;
    } catch (error) {
      tellFailure(error);
      return undefined;
    }
  }

  /**
   * Sends another text for an older message. Until that has arrived, it stands there again whenever the message is edited. Answers
   * nothing at once when it can't be sent.
   */
  function change(at: DraftPlace, sending: Sending): Promise<SendStatus | undefined> | undefined {
    const draft = at.writing.value;
    const obstacle = draft.pictures.isSettled() ? findObstacle(draft, sending) : undefined;
    if (obstacle === undefined) return (at.lastChange = at.lastChange.then(() => sendChange(at, sending)));
    tellObstacle(obstacle);
    return undefined;
  }

  return { send, sendLeaving, change };
}
