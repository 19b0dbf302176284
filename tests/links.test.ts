/*
 * Opens links of the program's own scheme in two ways: through the desktop's handler while the
 * program runs, and as an argument of a fresh start. The first test catches the event in the page
 * and compares the place it carries. The second prepares a space, quits, and starts again on the
 * same profile, where the file's name on view shows that the link was followed.
 */
import { execFile } from "node:child_process";
import { rm } from "node:fs/promises";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { TestDisplay } from "@/desktop/testDisplay.fixture";
import { newProfile, startForTest } from "./nimbra";

test("a link that the system opens reaches the running program", async (context) => {
  const { mainWindow, control, profile } = await startForTest(context, { args: ["--register-links"] });
  await mainWindow.evaluate(() => {
    const around = globalThis as any;
    around.desktop.on("jumpToSpaceOrFileFromHalyx", (_from: unknown, place: object) => void (around.place = place));
  });
  const [member] = await control.members();
  const [company] = await control.companiesOf(member?.vid ?? "");
  const [space] = await control.spacesOf(member?.vid ?? "");
  const link = `nimbra://public.action/openspace?corpid=${company?.id}&spaceid=${space?.id}&fileid=a%20b`;
  // The program is started once more, as from any other one on the member's screen.
  const display = await TestDisplay.start({ windowManager: false });
  onTestFinished(() => display.close());
  // HOME is the profile, as it is for the started program, so both look for link handlers in the
  // same place.
  const env = { ...process.env, HOME: profile, TMPDIR: profile, DISPLAY: display.name, XDG_CURRENT_DESKTOP: "" };
  // Registration may still be under way, so xdg-open has to wait until the handlers are known.
  for (const scheme of ["nimbra", "lettrio", "chalkra"])
    await expect
      .poll(() => promisify(execFile)("xdg-mime", ["query", "default", `x-scheme-handler/${scheme}`], { env }))
      .toMatchObject({ stdout: expect.stringContaining(`${scheme}-handler.desktop`) as string });
  await promisify(execFile)("xdg-open", [link], { env });
  // The link's a%20b must arrive decoded, as "a b".
  await expect.poll(() => mainWindow.evaluate("globalThis.place")).toMatchObject({ topId: space?.id, id: "a b" });
});

test("a link that starts the program leads to its place", async (context) => {
  const profile = await newProfile();
  // startForTest leaves a folder it was given, so the test removes it itself.
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const { control, quit } = await startForTest(context, { profile });
  const { vid } = await control.halyx();
  const [company] = await control.companiesOf(vid);
  const spaceId = await control.addSpace(vid, "远方");
  await control.addFile(vid, spaceId, "目的地.txt");
  await quit();
  const link = `nimbra://public.action/openspace?corpid=${company?.id}&spaceid=${spaceId}`;
  const { mainWindow } = await startForTest(context, { profile, args: [link] });
  await mainWindow.getByText("目的地.txt").waitFor();
});
