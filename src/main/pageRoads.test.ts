import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { driveFolderKey } from "@/common/constants/driveFolderKey";
import { pageChannels } from "@/common/constants/pageChannels";
import type { ShellGlobals } from "@/common/contract/shellModules";
import { getLogFolder } from "@/common/node/logFolder";
import { openMainWindow } from "@/main/scriptedShell.fixture";

async function openPage() {
  const shell = await openMainWindow();
  const page = shell.desktop.pageOf(shell.window);
  const modules = () => page.bridge.getGlobal("mainProcessModule") as ShellGlobals["mainProcessModule"];
  return { ...shell, page, modules };
}

test("pages reach windows, boxes and clipboard by name; what is for trying out alone is refused", async () => {
  const { desktop, window, page, modules } = await openPage();
  expect((await modules().windowManager.getMainWindow())?.id).toBe(window.id);
  desktop.dialogs.preparedButtons.push(1);
  expect(await modules().nativeDialog.showMessageBox({ message: "sure?" })).toBe(1);
  expect(desktop.dialogs.boxes[0]?.owner).toBe(window);
  await modules().clipboard.writeText("路");
  expect(modules().clipboard.readText()).toBe("路");
  await modules().mainService.broadcast("MSG_FILE_OPEN", "/a");
  expect(page.sent).toContainEqual({ channel: "MSG_FILE_OPEN", args: ["/a"] });
  await expect(modules().appConnectionManager.nimbra_winTest("a", {})).rejects.toThrow("nimbra_winTest");
});

test("a page reads at once all that was copied, and learns whether something else has been copied since", async () => {
  const { desktop, modules } = await openPage();
  const { clipboard } = modules();
  const image = "data:image/png;base64,iVBORw0KGgo=";
  await clipboard.write({ text: "a", html: "<b>a</b>", image });
  const nothing = { files: [], card: "", isOfHalyx: false };
  expect(await clipboard.read()).toEqual({ text: "a", html: "<b>a</b>", image, ...nothing });
  const before = await clipboard.digest();
  expect(await clipboard.digest()).toBe(before);
  const formats = { nimbraCardUrl: Buffer.from("tknimbra://x"), "Halyx Message": Buffer.from("1") };
  await desktop.clipboard.write({ text: "a", files: ["/a.png"], formats });
  expect(await clipboard.read()).toMatchObject({ html: "", image: "", files: ["/a.png"], card: "tknimbra://x", isOfHalyx: true });
  expect(await clipboard.digest()).not.toBe(before);
});

test("pages know who is signed in and whether Halyx runs before they hear of a change", async () => {
  const { desktop, service, halyx, page, modules } = await openPage();
  expect([modules().loginAccount.user, modules().loginAccount.isHalyxAppOnline]).toEqual([undefined, true]);
  await service.ask("updateUser", { vlUin: "7", nickname: "Lin", rootDirectory: "/home/lin" });
  expect(await service.ask("getCookie", { name: driveFolderKey("7") })).toMatchObject({ result: "/home/lin" });
  await desktop.settled();
  expect(modules().loginAccount).toMatchObject({ user: { nickname: "Lin" }, rootDirectory: "/home/lin" });
  const heard: unknown[] = [];
  page.bridge.on("HalyxAppOnlineChange", () => heard.push(modules().loginAccount.isHalyxAppOnline));
  halyx.say("link", false);
  await expect.poll(() => heard).toEqual([false]);
  await service.ask("updateUser", { vlUin: "", nickname: "", rootDirectory: "/home" });
  await desktop.settled();
  expect(modules().loginAccount.user).toBeUndefined();
});

test("members choose what goes up and where a copy goes to, over the main window", async () => {
  const { desktop, window, page, modules, userData } = await openPage();
  const { dialogs } = desktop;
  const file = join(userData, "a b.txt");
  writeFileSync(file, "text");
  dialogs.preparedChoices.push([file], [], ["/disk"], undefined);
  const choose = (...wish: unknown[]) => page.bridge.invoke(pageChannels.MSG_TRANSMIT_OPEN_DIALOG, ...wish);
  expect(await choose("file", true, true)).toEqual([{ path: file, size: 4 }]);
  expect(await choose("directory", false, false, false)).toEqual([]);
  expect(await modules().windowManager.showSaveDialog()).toEqual(["/disk"]);
  await expect(choose("all")).rejects.toMatchObject({ __CANCEL__: true });
  expect(dialogs.opened.map(({ owner, options: { files, folders, multiple } }) => [owner, files, folders, multiple])).toEqual([
    [window, true, false, true],
    [window, false, true, false],
    [window, false, true, false],
    [window, true, true, true],
  ]);
});

test("the log is packed for a member who wants to pass it on", async () => {
  const { desktop, page } = await openPage();
  const userData = desktop.app.path("userData");
  const folder = getLogFolder(userData);
  mkdirSync(join(folder, "old"), { recursive: true });
  writeFileSync(join(folder, "vaultry.log"), "a line");
  page.bridge.send(pageChannels.openLog);
  await expect.poll(() => desktop.system.shownPaths).toEqual([join(userData, "Logs.zip")]);
  expect(readFileSync(join(userData, "Logs.zip"), "latin1")).toMatch(/^PK.*vaultry\.log/s);
});

test("a full disk is told when a window gets the focus", async () => {
  const { desktop, window, page } = await openPage();
  const warnings = () => page.sent.filter(({ channel }) => channel === "insufficientDiskSpace").length;
  for (const [freeBytes, warned] of [
    [50 * 2 ** 20, 0],
    [50 * 2 ** 20 - 1, 1],
  ] as const) {
    desktop.system.freeBytes = freeBytes;
    window.minimize();
    window.restore();
    window.focus();
    await desktop.settled();
    expect(warnings()).toBe(warned);
  }
});
