/*
 * Checks that a damaged store gets its own error window and that closing it launches the program
 * again.
 */
import { expect, test } from "vitest";
import { openMainWindow } from "@/main/scriptedShell.fixture";

test("a damaged store is told in a window of its own, whose end starts the program again", async () => {
  const { desktop, pages, services } = await openMainWindow({
    desktop: { hasPage: (file) => ["index.html", "errorTips.html"].includes(file) },
  });
  await services[0]?.ask("openFatalErrorWindow", "SQLITE_DB_IMAGE_DAMAGE");
  await desktop.settled();
  expect(pages()).toContain("errorTips.html");
  // Closing sets off the window's "closed" handler, which asks for the relaunch.
  desktop.windows.focused()?.close();
  await expect.poll(() => desktop.machine.launched).toHaveLength(1);
});
