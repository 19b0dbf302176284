/*
 * Drives a full update through a scripted shell: the page sends its messages, the test emits the
 * updater's events, and what the page was sent is compared.
 */
import { expect, test } from "vitest";
import { pageChannels } from "@/common/constants/pageChannels";
import { openMainWindow } from "@/main/scriptedShell.fixture";

test("a page has a new version downloaded and installed, and every window hears each step once", async () => {
  const feedUrl = "https://updates.example/full";
  const { desktop, window, preference } = await openMainWindow({
    service: { "autoUpdateManager.getAutoUpdateInfo": () => ({ force: false, updateInfo: { version: "9.0", feedUrl } }) },
  });
  const { updater } = desktop;
  const page = desktop.pageOf(window);
  const heard = () => page.sent.filter(({ channel }) => channel === "autoUpdateMessage").map(({ args }) => args[0]);
  // Waiting for exactly one more check proves that the request got through to the updater.
  const update = async (): Promise<void> => {
    const before = updater.checks;
    page.bridge.send(pageChannels.autoUpdate, "nimbra");
    await expect.poll(() => updater.checks).toBe(before + 1);
  };

  await update();
  expect(updater.feed).toBe(feedUrl);
  // The error also ends the first check; without it the second request would stop at the flag and
  // the count would not rise.
  updater.emit("error", Object.assign(new Error("read-only"), { code: 8 }));
  await update();
  updater.emit("download-progress", { percent: 50, total: 2, transferred: 1 });
  // The array must match in length too, so a message sent twice would fail here.
  expect(heard()).toMatchObject([
    { message: "error", data: { message: "read-only", code: 8 } },
    { message: "download-progress", data: { percent: 50 } },
  ]);

  page.bridge.send(pageChannels.updateNow, "nimbra", "9.0");
  await expect.poll(() => preference.get("hadTryToForceUpdateVersion")).toBe("9.0");
  await desktop.settled();
  // The wish was recorded, yet nothing installs until the updater has reported the download.
  expect(updater.installs).toBe(0);
  updater.emit("update-downloaded", {});
  page.bridge.send(pageChannels.updateNow, "nimbra", "9.0");
  await expect.poll(() => updater.installs).toBe(1);
});
