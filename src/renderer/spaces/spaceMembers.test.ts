/*
 * Checks how the members and settings of an existing space are changed, which menu a member gets,
 * and how an invitation reads. The first tests run `useSpaceMembers` in an empty component against
 * a small server made by `open`; they look at `server.changes` for what was asked and at `members`
 * for what the page then shows. A test steers the server by writing to it: `setting` for what a
 * colleague has switched, `refusal` for the code with which changes fail. The menu and the
 * invitation are plain functions and are called without a page.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import { defineComponent } from "vue";
import type { MemberEntry, SecureSetting } from "@/common/contract/rights";
import type { MemberListChange, SpaceInfo } from "@/common/contract/roomManager";
import { SpaceMgrFunc } from "@/renderer/items/DriveConstants";
import { keyOfEntry, type ListedEntry } from "@/renderer/members/authMemberTree";
import { space as spaceRecord } from "@/renderer/pages/index/mainWindow.fixture";
import { spaceLevelItems } from "@/renderer/members/levelMenu";
import { formatSpace } from "@/renderer/items/formatSpace";
import { getDropMenu, type Standing } from "@/renderer/spaces/spaceMemberMenu";
import { describeInvitation } from "@/renderer/spaces/useInvitation";
import { useSpaceMembers, type SpaceMembers } from "@/renderer/spaces/useSpaceMembers";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * The server replaces this object and doesn't alter it, so the tests can share it.
 */
const firstSetting: SecureSetting = {
  enable_watermark: false,
  enable_watermark_admin: false,
  add_member_only_admin: false,
  enable_share_url: true,
  share_url_no_approve: false,
  share_url_no_approve_default_auth: 1,
};
/**
 * A person or, with type 2, a department at the top of the tree, with level 2 and added by 5, who
 * is also the `vid` of the standings below. `more` comes last and wins, but `key` is made from
 * `id` and `type` alone.
 */
const entry = (id: string, type = 1, more: Partial<ListedEntry> = {}): ListedEntry => ({
  key: keyOfEntry({ id, type }),
  id,
  type,
  name: id,
  leaf: type !== 2,
  auth: 2,
  fromVid: "5",
  inheritAuth: false,
  depth: 1,
  isDepartment: type === 2,
  ...more,
});

/** The member is 5 and manages the space; the server keeps what it is sent. */
async function open() {
  const server = {
    members: [
      { id: "5", type: 1, auth: 3 },
      { id: "7", type: 1, auth: 2 },
    ] as readonly MemberEntry[],
    setting: firstSetting,
    own: 3,
    refusal: 0,
    changes: [] as MemberListChange[],
  };
  const record = (operatorAuth = server.own): SpaceInfo => ({
    ...spaceRecord("s", { operatorAuth }),
    auth_list: { info: server.members, quit_vid: [], version: 1, secure_setting: server.setting },
  });
  function change(asked: MemberListChange): SpaceInfo {
    // Noted before a refusal is thrown, so attempts count, not successes. A changed member list
    // goes no further than this: `server.members` keeps its two entries.
    server.changes.push(asked);
    if (server.refusal) throw server.refusal;
    const before = server.own;
    if (asked.setting) server.setting = asked.setting;
    // Later reads give level 2, while the answer to this very change still gives the 3 kept in
    // `before`.
    if (asked.func === SpaceMgrFunc.kSpaceManagerAbdicate) server.own = 2;
    return record(before); // the answer knows nothing of the member's own new level
  }
  // Filled during the component's setup, so it can be read once `openTestPage` has been awaited.
  let members!: SpaceMembers;
  const page = await openTestPage(
    defineComponent(() => ((members = useSpaceMembers("s")), () => null)),
    {
      shell: { modules: { loginAccount: { vid: "5", corpId: "8" } } },
      service(method, [first]) {
        if (method === "RoomManager.updateAuthList") return change(first as MemberListChange);
        return /^RoomManager\.(getRoomAuth|updateRoom)Info/.test(method) ? record() : undefined;
      },
    },
  );
  // The space enters the store's list after the composable has been set up, which therefore has to
  // notice it later.
  page.store.commit("folder_setSpaceList", { spaceList: [formatSpace(record())] });
  return { members, server };
}

test("settings that are switched one after the other, here and by a colleague, don't set each other back", async () => {
  const { members, server } = await open();
  server.setting = { ...firstSetting, share_url_no_approve: true }; // by a colleague
  members.changeSetting({ enable_watermark: true });
  members.changeSetting({ add_member_only_admin: true });
  // Both switches show at once, before the server has answered.
  expect(members.setting.value).toMatchObject({ enable_watermark: true, add_member_only_admin: true });
  await expect.poll(() => server.changes.length).toBe(2);
  await flushPromises();
  // The server takes a setting as a whole, so what is sent has to carry the colleague's switch and
  // the one before it. Had the second change been built on `firstSetting`, `share_url_no_approve`
  // and `enable_watermark` would both be false again.
  const all = { ...firstSetting, share_url_no_approve: true, enable_watermark: true, add_member_only_admin: true };
  expect([server.setting, members.setting.value]).toEqual([all, all]);

  server.refusal = -9010;
  members.changeSetting({ enable_watermark: false });
  // The refused switch shows its old value again, which the server still holds.
  await expect.poll(() => members.setting.value.enable_watermark).toBe(true);
});

