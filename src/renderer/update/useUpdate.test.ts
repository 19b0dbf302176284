/*
 * These tests drive the update view from the outside: they press its buttons, feed it messages as
 * the shell would send them, and check what it sends back. `offerUpdate` mounts the view with a
 * version on offer and returns the helpers for this. Timers are faked, so that the ten seconds of
 * a slow download pass at once.
 */
import { flushPromises } from "@vue/test-utils";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { h } from "vue";
import { openTestPage } from "@/renderer/testPage.fixture";
import ForceUpdateDialog from "@/renderer/update/ForceUpdateDialog.vue";
import Update from "@/renderer/update/Update.vue";
import type { UpdateProps } from "@/renderer/update/useUpdate";

// Only these two are faked; everything else, promises included, keeps its real pace.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

async function offerUpdate(updateInfo: object = {}, props: UpdateProps = {}) {
  // Offers 3.1.0 unless the test passes other fields, which override these.
  const info = { version: "3.1.0", updateInstallPackageUrl: "https://drive.test/setup", ...updateInfo };
  const page = await openTestPage(() => h(Update, props), {
    service: (method) => (method === "autoUpdateManager.getAutoUpdateInfo" ? { updateInfo: info } : undefined),
  });
  const tell = async (message: string, data?: object): Promise<void> => {
    page.bridge.emit("autoUpdateMessage", { message, data });
    await flushPromises();
  };
  const press = async (name: string): Promise<void> => {
    [...document.querySelectorAll("button")].find((button) => button.textContent?.trim() === name)?.click();
    await flushPromises();
  };
  // The channel name is cut off, so each entry holds just the arguments of one message.
  const sent = (channel: string) => page.bridge.sent.filter(([name]) => name === channel).map(([, ...args]) => args);
  return { ...page, tell, press, sent, text: () => page.root.textContent ?? "" };
}
const boxes = (): number => document.querySelectorAll(".update_messageBox").length;
const mebibyte = 1024 * 1024;

test("downloads with its progress, warns of a slow download, and installs", async () => {
  const { tell, press, sent, text } = await offerUpdate();
  await press("立即更新");
  // The second press meets a disabled update and must not send another message.
  await press("立即更新");
  expect(sent("autoUpdate")).toEqual([["nimbra"]]);

  // Together 18 seconds pass, more than the limit of 10, yet no warning is due because each
  // progress restarts the watch. The 105 transferred are capped at the total of 100.
  for (const transferred of [50, 105]) {
    vi.advanceTimersByTime(9_000);
    await tell("download-progress", { percent: 50, total: 100 * mebibyte, transferred: transferred * mebibyte });
  }
  expect(text()).toContain("100.00MB / 100.00MB");
  expect(text()).not.toContain("缓慢");
  // A full 10 seconds without progress bring the warning.
  vi.advanceTimersByTime(10_000);
  await tell("checking-for-update");
  expect(text()).toContain("可尝试直接下载安装程序手动更新");

  // Nothing may be installed before the updater has reported the download as complete.
  await press("重启应用完成更新");
  expect(sent("updateNow")).toEqual([]);
  await tell("update-downloaded");
  await press("重启应用完成更新");
  expect(sent("updateNow")).toEqual([["nimbra", "3.1.0"]]);
});

test("after a failure there is one question, and another try", async () => {
  const { tell, press, sent } = await offerUpdate();
  await press("立即更新");
  await tell("error", { message: "read-only volume" });
  // The second error comes while the question about the first is still open, and must not open
  // another.
  await tell("error");
  expect(boxes()).toBe(1);
  expect(document.querySelector(".update_messageBox")?.textContent).toContain("系统限制");
  await press("下载安装程序");
  expect(sent("windowManager.openExternalBrowser")).toEqual([["https://drive.test/setup"]]);
  // The failure has released the update button, so a second start goes out.
  await press("立即更新");
  expect(sent("autoUpdate")).toHaveLength(2);
});

test("a version that was installed in vain is not installed again", async () => {
  // The version tried before equals the one on offer, so the failure question stands there from
  // the start. Declining it changes nothing: the install button later opens the browser and sends
  // no `updateNow`.
  const { tell, press, sent } = await offerUpdate({ hadTryToForceUpdateVersion: "3.1.0" });
  expect(boxes()).toBe(1);
  await press("取消");
  await press("立即更新");
  await tell("update-downloaded");
  await press("重启应用完成更新");
  expect([sent("updateNow"), sent("windowManager.openExternalBrowser")]).toEqual([[], [["https://drive.test/setup"]]]);
});

test("a needed update can be put off, and the dialog tells the shell before it goes", async () => {
  const close = vi.fn();
  const { bridge } = await openTestPage(() => h(ForceUpdateDialog, { onClose: close }), {});
  document.querySelector<HTMLElement>(".nb_forceUpdate [aria-label='关闭']")?.click();
  // The shell is told at once, while `onClose` follows only after 200 ms.
  expect([bridge.sent.some(([name]) => name === "closeHotUpdate"), close.mock.calls.length]).toEqual([true, 0]);
  vi.advanceTimersByTime(200);
  expect(close).toHaveBeenCalledOnce();
});
