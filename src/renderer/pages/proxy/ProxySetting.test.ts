/*
 * Drives the proxy page through its inputs and its form, against a service that keeps one setting
 * in memory. Each test opens the page, saves the form and checks whether the window was asked to
 * close.
 */
import { flushPromises } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { ProxySetting as Setting } from "@/common/contract/mainService";
import ProxySetting from "@/renderer/pages/proxy/ProxySetting.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

const nothingSet: Setting = { switch: "off", type: "", host: "", port: 0, username: "", password: "" };

async function open(first: Partial<Setting>, isKept = true) {
  // Only an update with isKept replaces this. Without it, get goes on answering the old setting,
  // which is how a lost write is played.
  let stored: Setting = { ...nothingSet, ...first };
  const page = await openTestPage(ProxySetting, {
    service: (method, [setting]) => {
      if (method === "ProxySettingManager.update" && isKept) stored = setting as Setting;
      return method === "ProxySettingManager.get" ? stored : undefined;
    },
  });
  // Taken by position: the first input on the page has to be the host, the second the port.
  const [host, port] = page.root.querySelectorAll("input");
  return {
    type: (field: "host" | "port", text: string) => {
      const input = (field === "host" ? host : port) as HTMLInputElement;
      input.value = text;
      // Setting the value from code fires no event, so the page would not learn of the text.
      input.dispatchEvent(new Event("input"));
    },
    port: () => port?.value,
    save: async () => {
      page.root.querySelector("form")?.dispatchEvent(new Event("submit", { cancelable: true }));
      // A save may await several calls one after another, and one flush need not reach the last.
      for (let turn = 0; turn < 5; turn++) await flushPromises();
    },
    stored: () => stored,
    isClosed: () => page.bridge.sent.some(([name]) => name === "CommonWindowController.invoke"),
  };
}

/**
 * 0 and 65535 are the two ends of the accepted range, 65536 and -1 lie just outside.
 */
const ports = [
  { port: "8080", kept: 8080 },
  { port: "0", kept: 0 },
  { port: "65535", kept: 65_535 },
  { port: "65536", kept: undefined },
  { port: "-1", kept: undefined },
  { port: "80.5", kept: undefined },
  { port: "", kept: undefined },
];
test.each(ports)("port '$port'", async ({ port, kept }) => {
  const page = await open({ switch: "on", host: "old", port: 1 });
  page.type("host", " proxy.local ");
  page.type("port", port);
  await page.save();
  expect(page.isClosed()).toBe(kept !== undefined);
  // A refused port leaves the old host too. An accepted one is stored with the host trimmed and
  // the empty type turned into "http".
  expect(page.stored()).toMatchObject(kept === undefined ? { host: "old" } : { host: "proxy.local", port: kept, type: "http" });
});

test("without a proxy nothing is asked for, and a first one begins with the usual port", async () => {
  const page = await open({});
  expect(page.port()).toBe("80");
  await page.save();
  expect(page.isClosed()).toBe(true);
});

test("a setting that was not stored keeps the window, and says so", async () => {
  const page = await open({ switch: "on", host: "old", port: 1 }, false);
  page.type("host", "new");
  await page.save();
  expect(document.body.textContent).toContain("保存失败");
  expect(page.isClosed()).toBe(false);
});