test("a change that has not come through is told in words for people, and once", async () => {
  const { members, server } = await open();
  server.refusal = -5004;
  await members.changeLevel([entry("7")], 1);
  await flushPromises();
  const told = Array.from(document.querySelectorAll("[role=alert], [role=status]"), ({ textContent }) => textContent);
  // A list of exactly one text fails as well when the note appears twice or shows the bare code.
  expect(told).toEqual(["操作失败，请稍候重试"]);
});

test("a member and a department with the same id are two; who stands twice in the tree is changed once", async () => {
  const { members, server } = await open();
  await members.changeLevel([entry("7"), entry("7", 2), entry("7", 1, { depth: 2 })], 1);
  // Three entries make two changes: the person at depth 1 and at depth 2 has one key, the
  // department another, as the type is part of it.
  expect(server.changes[0]?.auth_list).toEqual([
    { id: "7", auth: 1, type: 1 },
    { id: "7", auth: 1, type: 2 },
  ]);
  await members.addMember([entry("7"), entry("7", 2), entry("9", 1, { circleId: "3" })]);
  // Person 7 is in the space already and is left out; department 7 isn't, as the change above was
  // merely recorded. New members get level 2, the guest with a `circleId` level 1.
  expect(server.changes[1]?.auth_list).toEqual([
    { id: "7", auth: 2, type: 2 },
    { id: "9", auth: 1, type: 1, circleId: "3" },
  ]);
});

test("who has handed a space over is no longer its manager here", async () => {
  const { members } = await open();
  expect(members.isManager.value).toBe(true);
  await members.abdicate(entry("7"));
  // The answer to the change still names level 3; if it were taken over as it is, this would stay
  // true.
  expect(members.isManager.value).toBe(false);
});

/**
 * The wanted keys follow the order of the groups: levels, 3 for handing over, 255 for removal. For
 * a guest the ceiling is the weight of level 1, so 2 drops out, and 3 is kept for colleagues: 1, 4
 * and 255 remain. A department at depth 2 is no colleague and lies too deep to be removed, so it
 * has the levels alone.
 */
const manager: Standing = { vid: "5", operatorAuth: 3, setting: {}, levels: spaceLevelItems, isTeamShareSpace: false };
const editor: Standing = { ...manager, operatorAuth: 2 };
test.each([
  { name: "a manager, of a colleague", of: entry("7"), standing: manager, want: [2, 1, 4, 3, 255] },
  { name: "a manager, of a part of a department", of: entry("7", 2, { depth: 2 }), standing: manager, want: [2, 1, 4] },
  { name: "a manager, of a guest", of: entry("7", 1, { groupId: "3" }), standing: manager, want: [1, 4, 255] },
  { name: "a manager, in a team's space", of: entry("7"), standing: { ...manager, isTeamShareSpace: true }, want: [2, 1, 4] },
  { name: "a reader, of whom they have added", of: entry("7"), standing: { ...manager, operatorAuth: 1 }, want: [1, 4, 255] },
  { name: "an editor, of whom others have added", of: entry("7", 1, { fromVid: "6" }), standing: editor, want: [] },
  {
    name: "an editor, where only managers change members",
    of: entry("7"),
    standing: { ...editor, setting: { add_member_only_admin: true } },
    want: [],
  },
])("what can be done with a member by $name", ({ of, standing, want }) => {
  const keys = getDropMenu(of, standing).flatMap((group) => group.map(({ key }) => key));
  expect(keys).toEqual(want);
});

test("an invitation always holds a way to the space, whatever that is called", () => {
  // In a plain replacement string `$&` means the matched text, and the name would come out as
  // "spaceName 'x'".
  const invited = { name: "$& 'x'", spaceShareLink: "https://a/cgi-bin/disk/s?k=1" };
  const same = (text: string): string => text;
  expect(describeInvitation(invited, {}, same)).toBe("加入空间「$& 'x'」 一起共享企业文件 - https://a/cgi-bin/disk/s?k=1");
  // The local port is empty, so the inner address gets no line; the `$` that ends the pattern
  // below would fail on one.
  const config = { nimbra_enable_ssl: true, remote_address: "out", remote_port: 1, local_address: "in", local_port: "" };
  expect(describeInvitation(invited, config, same)).toMatch(/ - \n外网可访问：https:\/\/out:1\/cgi-bin\/disk\/s\?k=1$/);
});
