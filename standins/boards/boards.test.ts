import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import type { IncomingMessage } from "node:http";
import { get } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { PostPage, BoardListEntry, BoardActivity } from "@/common/contract/boardServices";
import type { BlackboardInfo, BlackboardPost, BoardProfile, BotCommand } from "@/common/contract/boardRecords";
import { DriveResult } from "@/common/wire/results";
import type { TaskListInfo, TaskListTable, TaskRow } from "@/common/contract/taskRecords";
import { parseWithTextIds } from "@/common/bigIntSafeJson";
import { boardPath, boardPaths, boardSocket, BoardResult, type BlackboardNotice } from "@/common/wire/boards";
import { DriveClient, LinkClient } from "../clients.fixture";
import { startStandins, type Standins } from "../index";
import { botVids } from "./bots";
import { textContent } from "./content";
import { boardNames } from "./words";

/** A member with their client's two roads to the board server. */
type Colleague = {
  readonly vid: string;
  /**
   * Takes the bare method name, which `boardPath` turns into a path. When the server refuses, the
   * promise rejects with the result code in its message, which is what the tests for refusals look
   * for.
   */
  readonly ask: <Body extends object = object>(method: string, fields?: object) => Promise<Body>;
  /** By default with the member's session. */
  readonly get: (path: string, cookie?: string) => Promise<{ status: number | undefined; type: string | undefined }>;
  /**
   * Notices in the order in which they came. The socket's listener holds on to this very array, so
   * tests empty it through its length; a new array in its place would stay empty.
   */
  readonly heard: BlackboardNotice[];
  readonly socket: WebSocket;
};

let folder: string;
let standins: Standins;
let anna: Colleague;
let ben: Colleague;
/**
 * `post` reads this at the time of the call, so a test may point it to another board, as the one
 * about rules does. `beforeEach` sets it anew.
 */
let blackid: string;

async function signIn(profile: string): Promise<Colleague> {
  const seat = profile === "one" ? standins : await standins.join(join(folder, profile));
  const link = await LinkClient.open(seat.file);
  const drive = await DriveClient.signIn(link);
  link.close();
  // Port and authority come from the sign-in. The certificate has to be handed over as `ca`,
  // because Node would otherwise check the server against its built-in roots.
  const { nimbra_admin_port: port, cacert_path: authority } = drive.server;
  const socket = new WebSocket(`wss://127.0.0.1:${port}${boardSocket.path}`, { ca: readFileSync(authority) });
  const heard: BlackboardNotice[] = [];
  const cookie = Object.entries(drive.cookies)
    .map((pair) => pair.join("="))
    .join(";");
  // A request over the socket is a JSON frame that looks like an HTTP request. The session travels
  // in the frame's own header, not in the handshake.
  const send = (path: string): void =>
    socket.send(JSON.stringify({ http: { method: "POST", path, header: { Cookie: cookie } } }));
  await new Promise<void>((resolve, reject) => {
    // This listener stays after the promise has settled. Its `reject` then does nothing, but
    // without a listener an `error` event would be thrown.
    socket.on("error", reject);
    socket.on("open", () => send(boardSocket.hello));
    socket.on("message", (data: Buffer) => {
      const { scene, content } = JSON.parse(data.toString()) as { scene: string; content: string };
      // A frame that is no notice is either the answer to a request, known by its `reply_id`, or
      // something to be answered with a keep-alive. Later answers call `resolve` again, which has
      // no effect.
      if (scene !== "notify") return content.includes("reply_id") ? resolve() : send(boardSocket.keepAlive);
      // A notice is wrapped twice: the content is JSON in base64, and its `blackboard-message` is
      // again JSON in base64, with the notice under `msg`.
      const { "blackboard-message": message } = JSON.parse(Buffer.from(content, "base64").toString()) as Record<string, string>;
      const { msg } = JSON.parse(Buffer.from(message ?? "", "base64").toString()) as { msg: BlackboardNotice };
      heard.push(msg);
    });
  });
  return {
    vid: drive.cookies["nimbra_uin"] ?? "",
    // `fields` defaults to an empty object, so methods without parameters still send a body
    // object.
    ask: (method, fields = {}) => drive.ask(boardPath(method), fields),
    get: async (path, header = cookie) => {
      const address = `https://127.0.0.1:${port}${path}`;
      const asked = get(address, { ca: readFileSync(authority), headers: { cookie: header } });
      // `once` also rejects when the request emits `error`, so a failed connection fails the test
      // instead of leaving it to wait.
      const [reply] = (await once(asked, "response")) as [IncomingMessage];
      // Only status and type matter here. The body still has to be drained, since a response that
      // nobody reads keeps its connection busy.
      reply.resume();
      return { status: reply.statusCode, type: reply.headers["content-type"] };
    },
    heard,
    socket,
  };
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-boards-"));
  standins = await startStandins({ profile: join(folder, "one") });
  // The awaits in the list run one after the other. Both need `standins` to be set, "one" for its
  // file and "two" for `join`.
  [anna, ben] = [await signIn("one"), await signIn("two")];
});
afterAll(async () => {
  // `terminate` drops the connections without a closing handshake, before the server itself is
  // closed.
  for (const { socket } of [anna, ben]) socket.terminate();
  await standins.close();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  const { list } = await ben.ask<{ list: BoardListEntry[] }>("getBlackboardList");
  const shared = list.map(({ info }) => info.blackboard_id);
  const own = await anna.ask<{ list: BoardListEntry[] }>("getBlackboardList");
  // The first board in anna's order that ben lists too. With no board in common this is an empty
  // text.
  blackid = own.list.map(({ info }) => info.blackboard_id).find((id) => shared.includes(id)) ?? "";
  anna.heard.length = ben.heard.length = 0;
});

