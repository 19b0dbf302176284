/*
 * Answers what clients ask about bots on boards: their commands, the addresses they explain, a
 * sign-in code, and events from members who send a command or click a card. Requests about a board
 * go through the helpers for rights, which find the board for the asking member. A command ends in
 * a new post by the bot, and a click rewrites the stored card and announces the change.
 */
import { boardPath } from "@/common/wire/boards";
import { memberEndpoint, type Endpoints } from "../drive/endpoint";
import { notUnderstood } from "../drive/form";
import { Refusal } from "../company/refusal";
import { commandsOf, findBot, findWebhook, markUsed, writeCard } from "./bots";
import { ownBoard, postOf, readableBoard, vidOf } from "./rights";
import { announceChange, createPost, type BoardWorld } from "./writePosts";

const action = { name: "text", value: "text", type: "number", comment: "text" } as const;

/** The bots of boards: what they understand, and what they do. */
export function botEndpoints(world: BoardWorld): Endpoints {
  // Goes through the board's members and keeps the bots: for people `findBot` gives undefined,
  // which becomes an empty list and vanishes in `flatMap`.
  const botsOf = (id: string, vid: string) => readableBoard(world, id, vid).vids.flatMap((one) => findBot(one) ?? []);
  return {
    [boardPath("getWebHookBuildInFunctionList")]: memberEndpoint(
      { blackboard_id: "text" },
      ({ blackboard_id: id = "" }, member) => ({
        list: botsOf(id, vidOf(member)).flatMap(commandsOf),
      }),
    ),
    [boardPath("getWebHookUrlSharedList")]: memberEndpoint({ blackid: "text" }, ({ blackid = "" }, member) => ({
      list: botsOf(blackid, vidOf(member)).flatMap(({ webhookid, urlShared }) =>
        urlShared ? [{ webhookid, url_shared: urlShared }] : [],
      ),
    })),
    [boardPath("checkOAuth")]: memberEndpoint({ uri: "text" }, ({ uri = "" }, member) => {
      // `get` returns the parameter already decoded. An address that `URL` cannot parse throws
      // here.
      const redirect = new URL(uri).searchParams.get("redirect_uri") ?? "https://www.example.com/";
      return { redirecturi: `${redirect}${redirect.includes("?") ? "&" : "?"}code=${world.company.codeOf(vidOf(member))}` };
    }),

    [boardPath("reportAppEvent")]: memberEndpoint(
      {
        type: "number",
        robot_cmd: { blackid: "text", roomid: "text", webhookid: "text", cmd: "text", cmd_parm: "text", type: "number" },
        blackboard_attach_click: {
          msgsender: "text",
          callback_id: "text",
          blackid: "text",
          postid: "text",
          replyid: "text",
          actions: [action],
        },
      },
      ({ robot_cmd: command, blackboard_attach_click: click }, member) => {
        const vid = vidOf(member);
        // A command goes first; the click is looked at only when there is no command.
        if (command) {
          const { blackid = "", cmd = "", cmd_parm: parameter = "" } = command;
          const bot = findWebhook(command.webhookid ?? "");
          // An alias is known by its original: "/构建" has to arrive as "/build" and would find
          // nothing under its own name.
          const known = bot?.commands.find((one) => (one.ori_cmd ?? one.cmd) === cmd);
          if (!bot || !known || !ownBoard(world, blackid, vid).vids.includes(bot.vid))
            throw new Refusal(notUnderstood, "no bot of the board knows this command");
          // Such a command writes no post. The client gets a code made from member and command.
          if (known.type === 1) return { open_url_action_code: world.company.codeOf(`${vid}, ${cmd}`) };
          createPost(world, blackid, { creator: bot.vid, content: bot.answer(cmd, parameter) });
          return {};
        }
        const { blackid = "", postid = "", replyid = "", callback_id: callbackId = "", actions = [] } = click ?? {};
        const board = ownBoard(world, blackid, vid);
        const post = postOf(board, postid, replyid);
        const [used] = actions;
        // Only the first action counts. The sender named in the click must be the post's creator
        // or a known bot.
        if (!used || (click?.msgsender !== post.creator && !findBot(click?.msgsender ?? "")))
          throw new Refusal(notUnderstood, "nothing was clicked on a bot's card");
        // Returns before the marking, so a button of this type leaves no trace on the card and
        // sends no notice.
        if (used.type === 2) return { is_open: true };
        post.content = markUsed(post.content, callbackId, { name: used.name ?? "", value: used.value ?? "" }, vid);
        announceChange(world, board, { boardId: blackid, postId: postid, replyId: replyid }, vid);
        // Besides the mark, the comment becomes a post by the card's creator, with the member's
        // name in front of it.
        if (used.type === 1) {
          const text = `${world.company.nameOf(member.vid)}：${used.comment ?? ""}`;
          createPost(world, blackid, { creator: post.creator, content: writeCard(text, text) });
        }
        return {};
      },
    ),
  };
}
