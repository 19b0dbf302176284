/*
 * Sends fault reports and chat messages through the feedback service to a server rig and reads
 * them back. Both tests share one signed-in run of the services, so `start` and `signIn` have to
 * come first, and the rig stops after the services that use it.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { FeedbackFunction, SupportAuthor, SupportContent } from "@/common/wire/feedback";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";

let rig: DriveServerRig;
let runs: ServiceRuns;

beforeAll(async () => {
  rig = await DriveServerRig.start("feedback");
  runs = new ServiceRuns(rig, new FakeShell(rig, rig.world.company.members[0]!));
  await runs.start();
  await runs.signIn();
});
afterAll(async () => {
  runs.stop();
  await rig.stop();
});

test("feedback comes back as it was sent, with its picture, and the session goes to no other server for one", async () => {
  const { FeedbackManager: support } = runs.services;
  // The PNG signature's first four bytes, then 0 and 255: bytes that would not survive being
  // handled as text.
  const content = Buffer.from([137, 80, 78, 71, 0, 255]).toString("base64");
  const address = await support.upload("a.png", content, "image/png");
  const record = {
    bug_time: 1_780_000_000,
    content: "50% & <b>",
    is_recurrent: true,
    function_id: FeedbackFunction.lettrio,
    images: [address],
  };
  const { id } = await support.addFeedback(record);
  expect((await support.getFeedbackList()).msgs).toMatchObject([{ id, ...record }]);
  expect(await support.getImage(address, "image/png")).toBe(`data:image/png;base64,${content}`);
  // The two refusals come from different checks: here the origin differs from the server's, below
  // the name has characters other than letters, digits and underscores.
  await expect(support.getImage("https://other.test/a.png")).rejects.toThrow("another server");
  await expect(support.sendAjax("../disk/logout")).rejects.toThrow("no request about feedback");
});

test("the support's answer comes after the member's message", async () => {
  const { FeedbackManager: support } = runs.services;
  const { id } = await support.addcase({ content: "你好", content_type: SupportContent.text });
  expect((await support.getList({})).msgs).toMatchObject([{ id, content: "你好", msg_type: SupportAuthor.member }]);
  // The answer arrives some time after the message, so the count is asked for again until it is 1.
  await vi.waitFor(async () => expect(await support.getUnreadCount({ after: id })).toBe(1), { interval: 200 });
  expect((await support.getList({ after: id })).msgs).toMatchObject([{ msg_type: SupportAuthor.support }]);
});