/**
 * The whole content is turned into text, so a test can look for words without knowing where in the
 * messages they are.
 */
const texts = (posts: readonly BlackboardPost[]): string[] => posts.map(({ content_json }) => JSON.stringify(content_json));
/**
 * A random `appinfo` makes each call a post of its own. Passing the same one twice plays a client
 * that sends again.
 */
const post = (by: Colleague, text: string, appinfo = `${Math.random()}`) =>
  by.ask<{ postid: string }>("createBlackBoardPost", { blackid, appinfo, post_json: textContent(text) });

test("a post that is sent twice is there once, and whoever reads the board hears of it", async () => {
  const first = await post(anna, "你好", "sent");
  expect(await post(anna, "你好", "sent")).toEqual(first);
  // With `lastid` "0" and direction 0 the page holds the newest posts, here two. Had the second
  // sending been stored, both would contain the text, so the first must not.
  const page = await ben.ask<PostPage>("getBlackboardPostList", { blackid, direction: 0, lastid: "0", limit: 2, version: 1 });
  expect(texts(page.postlist?.list ?? [])).toEqual([expect.not.stringContaining("你好"), expect.stringContaining("你好")]);
  const notice = { blackid, postid: first.postid };
  // Notices come over the socket, apart from the answer to the request, hence the waiting. Ben
  // gets a 2 and then a 9 for the post, while anna, who wrote it, gets the 2 alone.
  await vi.waitFor(() =>
    expect(ben.heard).toEqual([
      { type: 2, ...notice },
      { type: 9, ...notice },
    ]),
  );
  expect(anna.heard).toEqual([{ type: 2, ...notice }]);

  await standins.control.holdBoardEchoes(true);
  const { postid } = await post(anna, "迟到的回声");
  // Ben's notice is awaited first. Only then does it mean something that anna has none: the post
  // has been announced and her echo is being held back.
  await vi.waitFor(() => expect(ben.heard).toContainEqual({ type: 2, blackid, postid }));
  expect(anna.heard).not.toContainEqual({ type: 2, blackid, postid });
  // Letting go delivers the notice that was held. It also puts the shared server back for the
  // tests that follow.
  await standins.control.holdBoardEchoes(false);
  await vi.waitFor(() => expect(anna.heard).toContainEqual({ type: 2, blackid, postid }));
});

