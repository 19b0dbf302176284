/*
 * Runs the account services against a drive server rig and a fake shell. The rig is started once
 * for all tests, while shell, services and sign-in are made anew before each one. What a test adds
 * to the rig's company or files is therefore not undone by the set-up of the next.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import type { ProxySetting } from "@/common/contract/mainService";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { AdminManger } from "@/node/service/account/AdminManger";
import { DriveServerRig, FakeShell, ServiceRuns } from "@/node/service/services.fixture";
import { ShellManager } from "@/node/service/shell/ShellManager";
import type { Member } from "../../../../standins/company/company";

const proxy: ProxySetting = { switch: "on", type: "http", host: "proxy", port: 8080, username: "u", password: "the-pass" };
/**
 * Differs from the stored setting in the host alone, so a comparison shows which source has
 * answered.
 */
const ofHalyx: ProxySetting = { ...proxy, host: "halyx-proxy" };

let rig: DriveServerRig;
let member: Member;
let colleague: Member;
let shell: FakeShell;
let runs: ServiceRuns;

beforeAll(async () => {
  rig = await DriveServerRig.start("account services");
  [member, colleague] = rig.world.company.members as [Member, Member];
});
afterAll(() => rig.stop());
beforeEach(async () => {
  // The fake host app gives its setting only for a truthy argument, so the call must really pass
  // one.
  shell = new FakeShell(rig, member, { "mainService.halyx_getHalyxProxyConfig": async (wants) => (wants ? ofHalyx : undefined) });
  runs = new ServiceRuns(rig, shell);
  await runs.start();
  await runs.signIn();
});
afterEach(() => runs.stop());

test("the host app's proxy counts first, then the stored one; each change reaches the shell", async () => {
  const { ProxySettingManager } = runs.services;
  // This uses up the one read that asks the host app; the read after the updates comes from the
  // store.
  expect(await ProxySettingManager.get()).toEqual(ofHalyx);
  await ProxySettingManager.update(proxy);
  await ProxySettingManager.update({ ...proxy, port: 8081 });
  // The id is still 1 after two updates, because the second takes over the id of the stored
  // setting.
  expect(await ProxySettingManager.get()).toEqual({ id: 1, ...proxy, port: 8081 });
  expect(shell.called.filter((name) => name === "updateProxy")).toHaveLength(2);
  // Equal to what is stored, so update returns before it saves or tells the shell, and the count
  // stays at 2.
  await ProxySettingManager.update({ ...proxy, port: 8081 });
  expect(shell.called.filter((name) => name === "updateProxy")).toHaveLength(2);
});

test("a colleague's upload is told, until it is read; the last list shows at once on the next visit", async () => {
  const { company, files } = rig.world;
  // Both members must share a space, or the colleague's upload would not show up for the member.
  const space = company.spacesOf(member).find((shared) => company.spacesOf(colleague).includes(shared))!;
  const asked = { corpid: 0, spaceid: space.id };
  const { MessageManager } = runs.services;
  // Clears what was unread before, so that the 1 below counts this upload alone.
  await MessageManager.markReadAllMsg(asked);
  const target = { spaceId: space.id, folderId: space.id };
  const { id } = files.create(colleague, target, "报价.xlsx", Vldiskfilecomm_EntryType.kEntryFile, 5);
  expect(await MessageManager.getRedPoint(asked)).toBe(1);
  // The server has the message by now, but a local call sees only lists fetched earlier, and there
  // is none yet.
  expect(await MessageManager.getMessageList(asked, true)).toEqual([]);
  const list = await MessageManager.getMessageList(asked, false);
  expect(list[0]).toMatchObject({ file_id: id, file_name: "报价.xlsx", vid: String(colleague.vid), is_read: false });
  expect(await MessageManager.getMessageList(asked, true)).toEqual(list);
  await MessageManager.markReadAllMsg(asked);
  expect(await MessageManager.getRedPoint(asked)).toBe(0);
});

test("the phone is bound with the code that was sent to it, and with no other", async () => {
  const { LoginManager } = runs.services;
  const { code } = (await LoginManager.getVerifyCode("86", "13800138000")) as { readonly code: string };
  // The wrong code is tried first, which also shows that a failed attempt does not use up the
  // right one.
  const wrong = LoginManager.checkVerifyCode("0", "86", "13800138000");
  await expect(wrong).rejects.toMatchObject({ ret: DriveResult.wrongPhoneCode });
  await LoginManager.checkVerifyCode(code, "86", "13800138000");
});

test("a notice that was closed does not come back", async () => {
  const { ConfigManager } = runs.services;
  const notice = { task_id: "t1", type: 0, content: ["<p>"], effect_app: 0, close_type: 1, effect_time: 1 };
  rig.world.company.popUps.push(notice);
  const list = await ConfigManager.getAdConfig();
  expect(list).toEqual([{ ...notice, vid: String(member.vid) }]);
  // Closing takes the list as getAdConfig gave it, with the member's vid added to each notice.
  await ConfigManager.closeAd({ list, needReport: true });
  expect(await ConfigManager.getAdConfig()).toEqual([]);
});

test("a chat room is opened by one link, whatever its id holds", () => {
  const opened: Array<readonly string[]> = [];
  // The second argument stands in for starting a tool: it records the command, and nothing is
  // opened.
  const system = new ShellManager("linux", (tool, args) => opened.push([tool, ...args]));
  // An empty object will do as the sign-in, because opening a room never reads it.
  new AdminManger({} as never, system).openHalyxChatRoom('7 "; touch x');
  // The whole link is one argument: space became %20, the quote %22 and the semicolon %3B.
  expect(opened).toEqual([["xdg-open", "halyx://message?roomid=7%20%22%3B%20touch%20x"]]);
});
