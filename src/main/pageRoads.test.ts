import { expect, onTestFinished, test } from "vitest";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { startScriptedShell } from "@/main/scriptedShell";

const stored = { nimbra_sid: "sid-0", nimbra_uin: "7001", vl_uin: "7001", nimbra_skey: "skey-0", corpId: "11", vid: "22" };

/** The main window's page, and the shell behind it. */
async function openMainWindow() {
  const shell = await startScriptedShell({ stored });
  onTestFinished(() => shell.stop());
  await shell.started;
  await shell.desktop.settled();
  const [window] = shell.desktop.windows.all();
  if (!window) throw new Error("no main window");
  const page = shell.desktop.pageOf(window);
  const modules = () => page.bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  return { ...shell, window, page, modules };
}

test("pages reach windows, boxes and clipboard by name; what the shell lacks is refused", async () => {
  const { desktop, window, page, modules } = await openMainWindow();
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
  const { desktop, services, halyx, page, modules } = await openMainWindow();
  expect([modules().loginAccount.user, modules().loginAccount.isHalyxAppOnline]).toEqual([undefined, true]);
  await expect.poll(() => services[0]?.listenerCount("message")).toBe(1);
  await services[0]?.ask("updateUser", { nickname: "Lin", rootDirectory: "/home/lin" });
  await desktop.settled();
  expect(modules().loginAccount).toMatchObject({ user: { nickname: "Lin" }, rootDirectory: "/home/lin" });
  const heard: unknown[] = [];
  page.bridge.on("HalyxAppOnlineChange", () => heard.push(modules().loginAccount.isHalyxAppOnline));
  halyx.say("link", false);
  await expect.poll(() => heard).toEqual([false]);
});