test("pages lead through all posts, up and down, without a gap", async () => {
  // Nine posts make sure that there are at least nine floors, whatever ran before. The second
  // page, which starts at `last - 7`, then starts at floor 2 or higher, so `isend` has to be 0.
  for (let n = 0; n < 9; n += 1) await post(anna, `第 ${n} 条`);
  const read = (fields: object) => ben.ask<PostPage>("getBlackboardPostList", { blackid, limit: 4, version: 1, ...fields });
  const floors = ({ postlist }: PostPage): number[] => (postlist?.list ?? []).map(({ floor }) => floor);
  const latest = await read({ direction: 0, lastid: "0" });
  const [last = 0] = floors(latest).slice(-1);
  // A page is in rising order even when it is read from the end. With a last floor of 12 it holds
  // 9, 10, 11 and 12.
  expect(floors(latest)).toEqual([last - 3, last - 2, last - 1, last]);
  // Direction 1 leads to older posts, from `forwardid`, and leaves out the post at the cursor.
  // After 9 to 12 come 5 to 8.
  const older = await read({ direction: 1, lastid: latest.forwardid });
  expect([floors(older), older.isend]).toEqual([[last - 7, last - 6, last - 5, last - 4], 0]);
  // With `getnearlast` the post named by `lastid` is itself on the page, which suits a jump to one
  // post.
  const around = await read({ direction: 0, lastid: String(last - 5), getnearlast: 1 });
  expect([floors(around).includes(last - 5), around.isend]).toEqual([true, 0]);
  const newer = await read({ direction: 0, lastid: around.lastid });
  // Downwards, `lastid` is the cursor and is left out as well, so the next page starts one floor
  // above it.
  expect(floors(newer)[0]).toBe(Number(around.lastid) + 1);
  // Above floor 3 there are just 1 and 2, fewer than the limit of four, and `isend` says that the
  // top is reached.
  const first = await read({ direction: 1, lastid: "3" });
  expect([floors(first), first.isend]).toEqual([[1, 2], 1]);
});

test("an answer reaches whom it concerns, as a notice, an anchor and an activity", async () => {
  const { postid } = await post(anna, "谁来？");
  anna.heard.length = 0;
  // Naming anna in the content is what makes `isReplyAt` true in the notice and in the anchor
  // below.
  const mention = { content_type: 5 as const, at_msg: { uin: anna.vid, name: "" } };
  const answer = { blackid, postid, reply_type: 0, appinfo: "answer", content_json: textContent("我来", mention) };
  const { replyid } = await ben.ask<{ replyid: string }>("createBlackBoardPostReply", answer);
  const { floor } = (await anna.ask<{ post: BlackboardPost }>("getBlackboardPostInfo", { blackid, postid })).post;
  // Anna wrote the post and is mentioned in the answer. She gets three notices in this order, and
  // only the last carries floor and mention.
  await vi.waitFor(() =>
    expect(anna.heard).toEqual([
      { type: 4, blackid, postid, replyid },
      { type: 3, blackid, postid },
      { type: 6, blackid, postid, replyid, floor, isReplyAt: true },
    ]),
  );
  const { info } = await anna.ask<{ info: BoardProfile }>("getBlackboardInfo", { blackboard_id: blackid });
  // Other anchors may be in the list from earlier tests, so it only has to contain this one.
  expect(info.unread?.list).toContainEqual({ floor, isReplyAt: true });
  const activity = () =>
    anna.ask<{ list: BoardActivity[]; unread_count: number }>("getRelatedMePostList", { lastid: "0", limit: 20 });
  // Reading the list also marks it as read: the first call still counts something unread, and the
  // second, two lines below, counts 0. The order of the two calls is therefore part of the test.
  const { list, unread_count } = await activity();
  expect([list[0]?.postinfo.postid, list[0]?.reply_list[0]?.replyid, list[0]?.sub_type]).toEqual([postid, replyid, 3]);
  expect([unread_count > 0, (await activity()).unread_count]).toEqual([true, 0]);
});

test("a private board is closed to others until they are let in", async () => {
  const made = await anna.ask<{ info: BlackboardInfo }>("createBlackboard", {
    name: "保密",
    desc: "",
    is_private: 1,
    teamid: "",
  });
  const id = made.info.blackboard_id;
  const read = () => ben.ask("getBlackboardPostList", { blackid: id, direction: 0, lastid: "0", limit: 20, version: 1 });
  await expect(read()).rejects.toThrow(String(BoardResult.notReadable));
  const profileOf = async (by: Colleague) =>
    (await by.ask<{ info: BoardProfile }>("getBlackboardInfo", { blackboard_id: id })).info;
  // Someone outside still gets the profile of a private board, but without its list of members.
  expect((await profileOf(ben)).info.follow_vids).toBeUndefined();
  await ben.ask("requestAddUserToBBTeam", { blackid: id, vids: [ben.vid] });
  // The list that is sent replaces the old one. The present members go along with ben, because
  // leaving one out would count as removing them.
  const members = (await profileOf(anna)).info.follow_vids?.vids ?? [];
  await anna.ask("modifyBlackboard", { info: { blackboard_id: id, follow_vids: { vids: [...members, ben.vid] } } });
  await read();
  const change = (fields: object) => ben.ask("modifyBlackboard", { info: { blackboard_id: id, ...fields } });
  // As a plain member ben can read but not manage. The rename is refused, and so is the list below
  // with him alone in it, since it would remove anna.
  await expect(change({ name: "公开" })).rejects.toThrow(String(DriveResult.notAllowed));
  await expect(change({ follow_vids: { vids: [ben.vid] } })).rejects.toThrow(String(DriveResult.notAllowed));
  ben.heard.length = 0;
  await anna.ask("kickBlackboardFollower", { blackid: id, vids: [ben.vid] });
  await expect(read()).rejects.toThrow(String(BoardResult.notReadable));
  // The notice goes to the members as they were before the removal, so ben hears of it although he
  // is already out.
  await vi.waitFor(() => expect(ben.heard).toEqual([{ type: 1, blackid: id }]));
});

