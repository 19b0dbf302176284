/*
 * Walks a new member through the whole page by the words on its controls: choose a folder, fail to
 * back it up, try again, invite a friend, finish. The fake service keeps the arguments of uploads
 * and invitations, which the last check compares in order.
 */
import { expect, test, vi } from "vitest";
import { pageChannels } from "@/common/constants/pageChannels";
import { SpaceType } from "@/common/wire/spaces";
import Unpack from "@/renderer/pages/unpack/Unpack.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a new member backs a folder up, invites a friend, and begins", async () => {
  const asked: unknown[] = [];
  let isOffline = true;
  const friend = { userId: "friend-1", name: "林晨曦", iconurl: "" };
  const answers: Readonly<Record<string, () => unknown>> = {
    "RoomManager.getRoomListExceptTrashRoomForAuthResult": () => [
      { space_id: "5", type: SpaceType.spaceNormal },
      { space_id: "7", type: SpaceType.spaceSelf },
    ],
    "PartyManager.getTkFriend": () => [friend],
  };
  const service = (method: string, args: readonly unknown[]): unknown => {
    // Throws before the call is noted, so the failed first upload leaves no entry in `asked`.
    if (isOffline && method === "FileOperationManager.upload") throw new Error("offline");
    if (["FileOperationManager.upload", "PartyManager.inviteTkFriend"].includes(method)) asked.push(args);
    return answers[method]?.();
  };
  const closeUnpackAndOpenMainWindow = vi.fn(async () => {});
  const shell = {
    modules: { windowManager: { closeUnpackAndOpenMainWindow } },
    answers: { [pageChannels.MSG_TRANSMIT_OPEN_DIALOG]: () => [{ path: "/home/a/合同" }] },
  };
  await openTestPage(Unpack, { shell, service });
  const press = (text: string) =>
    vi.waitFor(() => {
      // Looked up anew on each try, because a step may not have been drawn yet; a missing or
      // disabled control fails the try, and waitFor repeats it. The last match wins.
      const controls = [...document.querySelectorAll<HTMLButtonElement>("button, [role=treeitem], [role=option], li")];
      (
        controls.findLast((one) => one.textContent?.includes(text) && !one.matches(":disabled")) ?? expect.fail(`no "${text}"`)
      ).click();
    });

  await press("下一步");
  await press("选择目录...");
  await vi.waitFor(() => expect(document.body.textContent).toContain("合同"));
  await press("开始备份");
  await vi.waitFor(() => expect(document.querySelector("[aria-busy=true]")).toBeNull());
  expect(document.body.textContent).toContain("备份你的工作文件"); // it has failed, and can be tried again
  isOffline = false;
  await press("开始备份");
  await press("邀请Talkora好友");
  await press("林晨曦");
  await press("确认");
  await press("确认 · 1");
  await vi.waitFor(() => expect(closeUnpackAndOpenMainWindow).toHaveBeenCalledOnce());
  // Of the two spaces it is "7", the one of type spaceSelf, that takes the backup, and one upload
  // is listed although the button was pressed twice.
  expect(asked).toEqual([[["/home/a/合同"], "7", "7", expect.any(String)], [["friend-1"]]]);
});
