/*
 * Checks which entries the menu of a space offers, and what choosing them does to the list, the
 * store and the dialogs. The first test calls `rightMenuOf` directly; the others open the main
 * window through `openMenu` and click entries by their text. Their service function answers only
 * the method under test, and `undefined` hands the call on to the fixture.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import type { MemberEntry, SecureSetting } from "@/common/contract/rights";
import type { SpaceInfo } from "@/common/contract/roomManager";
import { OperationCodes as codes } from "@/renderer/items/DriveConstants";
import { rightMenuOf } from "@/renderer/pages/index/leftBar/spaceMenus";
import { mine, openMainWindow, serviceWith, space } from "@/renderer/pages/index/mainWindow.fixture";
import { formatSpace } from "@/renderer/items/formatSpace";

/**
 * Entries whose code isn't listed here, such as adding a member, are not offered for these spaces.
 */
const all = [
  codes.kOperation_SpaceTop,
  codes.kOperation_SpaceObjAnnouncement,
  codes.kOperation_SpaceRename,
  codes.kOperation_SpaceExit,
  codes.kOperation_SpaceDelete,
];
/**
 * `place` is spread last, so a test may override the role as well as the position.
 */
const withRole = (id: string, place: Partial<SpaceInfo> = {}): SpaceInfo =>
  space(id, { role_info: { role: { type: 1, auth: 2 }, allow_operations: all }, ...place });

const manager: MemberEntry = { id: "1", type: 1, auth: 3 };
const colleague: MemberEntry = { id: "2", type: 1, auth: 2 };
const guest: MemberEntry = { id: "3", type: 1, auth: 1, circle_id: "9" };
const gone: MemberEntry = { id: "4", type: 1, auth: 255 };
// In the first row the member with auth 255 doesn't count, so the manager is alone and can't
// leave. In the third the operator's 2 isn't the right to manage, which a personal company
// demands; the fourth has it.
test.each([
  { name: "the last one who manages it", info: [manager, gone], isPersonalCorp: false, operatorAuth: 3, want: false },
  { name: "a colleague", info: [manager, colleague], isPersonalCorp: false, operatorAuth: 2, want: true },
  { name: "a member of a team", info: [manager, colleague], isPersonalCorp: true, operatorAuth: 2, want: false },
  { name: "the manager of a team's space", info: [manager, guest], isPersonalCorp: true, operatorAuth: 3, want: true },
])("leaving a space is offered to $name: $want", ({ info, isPersonalCorp, operatorAuth, want }) => {
  const auth_list = { info, quit_vid: [], version: 1, secure_setting: {} as SecureSetting };
  const facts = { isPersonalCorp, isDebugging: false, canUseWhiteBoard: true };
  const menu = rightMenuOf(formatSpace(withRole("a", { auth_list, operatorAuth })), facts).flat();
  expect(menu.some(({ key }) => key === codes.kOperation_SpaceExit)).toBe(want);
});

/** The menu of a space in the left bar, whose entries are found by their names. */
async function openMenu(answer: (method: string, args: readonly unknown[]) => unknown) {
  // a is pinned by `top_pos`, b and c follow with `pos` 1 and 2.
  const spaces = ["a", "b", "c"].map((id, at) => withRole(id, at === 0 ? { top_pos: 1 } : { pos: at }));
  // Only null and undefined fall through to the fixture, so `false` reaches the page as a refusal.
  const page = await openMainWindow((method, args) => answer(method, args) ?? serviceWith(() => [mine, ...spaces])(method, args));
  const settle = async (): Promise<void> => {
    await vi.dynamicImportSettled();
    await flushPromises();
  };
  await settle();
  return {
    ...page,
    settle,
    choose: async (name: string, entry: string) => {
      const item = [...page.root.querySelectorAll("nav .nb_leftbar_item")].find(({ textContent }) => textContent === name);
      item?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
      await settle();
      const items = [...document.querySelectorAll<HTMLElement>("[role^=menuitem]")];
      items.find(({ textContent }) => textContent?.trim() === entry)?.click();
      await settle();
    },
  };
}

test("a space that can't be pinned goes back to its place, and one that has come meanwhile stays", async () => {
  // Keeps the resolver of the pending request, so that the test decides when the server refuses.
  let refuse = (_answer: false): void => {};
  const { names, choose, store, settle } = await openMenu((method) =>
    method === "RoomManager.stickRoomByRoomId" ? new Promise((resolve) => (refuse = resolve)) : undefined,
  );
  await choose("空间 c", "设为快速访问");
  // The request is still open: c has moved to the front before any answer.
  expect(names().slice(2)).toEqual(["空间 c", "空间 a", "空间 b"]);
  store.commit("folder_updateSpaceList", { action: "add", params: { space: formatSpace(withRole("new", { pos: 1 })) } });
  refuse(false);
  await settle();
  // Putting back a copy of the old list would lose the new space. The names are sorted because its
  // exact place isn't at issue; the next line checks that c has left the front.
  expect(names().slice(2).toSorted()).toEqual(["空间 a", "空间 b", "空间 c", "空间 new"]);
  expect(names()[2]).toBe("空间 a");
});

test("a space that the member was taken out of leaves the list like one that they leave", async () => {
  const { names, choose } = await openMenu((method) => {
    // Other methods get `undefined` from this block. The code -9006 has to end like a successful
    // exit, not like an error that keeps the space.
    if (method === "RoomManager.deleteRoom") throw -9006;
  });
  await choose("空间 b", "退出空间");
  // The button that confirms bears the same words as the menu entry, so leaving takes two clicks.
  const confirm = [...document.querySelectorAll("button")].find(({ textContent }) => textContent?.trim() === "退出空间");
  confirm?.click();
  await vi.dynamicImportSettled();
  await expect.poll(() => names().includes("空间 b")).toBe(false);
});

test("the announcement of the space that was clicked is written, whichever is on view", async () => {
  const { choose, store, bridge } = await openMenu(() => undefined);
  // Without this the entry is missing from the menu, whatever the role allows.
  store.commit("updateGlobalConfig", { canUseWhiteBoard: true });
  await choose("空间 b", "空间公告");
  expect(store.state.announce.dataTransportToAnnounce).toMatchObject({ curSpaceId: "b", isFromLeftBar: true });
  expect(JSON.stringify(bridge.sent)).toContain("whiteBoard.html");
});

test("a name that the server refuses for a space stays in its dialog", async () => {
  let isRefused = true;
  const { choose, settle } = await openMenu((method) => {
    if (!method.endsWith("renameRoom")) return undefined;
    // The dialog has to survive a rejection that is a bare number and not an `Error`.
    if (isRefused) throw -1;
    return true;
  });
  await choose("空间 b", "修改空间名称");
  const field = () => document.querySelector<HTMLInputElement>("[role=dialog] input");
  await vi.waitFor(() => expect(field()).not.toBeNull());
  field()!.value = "研发";
  field()!.dispatchEvent(new Event("input"));
  const confirm = async (): Promise<void> => {
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent?.trim() === "确认")?.click();
    await settle();
  };
  await confirm();
  expect([document.body.textContent?.includes("重命名空间失败"), field()?.value]).toEqual([true, "研发"]);
  isRefused = false;
  // The same text is sent again without being typed anew, which works only because the dialog has
  // kept it.
  await confirm();
  expect(field()).toBeNull();
});