test("posts keep the board's rules, and an archived board stays as it is", async () => {
  const { list } = await anna.ask<{ list: Array<{ teamid: string }> }>("getVidVisibleTeam");
  const board = { name: "有规则的", desc: "", is_private: 0, teamid: list[0]?.teamid };
  const { info } = await anna.ask<{ info: BlackboardInfo }>("createBlackboard", board);
  // Same name and same team: the answer names the board that is there, and no second one is made.
  expect(await anna.ask("createBlackboard", board)).toEqual({ duplicate_name_id: info.blackboard_id });
  blackid = info.blackboard_id;
  // Seeing the public board through his team is not enough to post; ben has to follow it first.
  await expect(post(ben, "还没加入")).rejects.toThrow(String(DriveResult.notAllowed));
  await ben.ask("followBlackboard", { blackid });
  const everybody = { constraint_type: 0 };
  // Five signs at least. "太短" has two and is refused, while "这次够长了" has exactly five and passes.
  const rules = { type: 1, must_add_attachment: false, has_lest_word_num_limit: true, lest_word_num: 5 };
  await anna.ask("setBlackboardConstrainForNode", {
    blackid,
    post_constraint: everybody,
    reply_constraint: everybody,
    send_post_constraint: rules,
  });
  await expect(post(ben, "太短")).rejects.toThrow(String(BoardResult.againstRules));
  await post(ben, "这次够长了");
  await anna.ask("modifyBlackboard", { info: { blackboard_id: blackid, is_archived: true } });
  // This text has six signs, so the rule about length is met and the refusal comes from the
  // archiving.
  await expect(post(ben, "这次也够长了")).rejects.toThrow(String(BoardResult.notReadable));
  const archive = await ben.ask<{ list: BoardListEntry[] }>("getBlackboardList", { only_archived: true, lastid: "0", limit: 1 });
  expect(archive.list[0]?.info.blackboard_id).toBe(blackid);
});

test("a bot answers a command with a card, which shows who has used its buttons", async () => {
  const { info } = await anna.ask<{ info: BoardProfile }>("getBlackboardInfo", { blackboard_id: blackid });
  // The bots are let in like other members, by sending the whole list with their ids added.
  const vids = [...(info.info.follow_vids?.vids ?? []), ...botVids];
  await anna.ask("modifyBlackboard", { info: { blackboard_id: blackid, follow_vids: { vids } } });
  const { list } = await anna.ask<{ list: BotCommand[] }>("getWebHookBuildInFunctionList", { blackboard_id: blackid });
  // A bot without commands is listed with an entry that has no `cmd`, so the search takes the
  // first entry that has one.
  const { webhookid, cmd } = list.find((one) => one.cmd) as BotCommand;
  const robot_cmd = { blackid, roomid: blackid, webhookid, cmd, cmd_parm: "main", type: 0 };
  await anna.ask("reportAppEvent", { type: 24, robot_cmd });
  const latest = async () => {
    const asked = { blackid, direction: 0, lastid: "0", limit: 1, version: 1 };
    return (await anna.ask<PostPage>("getBlackboardPostList", asked)).postlist?.list[0] as BlackboardPost;
  };
  // The bot's answer is an ordinary post, and by now the newest one on the board.
  const card = await latest();
  const attachment = (of: BlackboardPost) =>
    of.content_json.messages[0]?.["hx_richmessage_bb.MARKDOWN_MESSAGE"]?.attachments?.[0];
  const { callback_id, attachment_result } = attachment(card) ?? {};
  const { name, value } = attachment_result?.actions[0] ?? {};
  const clicked = { msgsender: card.creator, callback_id, blackid, postid: card.postid, replyid: "" };
  await ben.ask("reportAppEvent", { type: 23, blackboard_attach_click: { ...clicked, actions: [{ name, value, type: 0 }] } });
  // The card is fetched again, since the mark is kept in the stored post. Ben is listed on the
  // button that he used, once.
  expect(attachment(await latest())?.attachment_result?.actions[0]?.clicked_on_blackboard).toEqual([{ vid: ben.vid }]);
});

