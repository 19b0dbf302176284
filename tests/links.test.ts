import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { startForTest } from "./nimbra";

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
  // Outside a desktop environment it looks at schemes only where there is a display, whichever.
  const env = { ...process.env, HOME: profile, TMPDIR: profile, DISPLAY: ":9", XDG_CURRENT_DESKTOP: "" };
  await expect
    .poll(() => promisify(execFile)("xdg-mime", ["query", "default", "x-scheme-handler/nimbra"], { env }))
    .toMatchObject({
      stdout: expect.stringContaining("nimbra-handler.desktop") as string,
    });
  await promisify(execFile)("xdg-open", [link], { env });
  await expect
    .poll(() => mainWindow.evaluate("globalThis.place"), { timeout: 10_000 })
    .toMatchObject({ topId: space?.id, id: "a b" });
});
