import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { Preference } from "@/common/node/Preference";
import { Sealer } from "@/common/node/sealer";
import type { InvokeShell } from "@/node/lib/invoke";
import { ShortcutManager } from "@/node/service/shortcut/ShortcutManager";

async function create({ isStandalone = false, language = "zh-CN", isWindows = true } = {}) {
  const folder = await mkdtemp(join(tmpdir(), "nb-shortcut-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const answers: Record<string, unknown> = {
    "mainService.checkIsStandalongLogin": isStandalone,
    "mainService.halyx_getHalyxLangConfig": language,
  };
  const invokeShell = vi.fn(async (method: string) => answers[method]);
  const runTool = vi.fn(async () => {});
  const report = vi.fn();
  const preference = new Preference(folder, new Sealer(folder));
  const manager = new ShortcutManager({
    executable: "/opt/nimbra/start",
    preference,
    invokeShell: invokeShell as unknown as InvokeShell,
    report,
    isWindows: () => isWindows,
    runTool,
  });
  return { manager, preference, invokeShell, runTool, report };
}

test("the shortcut is offered once, after the main window has been seen", async () => {
  const { manager, preference } = await create();
  expect(await manager.shouldNimbraShowDialog()).toBe(false);
  await preference.set("NimbraWindowShown", 1);
  expect(await manager.shouldNimbraShowDialog()).toBe(true);
  expect(await manager.shouldLettrioShowDialog()).toBe(false);
  await manager.setNimbraDialogShown();
  expect(await manager.shouldNimbraShowDialog()).toBe(false);
});

test.each([{ isStandalone: true }, { isWindows: false }])("never with %o", async (where) => {
  const { manager } = await create(where);
  await manager.setLettrioWindowShown();
  expect(await manager.shouldLettrioShowDialog()).toBe(false);
});

test("the new shortcut takes the place of the old ones, in Halyx's language, and is counted even when it fails", async () => {
  const { manager, invokeShell, runTool, report } = await create({ language: "en" });
  runTool.mockRejectedValue(new Error("no script host"));
  await manager.createLettrioShortcut();
  expect(invokeShell).toHaveBeenCalledWith("mainService.deleteAllShotcutInDesktop", [1], true);
  expect(runTool).toHaveBeenCalledWith("wscript", [
    "/opt/nimbra/extensions/desktop.vbs",
    "/opt/nimbra/start",
    "Lettrio Docs",
    "lettrio://public.action/openmain?from=shortcut",
    "Lettrio Docs",
    "",
    "/opt/nimbra/lettrio.ico",
  ]);
  expect(report).toHaveBeenCalledWith({ itemname: "desktop_doc" }, { biz: "desktop" });
});
