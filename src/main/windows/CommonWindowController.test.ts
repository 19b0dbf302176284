/*
 * Runs two faces on an in-memory desktop and checks what closing does to their windows. Each test
 * gets its own desktop from openFaces, acts on the controller and compares what shown reads from
 * the windows at that moment.
 */
import { expect, test } from "vitest";
import { createMemoryDesktop } from "@/desktop/memory";
import { createEventCenter } from "@/main/lib/shellEvents";
import { BaseWindowController } from "@/main/windows/BaseWindowController";
import { CommonWindowController } from "@/main/windows/CommonWindowController";

/** Two faces, each with a main window that only hides when the member closes it, and a page beside it. */
async function openFaces() {
  const desktop = createMemoryDesktop();
  await desktop.app.takeSingleInstanceLock();
  desktop.app.markReady();
  const common = new CommonWindowController(desktop);
  for (const appId of ["drive", "boards"]) {
    const face = new BaseWindowController(appId, desktop, createEventCenter());
    common.addFace(face);
    face.openWindow("index.html", { id: "main" });
    face.setWindowForceHide("main", true);
    face.openWindow("about.html");
  }
  await desktop.settled();
  const shown = () => desktop.windows.all().map((window) => `${window.appId}${window.isVisible() ? "" : " hidden"}`);
  expect(shown()).toEqual(["drive", "drive", "boards", "boards"]);
  return { desktop, common, shown };
}

test("a face that is quit leaves the others open; the last one ends the program", async () => {
  const { desktop, common, shown } = await openFaces();
  common.quit("drive");
  await desktop.settled();
  // The about page is gone, but the main window was only hidden and stays listed.
  expect(shown()).toEqual(["drive hidden", "boards", "boards"]);
  expect(desktop.machine.exitCode).toBeUndefined();
  // The drive's hidden main window counts as closed, so boards is the last face and the whole
  // program quits.
  common.quit("boards");
  await expect.poll(() => desktop.machine.exitCode).toBe(0);
});

test("of a member who leaves no window stays, not even a hidden one", async () => {
  const { common, shown } = await openFaces();
  // Waits for both faces, so the list is read without settled.
  await common.closeAllWindows();
  expect(shown()).toEqual([]);
});
