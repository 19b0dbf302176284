/*
 * Drives a scripted shell through the ways that lead to the boards' window and the task lists:
 * links, messages from Halyx, and calls of the page's own modules. The helpers look the window up
 * by its page's address and read what its page has been sent, so the tests judge by messages and
 * visibility. Most steps run on their own in the shell, which is why the results are polled for.
 * Two tests use a shell whose windows and sign-in they control more closely, by holding the
 * sign-in back or by losing the window.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ShellGlobals } from "@/common/contract/shellModules";
import type { DesktopWindow } from "@/desktop/desktopWindow";
import { openMainWindow, startScriptedShell, type ShellOptions } from "@/main/scriptedShell.fixture";

const toggleDebug = { key: "F5", ctrl: true, alt: true, shift: true, meta: false };
const halyx = { halyx_getHalyxLangConfig: { ret: 0, data: { type: 0 } }, halyx_openmain: {} };
const linkTo = (command: string, query: Record<string, string>): string =>
  `chalkra://public.action/${command}?${new URLSearchParams(query)}`;

/** Boards are open to developers. */
function follow(shell: Pick<Awaited<ReturnType<typeof startScriptedShell>>, "desktop" | "pages">) {
  // The key is pressed here, before any test sends a link, because the boards' window is reached
  // in developer mode.
  const { desktop } = shell;
  desktop.hotkeys.press(toggleDebug);
  // The window is looked up at each call, so after a loss this finds the new one, and undefined
  // while there is none.
  const board = () => {
    const window = desktop.windows.all().find(({ page }) => page.url().endsWith("/blackboard.html"));
    return window && { window, page: desktop.pageOf(window) };
  };
  // Without a window this is an empty list, so a test may poll before the window opens. Several
  // channels in one call keep the order in which their messages were sent.
  const told = (...channels: string[]): unknown[] =>
    (board()?.page.sent ?? []).filter(({ channel }) => channels.includes(channel)).map(({ args }) => args[0]);
  return { ...shell, board, told, click: (link: string) => desktop.lock.startAgain(link) };
}
const open = async (options: ShellOptions = {}) => {
  const shell = await openMainWindow({ halyx, ...options });
  return { ...shell, ...follow(shell) };
};

test("links and Halyx lead to a place in the boards' one window", async () => {
  const shell = await open();
  const commands = ["open_blackboard", "open_tasklist", "open_blackboard_main"];
  const task = { type: "2", id: "1", listid: "2", taskid: "3" };
  // These two links leave no trace in the expected list: of the three, only the one for `task`
  // reaches the page.
  shell.click(linkTo("locationblackboard", { type: "8" }));
  shell.click(linkTo("opentasklist", { type: "3" }));
  shell.click(linkTo("opentasklist", task));
  await vi.waitFor(() => expect(shell.told(...commands)).toEqual([task]));
  shell.halyx.say("halyx_locationPost", { data: { schema: linkTo("locationpost", { blackboardId: "1", postId: "5" }) } });
  // `target` is taken off, `from` is added, and the false arrives as the text "false", as it would
  // from a link.
  shell.halyx.say("halyx_openmain", { data: { target: "blackboard", newpost: false } });
  const post = { type: "2", blackboardId: "1", postId: "5" };
  await vi.waitFor(() => expect(shell.told(...commands)).toEqual([task, post, { from: "winhalyx", newpost: "false" }]));
  expect(shell.pages().filter((page) => page === "blackboard.html")).toHaveLength(1);
  await vi.waitFor(() => expect(shell.halyx.received.map(({ name }) => name)).toContain("halyx_openmain"));
});

test("of links that come before the sign-in, the last one is obeyed", async () => {
  // The scripted call puts its resolver here, so the test waits to see that call before it goes
  // on. Until `signIn` runs, the sign-in hangs.
  let signIn = (): void => {};
  const wait = () => new Promise<void>((resolve) => void (signIn = resolve));
  const started = await startScriptedShell({ halyx, service: { "CorpManager.updateCorpLoginTime": wait } });
  await vi.waitFor(() => expect(started.calls).toContain("CorpManager.updateCorpLoginTime"));
  const shell = follow(started);
  for (const postId of ["1", "2"]) shell.click(linkTo("locationpost", { postId }));
  // Both links must have been taken in while the sign-in still hangs; otherwise the second could
  // simply arrive after it.
  await shell.desktop.settled();
  signIn();
  await started.started;
  await vi.waitFor(() => expect(shell.told("open_blackboard")).toEqual([{ type: "2", postId: "2" }]));
  await started.stop();
});

test("who closes the window hides it; with the member it goes for good, and so do the pictures that it has shown", async () => {
  const profile = mkdtempSync(join(tmpdir(), "nb-boards-"));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const shell = await open({ desktop: { profile } });
  const picture = join(profile, "bbpreview", "1", "photo.png");
  const modules = shell.desktop.pageOf(shell.window).bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  await modules.ChalkraWindowController.openMainWindow();
  const { window } = shell.board() ?? {};
  await vi.waitFor(() => expect(window?.isVisible()).toBe(true));
  mkdirSync(dirname(picture), { recursive: true });
  // An empty file will do, since only its existence is checked.
  writeFileSync(picture, "");
  window?.close();
  await vi.waitFor(() => expect(shell.told("blackboard_win_close")).toHaveLength(1));
  expect(window?.isVisible()).toBe(false);
  // Unlike a close, the member's leaving ends the window, so `board` finds none, and the shown
  // picture is deleted with it.
  await shell.service?.ask("afterLoginOutFromNodeServer", "loginOut");
  await vi.waitFor(() => expect([shell.board(), existsSync(picture)]).toEqual([undefined, false]));
});

test("the window comes back when it is lost with the browser while the member reads it", async () => {
  const shell = await open();
  shell.click(linkTo("locationpost", { postId: "1" }));
  await vi.waitFor(() => expect(shell.board()?.window.isVisible()).toBe(true));
  const window = shell.board()?.window as DesktopWindow;
  // The loss is told first and the window ends after it. The check that follows proves that the
  // old window is gone, so a visible one found later must be new.
  window.emit("lost");
  window.end();
  expect(shell.board()).toBeUndefined();
  await vi.waitFor(() => expect(shell.board()?.window.isVisible()).toBe(true));
  expect(shell.told("open_blackboard")).toEqual([{ type: "2", postId: "1" }]); // the page before had not heard it
});

test("each task list has a window, beside the last one", async () => {
  const shell = await open();
  const modules = shell.desktop.pageOf(shell.window).bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  // The third call names a list that is already open, so three calls make two windows.
  for (const id of ["1_7", "1_8", "1_7"]) await modules.ChalkraWindowController.openTasklistWindow(id);
  await shell.desktop.settled();
  const lists = shell.desktop.windows.all().filter(({ page }) => page.url().endsWith("/tasklist.html"));
  const [first, second] = lists.map((window) => window.bounds());
  expect(lists).toHaveLength(2);
  // The second window stands 20 to the right of the first and 20 below it.
  expect([second!.x - first!.x, second!.y - first!.y]).toEqual([20, 20]);
  const ready = lists
    .flatMap((window) => shell.desktop.pageOf(window).sent)
    .filter(({ channel }) => channel === "tasklist_win_ready");
  expect(ready.map(({ args }) => (args[0] as { id: string }).id)).toEqual(["1_7", "1_8"]);
});
