/*
 * Opens files through Logic with a faked shell and service, and follows a path from the service's
 * answer to the shell's openFileInSystem.
 */
import { expect, test } from "vitest";
import { openTestPage } from "@/renderer/testPage.fixture";

test("a file is opened where it lies, and one that is not here opens nothing", async () => {
  const opened: string[] = [];
  const { platform } = await openTestPage(
    { render: () => null },
    {
      shell: { modules: { mainService: { openFileInSystem: async (path) => void opened.push(path) } } },
      service: (method, [id]) => (method.endsWith("getLocalPathByFileRemoteId") && id === "here" ? "/drive/a.txt" : ""),
    },
  );
  await platform.Logic.open({ id: "here" });
  await expect(platform.Logic.open({ id: "elsewhere" })).rejects.toThrow("no copy");
  // Checked after the refused call too, so the single path also shows that the refusal opened
  // nothing.
  expect(opened).toEqual(["/drive/a.txt"]);
});
