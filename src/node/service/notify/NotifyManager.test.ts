/*
 * Runs the notify calls against a drive server rig: messages are written straight into the rig's
 * company and read back through the services of a signed-in member. Both tests share one rig and
 * one sign-in, so messages and the read mark of the first are still there in the second.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import type { Member } from "../../../../standins/company/company";
import { writeMessage } from "../../../../standins/company/messages";

let rig: DriveServerRig;
let [member, colleague]: Member[] = [];
let runs: ServiceRuns;

beforeAll(async () => {
  rig = await DriveServerRig.start("messages");
  [member, colleague] = rig.world.company.members as [Member, Member];
  runs = new ServiceRuns(rig, new FakeShell(rig, member));
  await runs.start();
  await runs.signIn();
});
afterAll(async () => {
  runs.stop();
  await rig.stop();
});

const company = () => rig.world.company;

test("messages come a page at a time or by id, every digit of it kept, and count as read up to one of them", async () => {
  const { NotifyManager: messages } = runs.services;
  // Unread messages may exist already, so the count is checked relative to this one.
  const before = (await messages.getRedPoint({})).unread;
  const ids = Array.from({ length: 25 }, (_, at) =>
    String(writeMessage(company(), member as Member, { type: 1, message: `${at}`, card_message: null as never })),
  );
  const newest = await messages.getList({});
  expect(newest).toMatchObject({ has_more: true, unread: before + 25 });
  // Without a limit a page has 20 messages: of 25 the newest are 5 to 24, oldest first.
  expect(newest.items.map(({ msg_id }) => msg_id)).toEqual(ids.slice(5));
  // `before` itself is not included: three messages before number 5 are 2, 3 and 4.
  const older = await messages.getList({ before: ids[5], limit: 3 });
  expect(older.items.map(({ message }) => message)).toEqual(["2", "3", "4"]);
  expect((await messages.getList({ ids: [ids[9] as string] })).items.map(({ msg_id }) => msg_id)).toEqual([ids[9]]);
  // Reading up to number 22 leaves 23 and 24.
  expect(await messages.getRedPoint({ read_id: ids[22] })).toEqual({ unread: 2 });
  // An older id does not move the mark back, so the count stays at 2.
  expect(await messages.getRedPoint({ read_id: ids[3] })).toEqual({ unread: 2 });
});

test("who may decide on a file reads who asks for it, and then who has decided; so does who has asked", async () => {
  const { NotifyManager: messages, FileAuthManager: access } = runs.services;
  const { spaces, files, access: changes } = rig.world;
  const space = spaces.create(member as Member, "报价", []);
  const file = files.create(member as Member, { spaceId: space.id, folderId: space.id }, "a.xlsx", 1, 0);
  const taskId = changes.apply(colleague as Member, file.id);
  // Asks the server anew each time, so the second call sees what the decision did to the same
  // card.
  const last = async () => (await messages.getList({ limit: 1 })).items[0]?.share_apply_card;
  expect(await last()).toMatchObject({ task_id: taskId, finish: false, menu: [{ text: "仅预览" }, {}, {}] });

  await access.approveNotifyCardFileAuth({ taskid: taskId, auth: AuthType.kDownload });
  expect(await last()).toMatchObject({ finish: true, finish_info: expect.stringContaining((member as Member).name) });
  // The services are signed in as `member`, so the colleague's message is looked up in the company
  // itself.
  expect(
    company()
      .messages.of((colleague as Member).vid)
      .at(-1),
  ).toMatchObject({ type: 11, share_approve_card: { row2: "a.xlsx" } });
});
