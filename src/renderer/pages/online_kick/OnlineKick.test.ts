/*
 * Presses the button of OnlineKick against a stubbed `fetch` and `alert`, one case for each way
 * the request can end. A refusal is alerted with its number and an unreadable reply without one,
 * while a lost network raises no alert here. Only `ret` 0 may show the device as signed out.
 */
import { flushPromises, mount } from "@vue/test-utils";
import { afterEach, expect, test, vi } from "vitest";
import OnlineKick from "@/renderer/pages/online_kick/OnlineKick.vue";

afterEach(() => vi.unstubAllGlobals());

/**
 * The `&` in the code would split the form in two if it were not escaped; the body must hold it as
 * `%26`.
 */
const facts = { location: "", system: "", time: "0", type: "", device: "", uin: "7", kick_code: "a&b" };
const reply = (body: string) => async () => new Response(body);

const cases = [
  { name: "signed out", answer: reply('{"head":{"ret":0}}'), alerts: [], isOut: true },
  { name: "refused", answer: reply('{"head":{"ret":-3}}'), alerts: ["接口请求失败: -3"], isOut: false },
  { name: "no reply of the drive", answer: reply("<html>"), alerts: ["接口请求失败"], isOut: false },
  { name: "no network", answer: () => Promise.reject(new Error("lost")), alerts: [], isOut: false },
];
test.each(cases)("the new device: $name", async ({ answer, alerts, isOut }) => {
  const [fetch, alert] = [vi.fn<typeof globalThis.fetch>(answer), vi.fn()];
  vi.stubGlobal("fetch", fetch);
  vi.stubGlobal("alert", alert);
  const page = mount(OnlineKick, { props: { newDevice: { ...facts, status: "5" } } });
  await page.get("button").trigger("click");
  await flushPromises();
  expect(fetch.mock.calls[0]?.[1]?.body).toEqual(new URLSearchParams("func=2&uin=7&kick_code=a%26b"));
  expect(alert.mock.calls.flat()).toEqual(alerts);
  expect(page.text().includes("该设备已被强制退出登录")).toBe(isOut);
  if (!isOut) expect(page.get("button").attributes("aria-busy")).toBeUndefined(); // it can be pressed again
});
