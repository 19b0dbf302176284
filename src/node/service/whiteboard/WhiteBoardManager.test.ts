/*
 * Runs the announcement service for three signed-in members against one server rig and looks at
 * what each of them, and a fourth person outside, gets to see. The rig and the services are
 * started once and shared by the tests in order to check real requests from end to end. Tests
 * about spaces create their own and filter messages by its id, which keeps their results apart.
 */
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import { get } from "node:https";
import { buffer } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType as AuthType, Vorlix_WhiteBoardFunc } from "@/common/wire/spaces";
import { whiteboard } from "@/node/model/logic_model/whiteboard";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";
import { cookiesOf } from "../../../../standins/drive/sessions";

let rig: DriveServerRig;
let [member, colleague, stranger, reader]: Member[] = [];
const runs = new Map<Member, ServiceRuns>();

beforeAll(async () => {
  rig = await DriveServerRig.start("announcements");
  [member, colleague, stranger, reader] = rig.world.company.members as [Member, Member, Member, Member];
  // The stranger gets no running service, so `of(stranger)` would throw; he serves only as a
  // receiver who must stay without messages.
  for (const one of [member, colleague, reader]) {
    const run = new ServiceRuns(rig, new FakeShell(rig, one));
    runs.set(one, run);
    await run.start();
    await run.signIn();
  }
});
afterAll(async () => {
  // The services stop before the server they talk to.
  for (const run of runs.values()) run.stop();
  await rig.stop();
});

const of = (who: Member | undefined) => runs.get(who as Member)!.services.WhiteBoardManager;
const company = () => rig.world.company;

test("members of a space read its announcement, who may write there changes it, and each is told once", async () => {
  const { id } = rig.world.spaces.create(member as Member, "试产", [
    { to: "member", id: (colleague as Member).vid, right: AuthType.kEdit },
    { to: "member", id: (reader as Member).vid, right: AuthType.kPreviewOnly },
  ]);
  const space = { type: Vorlix_WhiteBoardFunc.kSpaceWhiteBoard, space_id: id };
  expect(await of(colleague).getwhiteboard(space)).toMatchObject({ content: "" });

  // The emoji takes two UTF-16 units, and "+", "=", "%" and "&" are characters that a wrong step
  // of encoding would change, so equality below covers the whole way there and back.
  const content = JSON.stringify({ text: "周五前交😀 & ü+=%" });
  await of(member).setwhiteboard({ ...space, content, oss_msg: { content_has_at: 1, space_name: "试产" } });
  // A precision of -2 lets the time differ by less than 50, here seconds, from now.
  expect(await of(colleague).getwhiteboard(space)).toEqual({
    content,
    vid: String(member?.vid),
    time: expect.closeTo(Date.now() / 1000, -2) as number,
  });
  await expect(of(reader).setwhiteboard({ ...space, content: "", oss_msg: {} })).rejects.toMatchObject({
    ret: DriveResult.notAllowed,
  });

  // Writing counts as having read. The colleague has fetched the text twice by now and still
  // counts as not having read it: only setreadrecord changes that.
  expect(await of(member).getreadrecord(space)).toEqual({ has_readed: true });
  expect(await of(colleague).getreadrecord(space)).toEqual({ has_readed: false });
  await of(colleague).setreadrecord(space);
  expect(await of(colleague).getreadrecord(space)).toEqual({ has_readed: true });

  const { vids } = await of(member).getSpaceMemberList(id);
  expect(new Set(vids)).toEqual(new Set([member, colleague, reader].map((one) => String(one?.vid))));

  // Messages of the whole company's rig pile up across tests, hence the filter by space.
  const told = (who: Member | undefined) =>
    company()
      .messages.of((who as Member).vid)
      .filter(({ white_board_card: card }) => card?.space_id === id)
      .map(({ white_board_card: card }) => card?.content);
  const named = [colleague, stranger].map((one) => String(one?.vid));
  // The stranger is named but is no member of the space, so only the colleague gets "一".
  await of(member).pushwhiteboard({ ...space, push_vids: named, subtitle: "@ 我", content: "一" });
  // All members without the two named leaves the reader, who gets "二"; the sender is not told of
  // her own message.
  await of(member).pushwhiteboard({ ...space, push_all: true, no_push_vids: named, subtitle: "@ 所有人", content: "二" });
  expect([colleague, reader, stranger, member].map(told)).toEqual([["一"], ["二"], [], []]);
});

test("whoever publishes hears which messages were refused, and the others arrive", async () => {
  const { id } = rig.world.spaces.create(member as Member, "验收", [
    { to: "member", id: (colleague as Member).vid, right: AuthType.kEdit },
  ]);
  const space = { type: Vorlix_WhiteBoardFunc.kSpaceWhiteBoard, space_id: id };
  const message = { push_vids: [String((colleague as Member).vid)], subtitle: "@ 我", content: "一" };
  // Only the first call is refused; the spy passes the second on to the real method. Messages are
  // started in their order, so the refused one is index 0.
  const refusals = vi.spyOn(whiteboard, "pushwhiteboard").mockRejectedValueOnce(new Error("refused"));
  const publishing = { ...space, content: "{}", oss_msg: {}, messages: [message, message] };
  expect(await of(member).publishwhiteboard(publishing)).toEqual({ refused: [0] });
  refusals.mockRestore();
  // The refusal of a message does not undo the text, which was stored before.
  expect(await of(colleague).getwhiteboard(space)).toMatchObject({ content: "{}" });
  const messages = company().messages.of((colleague as Member).vid);
  expect(messages.filter(({ white_board_card: card }) => card?.space_id === id)).toHaveLength(1);
});

test("a picture that has gone up is shown to the company, and to nobody else", async () => {
  // These 2,000,004 bytes become 2,666,672 characters of Base64, which tries the upload with a
  // large body.
  const picture = Buffer.concat([Buffer.from("89504e47", "hex"), Buffer.alloc(2_000_000, "+/=")]);
  const { url } = await of(member).uploadimg(picture.toString("base64"));
  const session = cookiesOf(rig.world.sessions.start(reader as Member));
  const cookie = Object.entries(session)
    .map((pair) => pair.join("="))
    .join(";");
  // `once` rejects if the request emits an error, so a failed connection fails the test instead of
  // leaving it waiting.
  const look = async (headers: object): Promise<Buffer> => {
    const [reply] = (await once(get(url, { headers: { ...headers }, rejectUnauthorized: false }), "response")) as [
      IncomingMessage,
    ];
    return buffer(reply);
  };
  expect(picture.equals(await look({ cookie }))).toBe(true);
  expect(String(await look({}))).toBe("not for strangers");
});
