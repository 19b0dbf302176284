import { expect, test } from "vitest";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { openMainWindow } from "@/main/scriptedShell";

async function openPage() {
  const shell = await openMainWindow();
  const page = shell.desktop.pageOf(shell.window);
  const modules = () => page.bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  return { ...shell, page, modules };
}

test("pages reach windows, boxes and clipboard by name; what the shell lacks is refused", async () => {
  const { desktop, window, page, modules } = await openPage();
  expect((await modules().windowManager.getMainWindow())?.id).toBe(window.id);
  desktop.dialogs.preparedButtons.push(1);
  expect(await modules().nativeDialog.showMessageBox({ message: "sure?" })).toBe(1);
  expect(desktop.dialogs.boxes[0]?.owner).toBe(window);
  await modules().clipboard.writeText("路");
  expect(modules().clipboard.readText()).toBe("路");
  await modules().mainService.broadcast("MSG_FILE_OPEN", "/a");
  expect(page.sent).toContainEqual({ channel: "MSG_FILE_OPEN", args: ["/a"] });
  await expect(modules().windowManager.openUnpackWindow()).rejects.toThrow("openUnpackWindow");
  expect(modules().LettrioWindowController).toBeUndefined();
});

test("pages know who is signed in and whether Halyx runs before they hear of a change", async () => {
  const { desktop, service, halyx, page, modules } = await openPage();
  expect([modules().loginAccount.user, modules().loginAccount.isHalyxAppOnline]).toEqual([undefined, true]);
  await service.ask("updateUser", { nickname: "Lin", rootDirectory: "/home/lin" });
  await desktop.settled();
  expect(modules().loginAccount).toMatchObject({ user: { nickname: "Lin" }, rootDirectory: "/home/lin" });
  const heard: unknown[] = [];
  page.bridge.on("HalyxAppOnlineChange", () => heard.push(modules().loginAccount.isHalyxAppOnline));
  halyx.say("link", false);
  await expect.poll(() => heard).toEqual([false]);
});