test("a picture goes out to whoever may read its post, and to nobody else", async () => {
  const { list } = await ben.ask<{ list: BoardListEntry[] }>("getBlackboardList");
  const board = list.find(({ info }) => info.name === boardNames.company[0])?.info.blackboard_id ?? "";
  const asked = { blackid: board, direction: 0, lastid: "0", limit: 20, version: 1 };
  const { postlist } = await ben.ask<PostPage>("getBlackboardPostList", asked);
  // Collects a download address for each picture among the posts of the page. The address names
  // file, post and board together, and other messages add nothing.
  const shown = (postlist?.list ?? []).flatMap(({ postid, content_json: { messages } }) =>
    messages.flatMap((message) => {
      const id = message["hx_richmessage_bb.FILE_MESSAGE"]?.file_id;
      return id ? [`${boardPaths.downloadPic}?file_id=${id}&auto_orient=true&postid=${postid}&blackboard_id=${board}`] : [];
    }),
  );
  const [address = ""] = shown;
  expect(await ben.get(address)).toEqual({ status: 200, type: "image/jpeg" });
  // Ben's session is still sent here, but the post id no longer goes with the picture, which gives
  // 403. The request after it has the right address and no session.
  expect((await ben.get(address.replace(/postid=\d+/, "postid=1"))).status).toBe(403);
  expect((await ben.get(address, "")).status).toBe(403);
});

test("a task that one member changes shows at the other as the columns say", async () => {
  const open = await anna.ask<{ json_data: string }>("openbbtasklist", { info: { black_id: blackid } });
  const list = JSON.parse(open.json_data) as TaskListInfo;
  // Reads as ben what anna has changed. `JSON.parse` would round whole numbers above 2^53, so this
  // parser is used, and ids are compared as text.
  const read = async (fields: object = {}) => {
    const { json_data } = await ben.ask<{ json_data: string }>("getbbtasks", { black_id: blackid, ...fields });
    return parseWithTextIds(json_data) as TaskListTable;
  };
  // Column ids are given by the server, so they are looked up by the name of the system column.
  const columnOf = async (name: string) =>
    (await read()).schemas[0]?.columns.find((one) => one.is_sys_field && one.name === name)?.id ?? "";
  const [title, assignor, remarks] = [await columnOf("title"), await columnOf("assignor"), await columnOf("remarks")];
  const of = { black_id: blackid, table_id: list.id };
  const opers = [
    { column_id: title, text_value: "写测试" },
    { column_id: assignor, vid_value: { vid: BigInt(ben.vid), name: "", image_url: "" } },
  ];
  const { json_data } = await anna.ask<{ json_data: string }>("createbbtask", { ...of, opers });
  const { id } = JSON.parse(json_data) as TaskRow;
  await anna.ask("modifybbtask", { ...of, row_id: id, opers: [{ column_id: remarks, remark_value: '{"abstract":"注"}' }] });
  // The same row read twice, once in the whole table and once by its id. The remarks come only
  // with the second reading, and as an object, though they were sent as JSON text.
  const [whole, single] = [await read(), await read({ table_ids: [list.id], row_ids: [id] })].map(({ table_datas }) =>
    table_datas[0]?.rows.find((row) => row.id === id),
  );
  expect(whole?.cell_values).toMatchObject({ [title]: "写测试", [assignor]: { vid: ben.vid } });
  expect([whole?.cell_values?.[remarks], single?.cell_values?.[remarks]]).toEqual([undefined, { abstract: "注" }]);

  // A date for a column that holds text is refused.
  const wrong = { ...of, row_id: id, opers: [{ column_id: title, date_value: 5 }] };
  await expect(anna.ask("modifybbtask", wrong)).rejects.toThrow("-1");
  const asked = { ...of, row_id: id, discuss_content: "怎么测？" };
  // A discussion of a task is a post on the board, written by whoever started it.
  const { post_id } = await ben.ask<{ post_id: string }>("createbbtaskdiscuss", asked);
  expect((await anna.ask<{ post: BlackboardPost }>("getBlackboardPostInfo", { blackid, postid: post_id })).post.creator).toBe(
    ben.vid,
  );
  // Only the last five notices are compared, in order, so whatever anna heard before them does not
  // matter.
  await vi.waitFor(() => expect(anna.heard.map(({ type }) => type).slice(-5)).toEqual([11, 11, 2, 9, 12]));
});
