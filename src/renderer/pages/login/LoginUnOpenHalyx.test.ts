import { flushPromises } from "@vue/test-utils";
import { beforeEach, expect, test, vi } from "vitest";
import LoginUnOpenHalyx from "@/renderer/pages/login/LoginUnOpenHalyx.vue";
import { addressForReload, standaloneSceneMessage } from "@/renderer/pages/login/scenes";
import type { FakeService } from "@/renderer/platform/fakeService";
import { openTestPage } from "@/renderer/testPage.fixture";

beforeEach(() => history.replaceState(null, "", "/login.html"));

const scenes = [
  { query: "?from=beForcedQuit", title: "欢迎使用Nimbra", message: "本设备已被强制退出" },
  { query: "?sid=1&from=halyxGetVidFail", title: "欢迎使用Nimbra", message: "Halyx授权登录失败" },
  { query: "?from=loginOpenDisk", title: "当前企业尚未开通Nimbra", message: undefined },
  { query: "?from=certificateFail", title: "欢迎使用Nimbra", message: "登录失败，系统证书已过期" },
  { query: "?from=constructor", title: "欢迎使用Nimbra", message: undefined },
  { query: "?from=<b>constructor</b>", title: "欢迎使用Nimbra", message: undefined },
  { query: "", title: "欢迎使用Nimbra", message: undefined },
];
test.each(scenes)("scene $query", async ({ query, title, message }) => {
  history.replaceState(null, "", `/login.html${query}`);
  const { root } = await openTestPage(LoginUnOpenHalyx, {});
  expect(root.querySelector("h1")?.textContent).toBe(title);
  expect(root.querySelector("[role=alert]")?.textContent).toBe(message);
});

test("the button brings Halyx up, then asks for the sign-in, and waits for its end", async () => {
  let signedIn: (value: undefined) => void = () => {};
  const openLoginWindow = () => new Promise<undefined>((resolve) => (signedIn = resolve));
  const { bridge } = await openTestPage(LoginUnOpenHalyx, {
    shell: { modules: { LoginWindowController: { openLoginWindow } } },
  });
  const button = document.activeElement as HTMLButtonElement | null; // Enter presses it

  button?.click();
  await flushPromises();
  expect(bridge.sent.map(([name]) => name).filter((name) => /openHalyxApp|openLoginWindow/.test(name))).toEqual([
    "loginAccount.openHalyxApp",
    "LoginWindowController.openLoginWindow",
  ]);
  expect([button?.disabled, button?.textContent?.trim()]).toEqual([true, "正在登录..."]);

  signedIn(undefined);
  await flushPromises();
  expect(button?.disabled).toBe(false);
});

test("a sign-in that has failed is reported, with what the member reads", async () => {
  history.replaceState(null, "", "/login.html?from=halyxGetVidFail");
  const reports: unknown[] = [];
  const service: FakeService = (method, args) => {
    if (method === "LoginManager.reportLoginIDKey") reports.push(args);
  };
  await openTestPage(LoginUnOpenHalyx, { service });
  expect(reports).toEqual([
    [{ sublogid: 10, reportInLaunch: false }],
    [{ sublogid: 28, onlyReportToLumiq: true, reportInLaunch: false }, { message: "Halyx授权登录失败" }],
  ]);
});

test("without a network that is all the page says", async () => {
  vi.spyOn(navigator, "onLine", "get").mockReturnValueOnce(false);
  history.replaceState(null, "", "/login.html?from=loginOut");
  const { root } = await openTestPage(LoginUnOpenHalyx, {});
  expect(root.querySelector("[role=alert]")?.textContent).toBe("当前网络不可用");
});

const addresses = [
  { address: "/login.html?from=reLogin&type=fail", want: "/login.html?from=reload&" },
  { address: "/login.html?from=followHalyxLogin", want: "/login.html?from=followHalyxLogin" },
  { address: "/login.html?from=followHalyxLogin&from=loginOut", want: "/login.html?from=followHalyxLogin&from=reload" },
  { address: "/login.html", want: "/login.html" },
];
test.each(addresses)("a reload of $address", ({ address, want }) => expect(addressForReload(address)).toBe(want));

test("who signs in without Halyx is told nothing of it", () => {
  const scenes = ["loginOut", "switchCompany", "beForcedQuit"];
  expect(scenes.map(standaloneSceneMessage)).toEqual([undefined, undefined, "本设备已被强制退出"]);
});
