/*
 * Checks, on a desktop kept in memory, what the Windows calls leave on the clipboard and which
 * files they agree to remove.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";

test("a card is put on beside its files; the mark of a cut takes both off again", async () => {
  const { windowsApi, clipboard } = createMemoryDesktop();
  expect(await windowsApi.copyFileListToClipBoardMultiType(["/tmp/a.txt"], "tknimbra://x", "nimbraCardUrl")).toBe(true);
  expect(windowsApi.readFileListFromClipBoard()).toEqual(["/tmp/a.txt"]);
  expect(String(clipboard.readFormat("nimbraCardUrl"))).toBe("tknimbra://x");
  // This call names no format of its own, so the card has to vanish because the new content
  // replaces the old as a whole.
  await windowsApi.copyFileListToClipBoard(["Nimbra:Empty"]);
  expect([windowsApi.readFileListFromClipBoard(), clipboard.has("nimbraCardUrl")]).toEqual([["Nimbra:Empty"], false]);
});

test("only files of the profile are removed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "profile-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const profile = join(folder, "profile");
  mkdirSync(profile);
  const [own, other] = [join(profile, "update.zip"), join(folder, "other")];
  for (const file of [own, other]) writeFileSync(file, "");
  const { windowsApi } = createMemoryDesktop({ profile });
  await windowsApi.deleteFileHighLevel("deleteFile.exe", own);
  // `join` resolves the "..", so the call gets the plain path of `other`, which lies beside the
  // profile. It must be refused and the file must still be there.
  await expect(windowsApi.deleteFileHighLevel("deleteFile.exe", join(profile, "..", "other"))).rejects.toThrow("not ours");
  expect([existsSync(own), existsSync(other)]).toEqual([false, true]);
});
