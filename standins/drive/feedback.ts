/*
 * Plays the support desk in memory: reports, chats and uploaded pictures live in maps that last as
 * long as the endpoints made here. A chat message is stored at once, and a timer later puts an
 * answer into the same list, where the next listing finds it. Reports and messages draw their ids
 * from one counter, so an id rises with time across both. A picture has to be uploaded before a
 * report can name it, because the report is checked against the keys that uploads have stored.
 */
import { randomUUID } from "node:crypto";
import { gunzipSync } from "node:zlib";
import { FeedbackFileType, SupportAuthor, SupportContent, Vorlix_FeedbackFunc as Func } from "@/common/wire/feedback";
import { DriveResult } from "@/common/wire/results";
import { Refusal, type Member } from "../company/company";
import type { World } from "../world";
import { byFunc, memberEndpoint, type Endpoints } from "./endpoint";
import { notUnderstood } from "./form";

type Message = { readonly id: number; readonly time: number; readonly content: string; readonly content_type: number } & {
  readonly [name in "msg_type" | "deal_status" | "pid"]: number;
} & { readonly [name in "deal_user" | "image_url"]: string };

const fields = {
  func: "number",
  corp_id: "id",
  vid: "id",
  bug_time: "number",
  content: "text",
  is_recurrent: "flag",
  function_id: "number",
  images: "list",
  content_type: "number",
  after: "id",
} as const;

const fileBase = {
  product_id: "number",
  function_id: "number",
  corpid: "id",
  vid: "id",
  cli_type: "number",
  ver: "text",
  device_info: "text",
  file_type: "number",
} as const;

const answersAfterMs = 2000;
/** Tries all that a card must not do. */
const hostileCard =
  `<style>body { display: none }</style><b>请选择：</b><img src="x" onerror="document.title = 'taken'">` +
  `<a href="javascript:document.title = 'taken'">A</a> <a href="nimbra://about">B</a><script>document.title = "taken"</script>`;

/**
 * The maker's support. `feedbackmgr`, with `Vorlix_FeedbackFunc`:
 *
 * | func | sent | reply |
 * | --- | --- | --- |
 * | kGetFeedbackList | | `msgs`, the newest first |
 * | kAddFeedback | `bug_time content is_recurrent function_id images` | `id` |
 * | kGetMessageList | `after`: a message's id | `msgs` after that one, `unread`: how many of them the support has written |
 * | kAddMessage | `content_type content` | `id`; the support answers each, the second one with a card that means harm |
 */
export function feedbackEndpoints(world: World): Endpoints {
  const records = new Map<Member, object[]>();
  const chats = new Map<Member, Message[]>();
  const pictures = new Map<string, { readonly owner: Member; readonly content: Buffer }>();
  let lastId = 0;
  // The first access stores the new list in the map before returning it, so `push` and `unshift`
  // on the result change the kept list and not a temporary one.
  const of = <Item>(lists: Map<Member, Item[]>, member: Member): Item[] =>
    lists.get(member) ?? lists.set(member, []).get(member)!;

  // Later spreads win: `message` may replace the blanks and the author, while `time` and `id`
  // stand last so that no caller can set them. The time is in whole seconds.
  const write = (member: Member, message: Partial<Message>): number => {
    const time = Math.floor(Date.now() / 1000);
    const blank = { content: "", content_type: SupportContent.text, deal_status: 1, pid: 0, deal_user: "", image_url: "" };
    of(chats, member).push({ ...blank, msg_type: SupportAuthor.member, ...message, time, id: ++lastId });
    return lastId;
  };
  const answer = (member: Member): void => {
    // Counts the support's messages before this one is written. With none so far the plain text
    // goes out, with exactly one the card, and from two on the plain text again.
    const isSecond = of(chats, member).filter(({ msg_type: by }) => by === SupportAuthor.support).length === 1;
    write(member, {
      msg_type: SupportAuthor.support,
      deal_user: "客服小云",
      image_url: `${world.origin}/disk/avatar/${world.company.members[0]?.vid}.svg`,
      ...(isSecond
        ? { content: hostileCard, content_type: SupportContent.card }
        : { content: "你好，我们已收到你的问题 <b>，正在处理。" }),
    });
  };

  return {
    "disk/feedbackmgr": memberEndpoint(fields, (sent, member) =>
      byFunc(sent.func, {
        [Func.kGetFeedbackList]: () => ({ msgs: of(records, member) }),
        [Func.kAddFeedback]: () => {
          const { bug_time, content, is_recurrent, function_id, images } = sent;
          if (!content) throw new Refusal(notUnderstood, "feedback without a word");
          // The key is taken from the query of the address that the upload replied with. A report
          // without pictures passes, as `every` is true for an empty list.
          if (!images.every((url) => pictures.has(new URL(url).searchParams.get("key") ?? "")))
            throw new Refusal(notUnderstood, "a picture that was not uploaded");
          // Putting new reports in front keeps the list newest first, so the listing needs no
          // sorting.
          of(records, member).unshift({ id: ++lastId, bug_time, content, is_recurrent, function_id, images });
          return { id: lastId };
        },
        [Func.kGetMessageList]: () => {
          // Without `after` the whole chat comes, since ids start at 1. With messages 3, 4 and 6,
          // an `after` of 4 gives 6 alone.
          const msgs = of(chats, member).filter(({ id }) => id > Number(sent.after ?? 0));
          return { msgs, unread: msgs.filter(({ msg_type: by }) => by === SupportAuthor.support).length };
        },
        [Func.kAddMessage]: () => {
          const id = write(member, { content: sent.content, content_type: sent.content_type });
          // The reply goes out before the answer exists; the client meets it only in a later
          // kGetMessageList. `unref` lets the process end while an answer is still pending.
          setTimeout(() => answer(member), answersAfterMs).unref();
          return { id };
        },
      }),
    ),
    "disk/upload": memberEndpoint(
      { file_content: "text", file_name: "text", base: fileBase },
      ({ file_content: sent = "", base }, member) => {
        const content = Buffer.from(sent, "base64");
        if (base?.file_type === FeedbackFileType.picture) {
          const key = randomUUID();
          pictures.set(key, { owner: member, content });
          return { url: `${world.origin}/cgi-bin/disk/feedbackpicture?key=${key}` };
        }
        // Any other file type has to be gzip data with something in it, and is not kept.
        // `gunzipSync` throws by itself on bytes that are not gzip, so this refusal covers only an
        // archive that unpacks to nothing.
        if (gunzipSync(content).length === 0) throw new Refusal(notUnderstood, "an empty file");
        return {};
      },
    ),
    "disk/feedbackpicture": memberEndpoint({ key: "text" }, ({ key = "" }, member) => {
      const picture = pictures.get(key);
      // An unknown key has no owner, so it gets the same refusal as a picture of another member.
      if (picture?.owner !== member) throw new Refusal(DriveResult.noSuchFile, "no such picture of this member");
      return picture.content;
    }),
  };
}
