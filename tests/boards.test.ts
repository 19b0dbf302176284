/*
 * Follows one member through a board while posts arrive under bad conditions: a late answer to a
 * message sent on another board, silent or cut notices, and at last a kill. One window is used up
 * to the kill, so each stage starts from the scroll position and the editor that the stage before
 * it left. Posts by a colleague come from the control side, past the member's program.
 */
import { expect, test, vi } from "vitest";
import { boardPath } from "@/common/wire/boards";
import { openBoard, postsOf as posts } from "./boardsOnView";
import { keptTexts, leftProcesses, newProfile, startForTest } from "./nimbra";

test("whoever reads older posts stays there, and misses nothing when the connection was dead or the program has ended", async (context) => {
  const profile = await newProfile();
  const nimbra = await startForTest(context, { profile });
  const { control } = nimbra;
  const { vid } = await control.halyx();
  const boards = await control.boardsOf(vid);
  const { id: boardId } = boards[1]!;
  const colleague = (await control.members()).find((member) => member.vid !== vid)!.vid;
  await control.growPosts(boardId, 100);
  const page = await openBoard(nimbra, boards.find(({ name }) => name === "用户反馈与答疑")!.id);
  const slow = { kind: "delay", delayMs: 3_000 } as const;
  const sending = { peer: "drive", name: boardPath("createBlackBoardPost") } as const;
  // Only one request is slowed, for three seconds, so its answer is still due when the window has
  // moved on to the other board.
  await control.misbehave({ ...sending, times: 1, misdeed: slow });
  const editor = page.locator("[contenteditable=true]").first();
  await editor.pressSequentially("nebenan gesendet");
  await editor.press("Enter");
  await expect.poll(() => editor.textContent()).toBe("");
  await openBoard(nimbra, boardId);
  await posts(page).last().waitFor();
  await expect.poll(() => control.requests(sending)).toHaveLength(1); // it has arrived while the member reads elsewhere

  // The wheel turns whatever is under the mouse, so the pointer has to be over the list first. Ten
  // turns of 300 pixels then ask for 3000 pixels upwards.
  await posts(page).last().hover();
  for (let turn = 0; turn < 10; turn += 1) {
    await page.mouse.wheel(0, -300);
    await page.waitForTimeout(50);
  }
  // Gives the floor of the first post that begins at or below the list's upper edge, and its
  // height on the screen. Both must stay equal, so a shift within the same post is noticed too.
  const placeOfFirst = () =>
    page.evaluate(() => {
      const { document } = globalThis as any;
      const top = document.querySelector("#post_list").getBoundingClientRect().top;
      const all = [...document.querySelectorAll("#post_list .blackboard_post")];
      const first = all.find((post) => post.getBoundingClientRect().top >= top);
      return [first.dataset.floor, Math.round(first.getBoundingClientRect().top)];
    });
  let place: unknown;
  await vi.waitFor(async () => {
    place = await placeOfFirst();
    await page.waitForTimeout(500);
    expect(await placeOfFirst()).toEqual(place); // the wheel's last turn has run out
  });
  await control.writePost(colleague, boardId, "第一条");
  await page.getByRole("button", { name: "回到最新位置" }).waitFor();
  expect(await placeOfFirst()).toEqual(place);

  await control.breakNotices("silence");
  await control.writePost(colleague, boardId, "没人听见");
  await control.breakNotices("cut");
  // That nothing moves can't be polled for, so the list gets two seconds in which a jump would
  // show.
  await page.waitForTimeout(2_000);
  expect(await placeOfFirst()).toEqual(place);
  await page.getByRole("button", { name: "回到最新位置" }).click();
  await posts(page).getByText("没人听见").waitFor();

  await control.breakNotices("silence");
  await editor.pressSequentially("自己的");
  await editor.press("Enter");
  await posts(page).getByText("自己的", { exact: true }).waitFor(); // without an echo
  await control.writePost(colleague, boardId, "断线之后");
  await posts(page).getByText("断线之后").waitFor();
  // Counted after the colleague's later post has come in, so an own post that was shown at sending
  // and then fetched again would be there twice.
  expect(await posts(page).getByText("自己的", { exact: true }).count()).toBe(1);

  await editor.pressSequentially("还没发出去");
  // Without this wait the kill could come before the text is kept.
  await expect.poll(() => keptTexts(page)).toContain("还没发出去");
  nimbra.shell.kill("SIGKILL");
  // The profile may be opened again only when the old processes have left it.
  await leftProcesses(profile);
  const again = await openBoard(await startForTest(context, { profile }), boardId);
  await expect.poll(() => again.locator("[contenteditable=true]").first().textContent()).toBe("还没发出去");
});
